import { casManifest, type CasManifest, type ManifestEntry } from "@zundra/protocol/manifest";
import { recordIdSchema } from "@zundra/protocol/schemas";
import * as z from "zod/mini";
import { BridgeError } from "../../context.ts";
import { isGitFolder } from "../../served-names.ts";
import { CloudContent } from "./cloud-content.ts";
import type { SyncedFolder } from "./synced-folder.ts";
import { byPath, expectLinksInside, sameEntry } from "./entries.ts";
import type { Agreement } from "./sync-state.ts";

export const workspacePath = ({ workspaceId }: Pick<SyncedFolder, "workspaceId">) =>
  `/v1/workspaces/${workspaceId}`;

const headSchema = z.object({
  revision: z.nullish(recordIdSchema),
  manifest: z.nullish(z.unknown()),
  sourcePackUrls: z.nullish(z.record(z.string(), z.string())),
});

export interface CloudHead {
  revision: string | null;
  manifest: CasManifest | undefined;
  packUrls: Record<string, string>;
  /** Whether the service keeps small files in packs. */
  hasPacks: boolean;
}

/**
 * What stands in a repository's own folder could make git start programs: such a manifest is refused as a whole. Rows
 * that `known` has too aren't checked again.
 */
function checkManifest(given: unknown, known: CasManifest | undefined): CasManifest {
  const changed = known && changedRows(given, known);
  if (known && changed) {
    const rows = [...changed.values()];
    const manifest = casManifest.parse({ ...(given as CasManifest), entries: rows });
    const entries = [...known.entries];
    for (const [at, index] of [...changed.keys()].entries()) entries[index] = manifest.entries[at]!;
    if (manifest.entries.some(({ tier }) => tier === "L")) expectLinksInside(entries);
    return { ...manifest, entries };
  }
  const manifest = casManifest.parse(given);
  for (const { relPath } of manifest.entries) {
    if (/git/i.test(relPath) && relPath.split("/").some(isGitFolder))
      throw new BridgeError("scope");
  }
  expectLinksInside(manifest.entries);
  return manifest;
}

/** By their places, the rows of a manifest that aren't as in a known one with the same paths; nothing for any other. */
function changedRows(
  given: unknown,
  { entries: known }: CasManifest,
): Map<number, ManifestEntry> | undefined {
  const { entries } = given as { entries: unknown };
  if (!Array.isArray(entries) || entries.length !== known.length) return undefined;
  const rows = new Map<number, ManifestEntry>();
  for (const [index, old] of known.entries()) {
    const row = entries[index] as ManifestEntry | null;
    if (row?.relPath !== old.relPath) return undefined;
    if (!isSameRow(row, old)) rows.set(index, row);
  }
  return rows;
}

function isSameRow(row: object, old: object): boolean {
  const names = Object.keys(row) as (keyof typeof row)[];
  return names.length === Object.keys(old).length && names.every((name) => row[name] === old[name]);
}

/** The newest revision, or an older one. */
export async function readHead(folder: SyncedFolder, revision?: string): Promise<CloudHead> {
  const place = revision === undefined ? "manifest" : `manifest/${revision}`;
  const answer = await folder.service.api(`${workspacePath(folder)}/${place}?packs=1`);
  const { manifest: given, sourcePackUrls, ...head } = headSchema.parse(answer);
  const { state } = folder;
  const isKnown = head.revision != null && state.head?.revision === head.revision;
  // To check a long one takes longer than everything else.
  const check = () => (given == null ? undefined : checkManifest(given, state.head?.manifest));
  const manifest = isKnown ? state.head?.manifest : check();
  if (manifest && manifest.workspaceId !== folder.workspaceId) throw new BridgeError("scope");
  if (revision === undefined && head.revision && manifest) {
    state.head = { revision: head.revision, manifest };
  }
  return {
    revision: head.revision ?? null,
    manifest,
    packUrls: sourcePackUrls ?? {},
    hasPacks: sourcePackUrls != null,
  };
}

export const contentOf = (
  folder: SyncedFolder,
  { manifest, packUrls }: { manifest: CasManifest; packUrls: Record<string, string> },
) =>
  new CloudContent({
    service: folder.service,
    path: workspacePath(folder),
    staging: folder.staging,
    manifest,
    packUrls,
  });

/** What both sides had in common last. */
export async function findAgreement(
  folder: SyncedFolder,
  head: CloudHead,
): Promise<Agreement | undefined> {
  const agreement = await findLastAgreement(folder, head);
  const { manifest } = head;
  if (!agreement?.base || !manifest || agreement.base === head.revision) return agreement;
  if (manifest.baseRevision === agreement.base) return agreement;
  if (await readOlder(folder, agreement.base)) return agreement;
  // The service has gone back to an older state. What is missing there, nobody has taken out.
  const theirs = byPath(manifest.entries);
  const entries = agreement.entries.filter((entry) => sameEntry(entry, theirs.get(entry.relPath)));
  return { base: agreement.base, entries };
}

/** Also where the answer that told it was lost. */
async function findLastAgreement(
  folder: SyncedFolder,
  head: CloudHead,
): Promise<Agreement | undefined> {
  const known = folder.state.agreement;
  if (known?.isAnew) return known;
  if (!known && folder.base !== null) {
    const { manifest } = await readHead(folder, folder.base);
    return manifest && { base: folder.base, entries: manifest.entries };
  }
  const revision = folder.state.proposed;
  if (revision === undefined || known?.base === head.revision) return known;
  const manifest = await readOlder(folder, revision);
  return manifest ? { base: revision, entries: manifest.entries, history: known?.history } : known;
}

/** Nothing for a revision that the cloud doesn't have. */
async function readOlder(folder: SyncedFolder, revision: string): Promise<CasManifest | undefined> {
  try {
    return (await readHead(folder, revision)).manifest;
  } catch (error) {
    return nothingIfMissing(error);
  }
}

export function nothingIfMissing(error: unknown): undefined {
  if (error instanceof BridgeError && /not_found|404/.test(error.code)) return undefined;
  throw error;
}
