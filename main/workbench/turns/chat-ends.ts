import { randomUUID } from "node:crypto";
import type { BackRecord } from "@zundra/protocol/records/back-record";
import { type ChatRecord, sessionFields } from "@zundra/protocol/records/chat";
import type { TurnRecord } from "@zundra/protocol/records/turn";
import type { BackStep, WayBack } from "@zundra/protocol/records/way-back";
import type { ChatReports } from "../chats/chat-reports.ts";
import type { ChatStore } from "../chats/chat-store.ts";
import {
  readBackRecord,
  removeOtherBackRecords,
  writeBackRecord,
} from "../chats/disk/back-records.ts";
import type { CheckpointStore } from "../checkpoints/checkpoint-store.ts";
import type { RelatedChat } from "../checkpoints/modifying-chat.ts";
import type { RestoreMode, RestoreResult } from "../checkpoints/restore.ts";
import { fieldsOf, restoreFields } from "./chat-fields.ts";
import type { AgentRoom } from "./turn-neighbours.ts";

export interface ChatEndsOptions {
  store: Pick<ChatStore, "directory" | "changed">;
  reports: ChatReports;
  checkpoints: Pick<CheckpointStore, "executeRestore">;
  agents: Pick<AgentRoom, "forgetLoaded">;
  /** The other chats that work in the same folder. */
  othersOf: (chat: ChatRecord) => Promise<RelatedChat[]>;
}

interface EndExchange {
  /** How many turns stay. */
  kept: number;
  mode: RestoreMode;
  /** What takes the place of the turns that go; without it nothing does, and the agents know nothing of the chat. */
  given?: BackRecord;
  wayBack: (step: BackStep) => WayBack;
}

const noWay: WayBack = { undo: [], redo: [] };
const longestList = 20;

/** Exchanges the ends of chats, together with the files that their turns changed, and keeps what it takes. */
export class ChatEnds {
  readonly #options: ChatEndsOptions;

  constructor(options: ChatEndsOptions) {
    this.#options = options;
  }

  /** Takes the turns after the first ones. "undo" leads back. */
  take(chat: ChatRecord, kept: number, mode: RestoreMode): Promise<RestoreResult> {
    const { undo, redo } = chat.wayBack ?? noWay;
    const isStep = kept < chat.turns.length;
    const wayBack = (step: BackStep) =>
      isStep ? { undo: [...undo, step], redo: [] } : { undo, redo };
    return this.#exchange(chat, { kept, mode, wayBack });
  }

  /** Brings back what the last step took, and takes what came after it. Each direction leads back to the other. */
  async bringBack(chat: ChatRecord, direction: "undo" | "redo"): Promise<RestoreResult> {
    const { undo, redo } = chat.wayBack ?? noWay;
    const last = (direction === "undo" ? undo : redo).at(-1);
    const place = chat.turns.findIndex(({ id }) => id === last?.after);
    if (!last || (last.after !== null && place === -1)) {
      throw new Error("There is nothing to bring back any more.");
    }
    const wayBack = (step: BackStep) =>
      direction === "undo"
        ? { undo: undo.slice(0, -1), redo: [...redo, step] }
        : { undo: [...undo, step], redo: redo.slice(0, -1) };
    const given = readBackRecord(this.#options.store.directory, chat.id, last.id);
    return this.#exchange(chat, { kept: place + 1, mode: "smart", given, wayBack });
  }

  async #exchange(
    chat: ChatRecord,
    { kept, mode, given, wayBack }: EndExchange,
  ): Promise<RestoreResult> {
    const { store, reports, checkpoints, agents, othersOf } = this.#options;
    const { directory } = store;
    const id = randomUUID();
    const removed = chat.turns.slice(kept);
    const after = chat.turns[kept - 1]?.id ?? null;
    const turns = given?.turns ?? [];
    const exchanged = checkpoints.executeRestore({
      chat: { ...chat, cwd: chat.cwd ?? "" },
      turnId: removed.find((turn) => !given?.broughtTurns.includes(turn.id))?.id,
      mode,
      others: mode === "none" ? [] : await othersOf(chat),
      earlier: given?.files ?? [],
      id,
      commit: async ({ skippedFiles }, files) => {
        await writeBackRecord(directory, chat.id, id, {
          turns: removed,
          broughtTurns: turns.map((turn) => turn.id),
          session: sessionOf(chat),
          files: [...files],
        });
        const before = fieldsOf(chat);
        try {
          const step = {
            id,
            after,
            laterMessages: Math.max(0, countMessages(removed) - 1),
            restoredFiles: files.length,
            ...(skippedFiles.length > 0 && { skippedFiles: skippedFiles.slice(0, longestList) }),
          };
          for (const name of sessionNames) delete chat[name];
          Object.assign(chat, given?.session ?? { threadId: null }, {
            status: "idle",
            turns: [...chat.turns.slice(0, kept), ...turns],
            wayBack: wayBack(step),
          });
          reports.change(chat, { immediate: true, isCut: true });
        } catch (error) {
          restoreFields(chat, before);
          // Some of it may be on disk already.
          store.changed(chat, false, false);
          throw error;
        }
      },
    });
    // Nothing is left of a step that failed, nor of those that this one makes void.
    const result = await exchanged.finally(() => removeOtherBackRecords(directory, chat));
    agents.forgetLoaded(chat.id);
    return result;
  }
}

const sessionNames = Object.keys(sessionFields) as (keyof typeof sessionFields)[];

function sessionOf(chat: ChatRecord): BackRecord["session"] {
  const fields = sessionNames.flatMap((name) =>
    chat[name] === undefined ? [] : [[name, chat[name]] as const],
  );
  return { threadId: null, ...Object.fromEntries(fields) };
}

const countMessages = (turns: readonly TurnRecord[]): number =>
  turns.filter(({ items }) => items.some(({ type }) => type === "userMessage")).length;
