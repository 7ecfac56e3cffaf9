import type { SendOptions } from "@zundra/protocol/records/chat-input";
import type { Drafts } from "../drafts/drafts.ts";
import { hasArrived } from "../has-arrived.ts";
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
  drafts: Pick<Drafts, "persistAtOnce">;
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
    const { state, drafts, outbox, stops } = this.#options;
    const { chatId = "" } = outgoing;
    const isSameAccount = state.noteAccount();
    if (!outgoing.waits) await stops.ended(chatId);
    // After a crash the disk would else have it as a draft like any other, beside the chat that has it already.
    await drafts.persistAtOnce().catch(() => undefined);
    if (!isSameAccount() || !outbox.has(outgoing)) return "withdrawn";
    outbox.change(outgoing, { isSubmitted: true });
    try {
      await this.#hand(chatId, outgoing, message);
    } catch (error) {
      const isThere = await hasArrived(this.#options.api, chatId, outgoing.id);
      if (!isSameAccount()) return "withdrawn";
      const isTold = !outbox.has(outgoing);
      if (!isThere && !isTold) return { error, isUncertain: isThere === undefined };
    }
    if (!isSameAccount()) return "withdrawn";
    await this.#settle(outgoing);
    return "arrived";
  }

  async #hand(chatId: string, outgoing: Outgoing, message: Message): Promise<void> {
    const { api } = this.#options;
    const { text, model, replyTo } = message;
    const attachments = [...message.attachments];
    const send = api?.chats?.send;
    const queue = api?.messageQueue?.add;
    if (outgoing.waits && queue) {
      const answered = replyTo && { replyTo };
      await queue({ chatId, clientMessageId: outgoing.id, text, attachments, ...answered });
    } else if (send) await send(chatId, text, attachments, model, optionsOf(outgoing, message));
    else throw new Error("Messages can't be sent here.");
  }

  /** The event with the turn should have come by now; if not, the chat is read again. The queue tells of itself. */
  async #settle(outgoing: Outgoing): Promise<void> {
    const { records, outbox } = this.#options;
    if (!outbox.has(outgoing)) return;
    if (!outgoing.waits) await records.read(outgoing.chatId ?? "").catch(() => undefined);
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
