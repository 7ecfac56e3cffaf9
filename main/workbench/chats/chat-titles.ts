import { randomUUID } from "node:crypto";
import {
  cleanConversationTitle,
  conversationTitleInput,
  titleMatchesRequest,
} from "@zundra/protocol/conversation-title";
import type { ChatAttachment } from "@zundra/protocol/records/attachment";
import type { ChatRecord } from "@zundra/protocol/records/chat";
import type { WorkbenchEvent } from "@zundra/protocol/records/events";
import { activityText } from "@zundra/protocol/turn-text";
import { textStart } from "@zundra/protocol/values";
import { isNativeAgent } from "../contracts/chat-routing.ts";
import type { UsageRecorder } from "../usage/usage-recorder.ts";
import type { ChatReports } from "./chat-reports.ts";
import type { TitleAnswer, TitleRequests } from "./title-requests.ts";

const newChat = "New chat";
/** In characters, of a title that is made from the first message. */
const localLength = 60;

export interface ChatTitlesOptions {
  reports: ChatReports;
  requests: TitleRequests;
  usage: Pick<UsageRecorder, "recordTurn">;
  emit: (event: WorkbenchEvent) => void;
  /** Tells the chat's agent its new title. */
  rename: (chat: ChatRecord) => void;
}

/**
 * Names chats after their first message: at once with its beginning, then with what a model makes of it. A
 * title that the user gave stays.
 */
export class ChatTitles {
  readonly #options: ChatTitlesOptions;
  readonly #naming = new Map<string, Promise<void>>();

  constructor(options: ChatTitlesOptions) {
    this.#options = options;
  }

  /**
   * A message is about to become a turn of the chat. The caller saves and tells it, and asks for a better name
   * when one is wanted.
   */
  begin(chat: ChatRecord, shown: string, attachments: readonly ChatAttachment[]): boolean {
    const isNew = chat.automaticTitle !== false && chat.title === newChat;
    if (!isNew && !(chat.turns.length === 0 && chat.automaticTitle)) return false;
    const title = conversationTitleInput(shown, localLength) || attachments[0]?.name;
    chat.title = title ?? newChat;
    chat.automaticTitle = true;
    // What is said to an agent on an account of its own is not for Google.
    return shown.trim() !== "" && !isNativeAgent(chat);
  }

  /** The user has named the chat. */
  readonly titled = (chat: ChatRecord): void => {
    this.#options.requests.abort(chat.id);
    this.#options.rename(chat);
  };

  /** A title that doesn't fit the first message, as older chats have it, gets a better one. */
  readonly retitle = (chat: ChatRecord): void => {
    if (!chat.automaticTitle) return;
    const prompt = firstMessage(chat);
    if (!prompt || titleMatchesRequest(chat.title, prompt)) return;
    this.#take(chat, textStart(cleanConversationTitle(prompt), localLength) || chat.title);
    if (!isNativeAgent(chat)) void this.name(chat, prompt);
  };

  /** The agent has a title for its session. */
  suggest(chat: ChatRecord, suggested: string): void {
    if (chat.generatedTitle || !chat.automaticTitle || !suggested.trim()) return;
    const prompt = firstMessage(chat);
    const title = cleanConversationTitle(suggested);
    if (titleMatchesRequest(title, prompt)) {
      this.#take(chat, title);
      this.#options.requests.abortSubscription(chat.id);
    } else if (!this.#naming.has(chat.id)) this.retitle(chat);
  }

  /** Asks a model for a title. Never fails; settles when the chat has it, or won't get it. */
  name(chat: ChatRecord, prompt: string): Promise<void> {
    const known = this.#naming.get(chat.id);
    if (known || !prompt.trim()) return known ?? Promise.resolve();
    const naming = this.#name(chat, prompt).finally(() => this.#naming.delete(chat.id));
    this.#naming.set(chat.id, naming);
    return naming;
  }

  /** Gives up all requests, and settles when nobody waits for one. */
  async stop(): Promise<void> {
    this.#options.requests.abort();
    await Promise.all(this.#naming.values());
  }

  async #name(chat: ChatRecord, prompt: string): Promise<void> {
    const startedAt = new Date().toISOString();
    const { requests, rename } = this.#options;
    const limits = { length: 1200, timeoutMs: { key: 10_000, subscription: 15_000 } };
    const answer = await requests.ask({ prompt, chatId: chat.id, ...limits });
    if (answer.title && chat.automaticTitle) {
      chat.generatedTitle = true;
      this.#take(chat, answer.title);
      rename(chat);
    }
    if (answer.submitted) await this.#record(chat, answer, startedAt);
  }

  #take(chat: ChatRecord, title: string): void {
    chat.title = title;
    this.#options.reports.happened(chat);
  }

  async #record(chat: ChatRecord, answer: TitleAnswer, startedAt: string): Promise<void> {
    const { usage, emit } = this.#options;
    const { billing, usedModel: model, status } = answer;
    try {
      await usage.recordTurn({
        sourceId: `title:${randomUUID()}`,
        origin: "workspace",
        agent: "zundra",
        provider: "google",
        billing,
        sessionId: chat.id,
        kind: "request",
        model,
        occurredAt: new Date().toISOString(),
        startedAt,
        status,
        surface: "workspace-title",
        tokenScope: "request",
        usage: answer.usage,
      });
      emit({ type: "usage-updated" });
    } catch {
      emit({ type: "usage-problem" });
    }
  }
}

function firstMessage({ turns }: ChatRecord): string {
  const items = turns.flatMap(({ items }) => items);
  const message = items.find(({ type }) => type === "userMessage");
  return message ? activityText(message) : "";
}
