import { join } from "node:path";
import { t } from "@zundra/localization/strings";
import type { ChatActionOptions } from "@zundra/protocol/records/chat-input";
import type { ChatRecord } from "@zundra/protocol/records/chat";
import { emptyRestorePlan, type RestorePlan } from "@zundra/protocol/records/restore-plan";
import type { TurnRecord } from "@zundra/protocol/records/turn";
import { UserError } from "@zundra/protocol/user-error";
import { mapInSteps } from "@zundra/system/steps";
import type { ChatReports } from "../chats/chat-reports.ts";
import type { ChatStore } from "../chats/chat-store.ts";
import type { CheckpointStore } from "../checkpoints/checkpoint-store.ts";
import type { RelatedChat } from "../checkpoints/modifying-chat.ts";
import type { RestoreResult } from "../checkpoints/restore.ts";
import { isNativeAgent } from "../contracts/chat-routing.ts";
import type { AgentRuntime } from "../contracts/runtime-contract.ts";
import type { PayingOptions } from "../contracts/paying-options.ts";
import { ChatEnds } from "./chat-ends.ts";
import type { AgentRoom } from "./turn-neighbours.ts";
import type { Turns } from "./turns.ts";

/** What a copy has in common with its source. */
const sharedFields = [
  "agent",
  "model",
  "effort",
  "scope",
  "cwd",
  "permission",
  "executionMode",
  "customAgent",
  "additionalDirectories",
  "module",
  "projectId",
] as const;

export interface ChatActionsOptions {
  turns: Turns;
  store: ChatStore;
  reports: ChatReports;
  checkpoints: Pick<CheckpointStore, "planRestore" | "executeRestore">;
  agents: AgentRoom;
  /** Stops the chat's turn, and has what is queued wait. */
  interrupt: (chatId: string) => Promise<void>;
  paying: PayingOptions;
}

/** The changed chat, or the new one, with what became of the files. */
export type ForkResult = CutChat | RestorePlan;
type CutChat = ChatRecord & { restoreResult?: RestoreResult };

/** What can be done with a whole chat while nobody works in it. */
export class ChatActions {
  readonly #options: ChatActionsOptions;
  readonly #ends: ChatEnds;

  constructor(options: ChatActionsOptions) {
    this.#options = options;
    this.#ends = new ChatEnds({ ...options, othersOf: (chat) => this.#others(chat) });
  }

  /** Copies the chat, or its beginning; or cuts the chat itself back, with the files if that is wanted. */
  async fork(chatId: string, options: ChatActionOptions = {}): Promise<ForkResult> {
    const chat = await this.#idleChat(chatId);
    const { turnId } = options;
    return this.#options.turns.hold(chatId, async (): Promise<ForkResult> => {
      if (turnId === undefined) return this.#copy(chat);
      return this.#cut(chat, turnId, options);
    });
  }

  /** Brings back what the last step back took, or takes it again. An answer that is under way is stopped. */
  async bringBack(chatId: string, direction: "undo" | "redo"): Promise<CutChat> {
    const { turns, interrupt } = this.#options;
    if (turns.isBusy(chatId)) await interrupt(chatId);
    const chat = await this.#idleChat(chatId);
    return turns.hold(chatId, async () => {
      const restoreResult = await this.#ends.bringBack(chat, direction);
      return { ...chat, restoreResult };
    });
  }

  /** Lets the agent shorten what it remembers of the chat. */
  async compact(chatId: string): Promise<ChatRecord> {
    const { turns } = this.#options;
    const chat = await this.#idleChat(chatId);
    this.#requireKey(chat);
    const runtime = this.#runtimeOf(chat);
    if (runtime.compact) return (await turns.work(chatId, "compact")).chat;
    if (!runtime.compactMessage) {
      throw new Error("Manual compaction is not exposed by this runtime transport.");
    }
    const session = runtime.sessions.find(chat, await runtime.prepare(chat));
    if (session?.seenTurns !== chat.turns.length) {
      const agent = chat.agent === "claude" ? "Claude" : "Zundra";
      throw new Error(`Send a message with ${agent} before compacting its native session.`);
    }
    return (await turns.send(chatId, { text: runtime.compactMessage })).chat;
  }

  /** Lets the agent look through the folder's changes. */
  async review(chatId: string): Promise<ChatRecord> {
    const { turns } = this.#options;
    const chat = await this.#idleChat(chatId);
    this.#requireKey(chat);
    const sent = this.#runtimeOf(chat).review
      ? await turns.work(chatId, "review")
      : await turns.send(chatId, { text: "", workflowKind: "review", readOnly: true });
    return sent.chat;
  }

  async #idleChat(chatId: string): Promise<ChatRecord> {
    const { store, turns } = this.#options;
    const chat = await store.open(chatId);
    if (chat.remoteWorkspace) {
      throw new Error("This saved cloud conversation is read-only. Start a new chat to continue.");
    }
    if (turns.isBusy(chatId)) throw new UserError("error.waitForTurn");
    return chat;
  }

  #runtimeOf(chat: ChatRecord): AgentRuntime {
    return this.#options.agents.runtimeFor(chat);
  }

  #requireKey(chat: ChatRecord): void {
    const isOnSubscription = this.#runtimeOf(chat).paidBy?.(chat) === "google-subscription";
    if (!isNativeAgent(chat) && !isOnSubscription && !this.#options.paying.getKey()) {
      throw new UserError("error.keyRequired");
    }
  }

  async #copy(chat: ChatRecord): Promise<ChatRecord> {
    const copy = await this.#duplicate(chat, chat.turns, "chat.copyTitle");
    try {
      await this.#runtimeOf(chat).fork?.(chat, copy);
    } catch {
      // The agent is then told the conversation with the copy's first message.
    }
    return this.#publish(copy);
  }

  async #cut(chat: ChatRecord, turnId: string, options: ChatActionOptions): Promise<ForkResult> {
    const place = chat.turns.findIndex(({ id }) => id === turnId);
    if (place === -1) {
      throw new Error(
        "That response is no longer available. Refresh this conversation before branching.",
      );
    }
    const end = options.before ? place : place + 1;
    const dropped = chat.turns[end];
    if (options.restoreFiles === "check") return this.#plan(chat, turnId, dropped);
    if (!options.inPlace) {
      await this.#restore(chat, dropped, options.restoreFiles);
      return this.#publish(
        await this.#duplicate(chat, chat.turns.slice(0, end), "chat.branchTitle"),
      );
    }
    const restoreResult = await this.#ends.take(chat, end, options.restoreFiles ?? "none");
    return { ...chat, restoreResult };
  }

  async #plan(
    chat: ChatRecord,
    turnId: string,
    dropped: TurnRecord | undefined,
  ): Promise<RestorePlan> {
    const { checkpoints } = this.#options;
    if (dropped)
      return checkpoints.planRestore(inFolder(chat), dropped.id, await this.#others(chat));
    return emptyRestorePlan(chat.id, turnId);
  }

  async #restore(
    chat: ChatRecord,
    dropped: TurnRecord | undefined,
    mode: ChatActionOptions["restoreFiles"],
  ): Promise<void> {
    if (!dropped || (mode !== "smart" && mode !== "force")) return;
    const others = await this.#others(chat);
    const { checkpoints } = this.#options;
    await checkpoints.executeRestore({ chat: inFolder(chat), turnId: dropped.id, mode, others });
  }

  /** The other chats that work in the same folder. */
  async #others(chat: ChatRecord): Promise<RelatedChat[]> {
    const { store } = this.#options;
    const related = store
      .summaries(true)
      .filter(({ id, cwd }) => id !== chat.id && cwd === chat.cwd);
    return mapInSteps(related, async (summary) => {
      try {
        return (await store.peek(summary.id, anyText)) ?? summary;
      } catch {
        return summary;
      }
    });
  }

  async #duplicate(
    chat: ChatRecord,
    turns: readonly TurnRecord[],
    titleKey: string,
  ): Promise<ChatRecord> {
    const { store } = this.#options;
    const shared = sharedFields.flatMap((name) =>
      chat[name] === undefined ? [] : [[name, chat[name]] as const],
    );
    const attachments = join(store.directory, chat.id, "attachments");
    const copied = await mapInSteps(turns, (turn) => structuredClone(turn));
    const copy = store.create({
      ...structuredClone(Object.fromEntries(shared)),
      inheritedAttachmentRoots: [
        ...new Set([...(chat.inheritedAttachmentRoots ?? []), attachments]),
      ],
    });
    copy.title = t(titleKey, { title: baseTitle(chat.title) });
    copy.turns = copied;
    return copy;
  }

  async #publish(copy: ChatRecord): Promise<ChatRecord> {
    const { store, reports } = this.#options;
    try {
      store.changed(copy);
      // All at once they would hold the program up.
      await store.flush();
    } catch (error) {
      store.delete(copy.id);
      throw error;
    }
    reports.emitChat(copy.id);
    return copy;
  }
}

/** The chat is wanted whatever it says. */
function* anyText(): Generator<void, boolean, void> {
  yield;
  return true;
}

const inFolder = (chat: ChatRecord) => ({ ...chat, cwd: chat.cwd ?? "" });

/** The title without what earlier copies added to it. */
function baseTitle(title: string): string {
  const isPlain = title === "New chat" || title === "Untitled chat";
  const full = isPlain ? t("chat.untitled") : title;
  return full.replace(/(?:\s+\((?:branch|copy)\))+\s*$/i, "").trim() || full;
}
