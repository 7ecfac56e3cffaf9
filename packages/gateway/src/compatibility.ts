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

export function runtimeCompatibilityFor(runtime: AgentRuntime, version: string): Compatibility {
  const versions: readonly string[] = triedVersions[runtime];
  return versions.includes(version)
    ? { allowed: true, detail: `Version ${version} is verified.` }
    : { allowed: false, detail: `Version ${version} has not been verified.` };
}
