import { type Dirent, readdirSync, realpathSync } from "node:fs";
import { join } from "node:path";
import type { ChatRecord } from "@zundra/protocol/records/chat";
import type { TurnItem, TurnRecord } from "@zundra/protocol/records/turn";
import { isRecord } from "@zundra/protocol/values";
import { isInside } from "../../../files/inside.ts";
import { zundraRuntimeHome } from "../../../files/runtime-paths.ts";
import { engineFolders } from "../home/private-files.ts";
import { ZUNDRA_ACP_JOURNAL_VERSIONS } from "../versions.ts";
import {
  conversationName,
  fill,
  lacksResult,
  recoverZundraSessionResults,
  type ResultCandidate,
} from "./conversation-database.ts";
import type { StepResult } from "./step-results.ts";

/** Gives the tool calls of a stored turn what they lack, out of all conversations of its chat; tells how many. */
export function recoverZundraSearchResults(
  root: string,
  chat: Pick<ChatRecord, "id">,
  turn: Pick<TurnRecord, "transport" | "items">,
): number {
  if (turn.transport !== "acp" || !conversationName.test(chat.id)) return 0;
  const lacking = withNested(turn.items).filter(lacksResult);
  if (lacking.length === 0) return 0;
  const found = new Map<unknown, { results: StepResult[]; errors: string[] }>();
  for (const { home, id } of conversationsOf(root, chat.id)) {
    const candidates: ResultCandidate[] = lacking.map(({ tool, callId }) => ({ tool, callId }));
    recoverZundraSessionResults(home, id, candidates);
    for (const { callId, result, error } of candidates) {
      const outcome = found.get(callId) ?? { results: [], errors: [] };
      found.set(callId, outcome);
      if (isRecord(result)) outcome.results.push(result);
      if (typeof error === "string") outcome.errors.push(error);
    }
  }
  return lacking.filter((item) => {
    const outcome = found.get(item.callId);
    return outcome !== undefined && fill(item, outcome);
  }).length;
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
    return isReal && (folder === within || isInside(within, folder))
      ? readdirSync(folder, { withFileTypes: true })
      : [];
  } catch {
    return [];
  }
}
