import type { DraftEntry } from "@zundra/protocol/records/drafts";
import { isRecord, recordsIn } from "@zundra/protocol/values";
import type { CloudAccount } from "../facade-context.ts";
import type { Differences } from "./compare-drafts.ts";
import { messageOf, sharedEntry, usualConfig } from "./draft-cells.ts";
import { draftsPath, tooLarge } from "./draft-sync.ts";
import type { WindowDrafts } from "./window-drafts.ts";

const limits = { drafts: 128, characters: 64_000, files: 32, bytes: 491_520 };

/** For a service that knows drafts only as one list, which whoever writes last replaces. */
export async function syncOldDrafts(
  { client, ensureCurrent }: CloudAccount,
  drafts: WindowDrafts,
): Promise<Differences["toTake"]> {
  const written = [...drafts.entries.values()].filter((entry) => messageOf(entry));
  if (written.length > 0) {
    await client.request(draftsPath, "PUT", oldList(drafts.currentKey, written));
  }
  const answer = await client.request(draftsPath);
  ensureCurrent();
  if (!isRecord(answer) || !answer.entries) {
    throw new Error("Invalid draft synchronization response");
  }
  return readOld(answer.entries).flatMap((given) => {
    const own = [...drafts.entries.values()].find(
      ({ key, selected }) =>
        key === given.key || (selected !== null && selected === given.selected),
    );
    // What is written here is never replaced.
    if (own && (messageOf(own) || own.key === drafts.currentKey)) return [];
    return [{ key: own?.key ?? given.key, entry: { ...given, key: own?.key ?? given.key } }];
  });
}

function oldList(currentKey: string, written: readonly DraftEntry[]): object {
  const entries = written.map(sharedEntry).map(({ key, selected, draft, attachments }) => ({
    key,
    selected,
    draft,
    attachments,
  }));
  const isTooLarge =
    entries.length > limits.drafts ||
    entries.some(
      ({ draft, attachments }) =>
        draft.length > limits.characters || attachments.length > limits.files,
    );
  const list = { currentKey, entries };
  const bytes = new TextEncoder().encode(JSON.stringify(list)).length;
  if (isTooLarge || bytes > limits.bytes) {
    throw tooLarge("Draft exceeds legacy synchronization limits");
  }
  return list;
}

/** By place, or by the id of their chat. */
function readOld(entries: unknown): DraftEntry[] {
  const named = Array.isArray(entries)
    ? recordsIn(entries)
    : Object.entries(entries as object).map(([name, entry]) => ({
        selected: name.includes(":") ? null : name,
        ...(isRecord(entry) ? entry : { text: entry }),
        key: name.includes(":") ? name : `work:${name}`,
      }));
  return named.flatMap((each: Record<string, unknown>) => {
    const text = each.draft ?? each.text;
    if (typeof each.key !== "string" || typeof text !== "string" || !text.trim()) return [];
    return [
      {
        key: each.key,
        module: each.key.startsWith("code:") ? "code" : "work",
        selected: typeof each.selected === "string" ? each.selected : null,
        stagedChatId: null,
        projectId: null,
        draft: text,
        attachments: [],
        agent: "zundra",
        config: usualConfig,
      } satisfies DraftEntry,
    ];
  });
}
