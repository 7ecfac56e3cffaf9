import type { SendOptions } from "@zundra/protocol/records/chat-input";
import type { Records } from "../records/records.ts";
import type { Stops } from "../turns/stops.ts";
import type { WorkspaceApi } from "../workspace-api.ts";
import type { WorkspaceState } from "../workspace-state.ts";
import type { Outbox } from "./outbox.ts";
import type { Message, Outgoing } from "./outgoing.ts";

export interface DeliveriesOptions {
  api: WorkspaceApi | undefined;
  state: WorkspaceState;
  records: Records;
  outbox: Outbox;
  stops: Stops;
}

/**
 * "arrived": there is a turn for the message. "withdrawn": the user took it back, or has left. Otherwise why it
 * failed; `isUncertain`: nobody knows whether it arrived.
 */
export type Delivery = "arrived" | "withdrawn" | { error: unknown; isUncertain: boolean };

/** Brings messages to their chats, and finds out what became of those that failed. */
export class Deliveries {
  readonly #options: DeliveriesOptions;

  constructor(options: DeliveriesOptions) {
    this.#options = options;
  }

  /** The message stands in the outbox, and has a chat. Never rejects. */
  async deliver(outgoing: Outgoing, message: Message): Promise<Delivery> {
    const { api, state, outbox, stops } = this.#options;
    const { chatId = "" } = outgoing;
    const isSameAccount = state.noteAccount();
    await stops.ended(chatId);
    if (!isSameAccount() || !outbox.has(outgoing)) return "withdrawn";
    outbox.change(outgoing, { isSubmitted: true });
    try {
      const send = api?.chats?.send;
      if (!send) throw new Error("Messages can't be sent here.");
      const { text, attachments, model } = message;
      await send(chatId, text, [...attachments], model, optionsOf(outgoing, message));
    } catch (error) {
      const status = await this.#statusOf(outgoing);
      if (!isSameAccount()) return "withdrawn";
      if (status !== "accepted") return { error, isUncertain: status === undefined };
    }
    if (!isSameAccount()) return "withdrawn";
    await this.#settle(outgoing);
    return "arrived";
  }

  /** Nothing when nobody can tell. */
  async #statusOf(outgoing: Outgoing): Promise<"accepted" | "absent" | undefined> {
    const { api, outbox } = this.#options;
    const { id, chatId = "" } = outgoing;
    if (!outbox.has(outgoing)) return "accepted";
    const ask = async () => api?.chats?.submissionStatus?.(chatId, id);
    const status = await ask().catch(() => undefined);
    return outbox.has(outgoing) ? status : "accepted";
  }

  /** The event with the turn should have come by now; if not, the chat is read again. */
  async #settle(outgoing: Outgoing): Promise<void> {
    const { records, outbox } = this.#options;
    if (!outbox.has(outgoing)) return;
    await records.read(outgoing.chatId ?? "").catch(() => undefined);
    outbox.remove(outgoing);
  }
}

function optionsOf({ id }: Outgoing, { displayText, replyTo, isReview }: Message): SendOptions {
  return {
    clientMessageId: id,
    ...(displayText !== undefined && { displayText }),
    ...(replyTo && { replyTo }),
    ...(isReview && { workflowKind: "review", readOnly: true }),
  };
}
