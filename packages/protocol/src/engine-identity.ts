/**
 * Names from the time before the product had its own; stored chats, settings and folders still
 * carry them.
 */
export const legacyZundra = Object.freeze({
  agent: "antigravity",
  sdkAdapter: "antigravity-sdk",
  provider: "zundra-legacy",
  mediaTool: "zundra_legacy_media",
  keyEnv: "ZUNDRA_LEGACY_KEY",
  checkpointPrefix: ".zundra-legacy",
  stateSuffix: ".zundra-legacy-state.json",
});

/** The id under which an agent is known today. */
export function canonicalAgentId(id: string): string {
  return id === legacyZundra.agent ? "zundra" : id;
}

export function isZundraAgent(id: string | null | undefined): boolean {
  return id === "zundra" || id === legacyZundra.agent;
}

/**
 * Whether a question or approval came over the SDK transport of our own agent ("zundra-acp" is the
 * other one).
 */
export function isSdkAdapter(adapter: unknown): boolean {
  return adapter === "zundra-sdk" || adapter === legacyZundra.sdkAdapter;
}
