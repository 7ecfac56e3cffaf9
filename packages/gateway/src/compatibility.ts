/** The Codex version that comes with the program, and the way in which the program talks to it. */
export const BUNDLED_CODEX_VERSION = "0.166.0";
export const BUNDLED_CODEX_PROFILE = "codex-v2-20261029";

/** Versions of outside agent tools that the program was tried with. */
const triedVersions = {
  "claude-code": ["2.1.310", "2.1.314", "2.1.316", "2.1.318"],
  "antigravity-cli-acp": ["1.5.9", "1.5.27"],
} as const;

export type AgentRuntime = keyof typeof triedVersions;

export interface Compatibility {
  allowed: boolean;
  detail: string;
}

export const runtimeCompatibilityFor = (runtime: AgentRuntime, version: string): Compatibility =>
  compatibilityAmong(triedVersions[runtime], version);

/** The user's own tools, by their ids: those that work through the program's gateways, and our engine's. */
const surfaceVersions: Readonly<Record<string, readonly string[]>> = {
  "claude-code-cli": triedVersions["claude-code"],
  "codex-cli": [BUNDLED_CODEX_VERSION],
  "antigravity-cli": triedVersions["antigravity-cli-acp"],
};

export const compatibilityFor = (id: string, version: string | null): Compatibility =>
  compatibilityAmong(surfaceVersions[id] ?? [], version ?? "unknown");

function compatibilityAmong(versions: readonly string[], version: string): Compatibility {
  return versions.includes(version)
    ? { allowed: true, detail: `Version ${version} is verified.` }
    : { allowed: false, detail: `Version ${version} has not been verified.` };
}
