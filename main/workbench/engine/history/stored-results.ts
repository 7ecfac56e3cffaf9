import { type Dirent, readdirSync, realpathSync } from "node:fs";
import { join } from "node:path";
import type { TurnItem, TurnRecord } from "@zundra/protocol/records/turn";
import { isRecord } from "@zundra/protocol/values";
import { isWithin } from "../../../files/inside.ts";
import { zundraRuntimeHome } from "../../../files/runtime-paths.ts";
import { engineFolders } from "../home/private-files.ts";
import { ZUNDRA_ACP_JOURNAL_VERSIONS } from "../versions.ts";
import {
  conversationName,
  fill,
  lacksResult,
  type Outcome,
  recoverZundraSessionResults,
  type ResultCandidate,
} from "./conversation-database.ts";

interface StoredChat {
  id: string;
  turns: readonly Pick<TurnRecord, "transport" | "items">[];
}

/** Gives the tool calls of a stored chat what they lack, out of all its conversations; tells how many. */
export function recoverZundraSearchResults(
  root: string,
  { id: chatId, turns }: StoredChat,
): number {
  if (!conversationName.test(chatId)) return 0;
  const own = turns.filter(({ transport }) => transport === "acp");
  const lacking = own.flatMap(({ items }) => withNested(items)).filter(lacksResult);
  if (lacking.length === 0) return 0;
  const outcomes = lacking.map((): Outcome => ({ results: [], errors: [] }));
  for (const { home, id } of conversationsOf(root, chatId)) {
    const candidates: ResultCandidate[] = lacking.map(({ tool, callId }) => ({ tool, callId }));
    recoverZundraSessionResults(home, id, candidates);
    for (const [index, { result, error }] of candidates.entries()) {
      if (isRecord(result)) outcomes[index]!.results.push(result);
      if (typeof error === "string") outcomes[index]!.errors.push(error);
    }
  }
  return lacking.filter((item, index) => fill(item, outcomes[index]!)).length;
}

const withNested = (items: readonly TurnItem[]): TurnItem[] =>
  items.flatMap((item) => [item, ...withNested(item.items ?? [])]);

/** The databases in all private homes in which the engine has worked for the chat. */
function conversationsOf(root: string, chatId: string): { home: string; id: string }[] {
  let homes: string;
  try {
    homes = join(zundraRuntimeHome(realpathSync(root)), "acp");
  } catch {
    return [];
  }
  return ZUNDRA_ACP_JOURNAL_VERSIONS.flatMap((version) => {
    const chatHome = join(homes, version, chatId);
    const profiles = entriesOf(chatHome, chatHome).filter(
      (entry) => entry.isDirectory() && /^[\da-f]{64}$/.test(entry.name),
    );
    return profiles.flatMap(({ name }) => {
      const home = join(chatHome, name);
      const files = entriesOf(join(home, engineFolders.conversations), chatHome);
      return files.flatMap((file) => {
        const id = file.name.replace(/\.db$/i, "");
        const isDatabase = file.isFile() && id !== file.name && conversationName.test(id);
        return isDatabase ? { home, id } : [];
      });
    });
  });
}

/** Nothing for a folder that can't be read, or that a link has led to. */
function entriesOf(folder: string, within: string): Dirent[] {
  try {
    const isReal = realpathSync(folder) === folder;
    return isReal && isWithin(within, folder) ? readdirSync(folder, { withFileTypes: true }) : [];
  } catch {
    return [];
  }
}
