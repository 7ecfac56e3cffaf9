import type { DraftEntry, DraftProblem, DraftSnapshot } from "@zundra/protocol/records/drafts";
import { mergeDrafts } from "./draft-merge.ts";
import { maximumCharacters, maximumFiles, readSentDraft } from "./draft-snapshot.ts";

/** Of all drafts of a window, as they are written. */
const maximumBytes = 8 * 1024 * 1024;
/** Of all other fields; those that were changed last are kept. */
const maximumInFields = 1024 * 1024;

export interface SavableDrafts {
  snapshot: DraftSnapshot;
  /** What is missing there. */
  problems: DraftProblem[];
}

/**
 * What is stored after a window has sent its drafts. One that is too large is cut, and one that can't be stored
 * stays as it was: neither holds up the others.
 */
export function savableDrafts(
  previous: DraftSnapshot | undefined,
  sent: DraftSnapshot,
): SavableDrafts {
  const read = new Map(sent.entries.map((entry) => [entry.key, readSentDraft(entry)]));
  const kept = sent.entries.map(({ key }) => read.get(key) ?? entryOf(previous, key));
  const known = sent.knownAttachmentIds?.filter((id) => id.length <= 160).slice(-50_000) ?? [];
  const merged = mergeDrafts(previous, {
    currentKey: sent.currentKey,
    entries: kept.filter((entry) => entry !== undefined),
    knownAttachmentIds: known,
    ...(sent.fields && { fields: newestFields(sent.fields) }),
  });
  const entries = withinBytes(merged.entries.map(withinLimits));
  const current = entryOf({ entries }, sent.currentKey) ?? entries[0];
  const problems = sent.entries.flatMap(({ key, attachments }) => {
    const stored = read.get(key) && entryOf({ entries }, key);
    if (!stored) return { key, part: "draft", saved: 0, count: 1 } as const;
    const files = { saved: stored.attachments.length, count: attachments.length };
    const characters = { saved: stored.draft.length, count: read.get(key)?.draft.length ?? 0 };
    if (files.saved < files.count) return { key, part: "files", ...files } as const;
    return characters.saved < characters.count
      ? ({ key, part: "characters", ...characters } as const)
      : [];
  });
  return {
    snapshot: { ...merged, currentKey: current?.key ?? sent.currentKey, entries },
    problems,
  };
}

function newestFields(fields: Readonly<Record<string, string>>): Record<string, string> {
  let left = maximumInFields;
  const newest = Object.entries(fields)
    .toReversed()
    .filter(([name, value]) => (left -= name.length + value.length) >= 0);
  return Object.fromEntries(newest.toReversed());
}

const entryOf = (drafts: Pick<DraftSnapshot, "entries"> | undefined, wanted: string) =>
  drafts?.entries.find(({ key }) => key === wanted);

const withinLimits = (entry: DraftEntry): DraftEntry => ({
  ...entry,
  draft: entry.draft.slice(0, maximumCharacters),
  attachments: entry.attachments.slice(0, maximumFiles),
});

const bytesOf = (entry: DraftEntry) => Buffer.byteLength(JSON.stringify(entry));

/** Halves the longest drafts until all of them fit. */
function withinBytes(given: readonly DraftEntry[]): DraftEntry[] {
  const sized = given.map((entry) => ({ entry, bytes: bytesOf(entry) }));
  while (sized.reduce((sum, { bytes }) => sum + bytes, 0) > maximumBytes) {
    const longest = sized.reduce((a, b) => (b.bytes > a.bytes ? b : a));
    const { draft } = longest.entry;
    if (draft === "") throw new Error("Draft storage limit reached.");
    longest.entry = { ...longest.entry, draft: draft.slice(0, draft.length >> 1) };
    longest.bytes = bytesOf(longest.entry);
  }
  return sized.map(({ entry }) => entry);
}
