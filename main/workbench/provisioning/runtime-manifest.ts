import { existsSync, readFileSync } from "node:fs";
import { join } from "node:path";
import * as z from "zod";
import type { IncludedAgent } from "./bundled-runtimes.ts";
import { isRegistryAddress, pinnedPackage } from "./npm-registry.ts";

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
  const document = readDocument(join(resources, `${agent}.json`));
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

function readDocument(path: string): { format?: unknown; targets?: Record<string, unknown> } {
  if (existsSync(path)) return JSON.parse(readFileSync(path, "utf8"));
  // The build writes it as soon as it reaches the registry.
  const unknown =
    "Zundra doesn't know yet where to fetch this agent. Start it again with a network.";
  throw Object.assign(new Error(unknown), { code: "ENOENT" });
}

function isPinned(agent: IncludedAgent, entry: z.infer<typeof entrySchema>): boolean {
  const pinned = pinnedPackage(agent);
  const always = ["version", "platform", "arch", "packageName"] as const;
  // Claude Code's entry may leave these out.
  const ofCodex = ["packageVersion", "entrypoint"] as const;
  const members = agent === "codex" ? [...always, ...ofCodex] : always;
  return members.every((member) => entry[member] && entry[member] === pinned[member]);
}

function isPlainRegistryAddress(address: string): boolean {
  const { username, password, search, hash } = new URL(address);
  return isRegistryAddress(address) && `${username}${password}${search}${hash}` === "";
}
