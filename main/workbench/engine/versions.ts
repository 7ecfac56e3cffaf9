/** The version that each release delivers, and the first that works on a Google subscription. */
export const ZUNDRA_ACP_SUBSCRIPTION_BASELINE = "1.5.9";

/** Loads the program's own tool servers at once, and takes large attachments in the prompt. */
export const ZUNDRA_ACP_DIRECT_MCP_VERSION = "1.5.27";

/** Whose private homes and journals are understood. */
export const ZUNDRA_ACP_JOURNAL_VERSIONS: readonly string[] = [
  ZUNDRA_ACP_SUBSCRIPTION_BASELINE,
  ZUNDRA_ACP_DIRECT_MCP_VERSION,
];

/** A newer version proves nothing: each is tried before it gets here. */
export const supportsZundraSubscription = (version: string): boolean =>
  ZUNDRA_ACP_JOURNAL_VERSIONS.includes(version);

/** Whether the engine can be asked, beside its protocol, what helpers and background work do. */
export const hasZundraRuntimeControl = supportsZundraSubscription;
