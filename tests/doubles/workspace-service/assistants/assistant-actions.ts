import type { AssistantActionReview, PersonalBot } from "@zundra/protocol/records/assistants";
import type { Account } from "../accounts/account.ts";
import { sha256 } from "../files/blob-store.ts";
import { Refusal, WrongRequest } from "../transport/refusal.ts";

type Payload = AssistantActionReview["payload"];

/** What a decision is about: exactly what the user has seen. */
export interface Reviewed {
  id: string;
  runId: string;
  action: string;
  payloadSha256: string;
}

const openForMs = 24 * 3_600_000;

/** What an assistant has prepared, and does only once the user agrees. */
export class AssistantActions {
  /** What has really been done. */
  readonly done: { action: string; payload: Payload }[] = [];
  readonly #reviews = new Map<string, AssistantActionReview>();
  readonly #tokens = new Map<string, string>();
  readonly #account: Account;
  readonly #bot: PersonalBot;

  constructor(account: Account, bot: PersonalBot) {
    this.#account = account;
    this.#bot = bot;
  }

  /** The assistant wants to do something, and says so in its chat. */
  prepare(
    action: string,
    payload: Payload,
    given: Partial<AssistantActionReview> = {},
  ): AssistantActionReview {
    const id = crypto.randomUUID();
    const review: AssistantActionReview = {
      id,
      runId: `run_${id}`,
      action,
      payloadSha256: sumOf(payload),
      payload,
      status: "pending",
      expiresAt: this.#account.time.now() + openForMs,
      executable: true,
      live: false,
      ...given,
    };
    this.#reviews.set(id, review);
    const { chats, pages } = this.#account;
    const { id: botId, primaryChatId: chatId } = this.#bot;
    const isFree = !chats.get(chatId).running;
    if (isFree) chats.send(chatId, {});
    chats.item(chatId, { type: "assistantAction", botId, actionId: id });
    if (isFree) chats.end(chatId);
    const requestId = `bot-action-${id}`;
    const target = { chatId, kind: "approval", requestId } as const;
    pages.tell({ type: "attention.notice", notice: { id: `request:${requestId}`, target } });
    return review;
  }

  get(id: string): AssistantActionReview {
    const review = this.#reviews.get(id);
    if (!review) throw new Refusal(404, "action_not_found");
    return review;
  }

  answer(reviewed: Reviewed, decision: "approve" | "decline"): { token?: string } {
    const review = this.#check(reviewed);
    if (decision === "decline") this.#settle(review, "declined");
    else if (review.live) this.#do(review);
    else {
      const token = crypto.randomUUID();
      this.#tokens.set(review.id, token);
      return { token };
    }
    return {};
  }

  /** Once in all, with what was approved. */
  execute(reviewed: Reviewed, token: string, payload: Payload): object {
    const review = this.#check(reviewed);
    const isApproved = this.#tokens.get(review.id) === token;
    if (!isApproved || sumOf(payload) !== review.payloadSha256) {
      throw new Refusal(409, "revision_conflict");
    }
    this.#do(review);
    return {};
  }

  /** Changes what it says, and nothing else. */
  revise(reviewed: Reviewed, payload: Payload): AssistantActionReview {
    const review = this.#check(reviewed);
    const { live, editableFields = [] } = review;
    for (const [name, value] of Object.entries(payload)) {
      if (value === review.payload[name]) continue;
      const isText = typeof value === "string" && typeof review.payload[name] === "string";
      if (!isText || (live && !editableFields.includes(name))) {
        throw new WrongRequest(`"${name}" can't be changed`);
      }
    }
    this.#tokens.delete(review.id);
    Object.assign(review, { payload, payloadSha256: sumOf(payload) });
    this.#account.pages.changed();
    return review;
  }

  #check({ id, runId, action, payloadSha256 }: Reviewed): AssistantActionReview {
    const review = this.get(id);
    const isSame =
      review.runId === runId && review.action === action && review.payloadSha256 === payloadSha256;
    const isOpen = review.status === "pending" && review.expiresAt > this.#account.time.now();
    if (!isSame || !isOpen) throw new Refusal(409, "revision_conflict");
    return review;
  }

  #do(review: AssistantActionReview): void {
    this.done.push({ action: review.action, payload: review.payload });
    this.#settle(review, "executed");
  }

  #settle(review: AssistantActionReview, status: string): void {
    Object.assign(review, { status, executable: false });
    this.#tokens.delete(review.id);
    this.#account.pages.changed();
  }
}

const sumOf = (payload: Payload) => sha256(Buffer.from(JSON.stringify(payload)));
