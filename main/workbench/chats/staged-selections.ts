import type { ChatRecord, ChatSelection, ChatSummary } from "@zundra/protocol/records/chat";
import { codexLineOf } from "../contracts/chat-routing.ts";

type Thread = Pick<ChatRecord, "threadId" | "threadNamespace" | "engineSeenTurns">;
type Own = Omit<ChatRecord, "turns">;

export interface StagedSelectionsOptions {
  useZundraRuntime?: boolean | undefined;
  /** The chat's thread must be loaded with its new settings. */
  forgetLoaded: (chatId: string) => void;
}

/**
 * What the user chose for a chat that was busy. It takes effect as soon as the chat is idle. So does the user's
 * own selection after a scheduled run that worked with another. Both are saved with the chat, for a program that is
 * killed meanwhile.
 */
export class StagedSelections {
  readonly #options: StagedSelectionsOptions;

  constructor(options: StagedSelectionsOptions) {
    this.#options = options;
  }

  get({ pendingSelection, scheduleRestore }: Partial<Own>): ChatSelection | undefined {
    return pendingSelection ?? scheduleRestore?.selection;
  }

  stage(chat: ChatRecord, selection: ChatSelection): void {
    if (chat.scheduleRestore) chat.scheduleRestore = { ...chat.scheduleRestore, selection };
    else chat.pendingSelection = selection;
  }

  /** The summary as pages see it: with what was chosen, and what that brings back. */
  shown(summary: ChatSummary): ChatSummary {
    const selection = this.get(summary);
    if (!selection) return summary;
    const { pendingSelection: _pending, scheduleRestore, ...rest } = summary;
    const thread =
      scheduleRestore && this.#isOtherAgent(summary, selection)
        ? keptThread(summary, this.#lineOf(selection))
        : {};
    return { ...rest, ...selection, ...thread };
  }

  /** Whether a staged selection took effect. The caller saves and tells the chat. */
  apply(chat: ChatRecord): boolean {
    const selection = this.get(chat);
    if (!selection || chat.status === "running" || chat.status === "waiting") return false;
    delete chat.pendingSelection;
    delete chat.scheduleRestore;
    this.#select(chat, selection);
    return true;
  }

  /** Lets a scheduled run work with another selection. The user's own one comes back when the chat is idle. */
  lend(chat: ChatRecord, selection: ChatSelection, runId: string): void {
    this.apply(chat);
    const own = chatSelection(chat);
    if (isSame(own, selection)) return;
    this.#select(chat, selection);
    chat.scheduleRestore = { version: 1, runId, selection: own };
  }

  #select(chat: ChatRecord, selection: ChatSelection): void {
    this.#changeAgent(chat, selection);
    const { model, effort, permission, executionMode, customAgent } = selection;
    setFields(chat, { model, effort, permission, executionMode });
    if (customAgent !== chat.customAgent) delete chat.agentSessions;
    setFields(chat, { customAgent });
    this.#options.forgetLoaded(chat.id);
  }

  /** Keeps the thread that the chat has, and takes up the one that it had with the new agent. */
  #changeAgent(chat: ChatRecord, choice: ChatSelection): void {
    if (!this.#isOtherAgent(chat, choice)) return;
    const line = this.#lineOf(chat);
    if (line && chat.threadId) {
      const { threadId, threadNamespace: namespace } = chat;
      const seenTurns = chat.engineSeenTurns ?? chat.turns.length;
      const binding = { threadId, seenTurns, ...(namespace !== undefined && { namespace }) };
      chat.agentThreads = { ...chat.agentThreads, [line]: binding };
    }
    const thread = keptThread(chat, this.#lineOf(choice));
    setFields(chat, { agent: choice.agent, ...thread });
  }

  #lineOf(choice: Pick<ChatSelection, "agent" | "model">) {
    return codexLineOf(choice, this.#options.useZundraRuntime);
  }

  #isOtherAgent(chat: Own, choice: ChatSelection): boolean {
    const sameAgent = (chat.agent ?? "zundra") === (choice.agent ?? "zundra");
    return !sameAgent || this.#lineOf(chat) !== this.#lineOf(choice);
  }
}

function keptThread({ agentThreads }: Own, line: string | undefined): Thread {
  const kept = line === undefined ? undefined : agentThreads?.[line];
  return {
    threadId: kept?.threadId ?? null,
    threadNamespace: kept?.namespace,
    engineSeenTurns: kept?.seenTurns ?? 0,
  };
}

/** Absent fields are taken away. */
function setFields(chat: ChatRecord, fields: { [Name in keyof ChatRecord]?: unknown }): void {
  Object.assign(chat, fields);
  for (const [name, value] of Object.entries(fields)) {
    if (value === undefined) delete chat[name as keyof ChatRecord];
  }
}

/** What a chat is set to, as a selection. */
export function chatSelection(chat: Own): ChatSelection {
  const { agent = "zundra", model, effort, permission, executionMode, customAgent } = chat;
  return { agent, model, effort, permission, executionMode, customAgent };
}

function isSame(one: ChatSelection, other: ChatSelection): boolean {
  const { agent, model, effort, permission } = other;
  return (
    one.agent === agent &&
    one.model === model &&
    one.effort === effort &&
    one.permission === permission
  );
}
