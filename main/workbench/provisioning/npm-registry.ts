import { settings } from "@zundra/protocol/settings";
import type { IncludedAgent } from "./bundled-runtimes.ts";
import { codexRuntimeEntrypoint } from "./local-agents.ts";
import pinnedAgents from "./pinned-agents.json";

export const registryHost = settings.releases.npmHost;

/** Whether an address lies on the npm registry and is safe to fetch programs from. */
export function isRegistryAddress(address: string): boolean {
  const { protocol, host } = new URL(address);
  return protocol === "https:" && host === registryHost;
}

/** The package of an agent that the program was made for, in its build for this system. */
export function pinnedPackage(agent: IncludedAgent) {
  const { platform, arch } = process;
  const target = `${platform}-${arch}`;
  const { version } = pinnedAgents[agent];
  const codex = {
    packageName: "@openai/codex",
    packageVersion: `${version}-${target}`,
    entrypoint: codexRuntimeEntrypoint(),
  };
  const claude = {
    packageName: `@anthropic-ai/claude-code-${target}`,
    packageVersion: version,
    entrypoint: platform === "win32" ? "claude.exe" : "claude",
  };
  const names = agent === "codex" ? codex : claude;
  return { version, platform, arch, ...names };
}
