import { readFileSync } from "node:fs";
import { join } from "node:path";
import * as z from "zod";
import type { IncludedAgent } from "./bundled-runtimes.ts";
import { codexRuntimeEntrypoint } from "./local-agents.ts";
import { isRegistryAddress } from "./npm-registry.ts";
import pinnedAgents from "./pinned-agents.json";

const entrySchema = z.object({
  format: z.literal(1),
  version: z.string(),
  packageName: z.string(),
  packageVersion: z.string().optional(),
  url: z.string(),
  /** The archive's SHA-512 digest. */
  integrity: z.string().regex(/^sha512-[A-Za-z0-9+/]{86}==$/),
  platform: z.string(),
  arch: z.string(),
  entrypoint: z.string().optional(),
  downloadBytes: z.number().int().positive().optional(),
});

/** The one package of an agent that may be fetched for this system. */
export interface RuntimeInstallManifest extends z.infer<typeof entrySchema> {
  packageVersion: string;
  entrypoint: string;
}

const notQualified = "This agent download is not qualified for this platform.";

export function readRuntimeManifest(
  resources: string,
  agent: IncludedAgent,
): RuntimeInstallManifest {
  const target = `${process.platform}-${process.arch}`;
  const document = JSON.parse(readFileSync(join(resources, `${agent}.json`), "utf8")) as {
    format?: unknown;
    targets?: Record<string, unknown>;
  };
  // A release for several systems has one entry for each.
  const stored = document.format === 2 ? document.targets?.[target] : document;
  const entry = entrySchema.safeParse(stored).data;
  if (!entry || !isPinned(agent, entry) || !isPlainRegistryAddress(entry.url)) {
    throw new Error(notQualified);
  }
  return {
    ...entry,
    packageVersion: entry.packageVersion ?? entry.version,
    entrypoint: entry.entrypoint ?? "claude",
  };
}

function isPinned(agent: IncludedAgent, entry: z.infer<typeof entrySchema>): boolean {
  const { platform, arch } = process;
  const { version } = pinnedAgents[agent];
  if (entry.version !== version || entry.platform !== platform || entry.arch !== arch) return false;
  if (agent === "claude") {
    return entry.packageName === `@anthropic-ai/claude-code-${platform}-${arch}`;
  }
  return (
    entry.packageName === "@openai/codex" &&
    entry.packageVersion === `${version}-${platform}-${arch}` &&
    entry.entrypoint !== undefined &&
    entry.entrypoint === codexRuntimeEntrypoint()
  );
}

function isPlainRegistryAddress(address: string): boolean {
  const { username, password, search, hash } = new URL(address);
  return isRegistryAddress(address) && `${username}${password}${search}${hash}` === "";
}
