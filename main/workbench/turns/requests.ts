import { randomUUID } from "node:crypto";
import { recordAnsweredQuestionItem } from "@zundra/protocol/questions";
import type { RequestAnswer } from "@zundra/protocol/records/chat-input";
import type { ChatRecord } from "@zundra/protocol/records/chat";
import type { WorkbenchEvent } from "@zundra/protocol/records/events";
import type { PeerOrder } from "@zundra/protocol/records/deeds";
import type { PendingRequest } from "@zundra/protocol/records/requests";
import type { TurnItem, TurnRecord } from "@zundra/protocol/records/turn";
import { isToldAddress } from "@zundra/protocol/told-addresses";
import { UserError } from "@zundra/protocol/user-error";
import type { ChatReports } from "../chats/chat-reports.ts";
import { decide, type Deed, mayOnlyLook, type Rights } from "../permissions/decide.ts";
import { makeFoldersFor, type NewFolder, removeUnusedFolders } from "./new-folders.ts";
import { finishReasoning, findItem } from "./turn-events.ts";

export type Decision = NonNullable<RequestAnswer["decision"]>;

/** What somebody wants to know of the user. */
export interface Question {
  method: string;
  params: Record<string, unknown>;
  /** Hands the answer on; a failure leaves the question open. */
  deliver: (answer: RequestAnswer) => void | Promise<void>;
  /** An answer goes on its way only after this. */
  ready?: Promise<unknown>;
  /** The agent's own name for the question. */
  engineId?: string;
  /** What somebody wants leave for. The user hears only of what isn't decided for them. */
  deed?: Deed | undefined;
  /** Of a message for another chat. */
  peer?: PeerOrder;
  /** What the transcript shows of the decision, in place of a receipt. */
  receipt?: (decision: "accept" | "decline", requestId: string) => TurnItem;
}

interface OpenRequest extends Question {
  request: PendingRequest;
  chat: ChatRecord;
  turn: TurnRecord;
  isAnswered: boolean;
}

export interface RequestsOptions {
  reports: ChatReports;
  /** Where the chat's agent may work. */
  foldersOf: (chat: ChatRecord) => string[];
  emit: (event: WorkbenchEvent) => void;
}

/**
 * Everything that waits for the user: approvals and questions of agents, of the program's own tools and of
 * other chats. Nothing closes them by time; the end of their turn does.
 */
export class Requests {
  readonly #options: RequestsOptions;
  readonly #open = new Map<string, OpenRequest>();
  /** Chats whose agents wait for the user's hand elsewhere. */
  readonly #held: ChatRecord[] = [];
  /** What the user has allowed for the rest of a turn. */
  readonly #allowed = new WeakMap<TurnRecord, Set<string>>();
  /** Made for files that may be written in a turn. */
  readonly #folders = new WeakMap<TurnRecord, NewFolder[]>();

  constructor(options: RequestsOptions) {
    this.#options = options;
  }

  pending(chatId?: string): PendingRequest[] {
    const all = [...this.#open.values()].map(({ request }) => request);
    return chatId === undefined ? all : all.filter((request) => request.chatId === chatId);
  }

  /** Asks the user, where they have to say it. The chat waits until all of its questions are answered. */
  open(chat: ChatRecord, turn: TurnRecord, question: Question): string {
    const { method, params, deed, peer } = question;
    const decided = deed && decide(this.#rights(chat, turn), deed);
    const request: PendingRequest = {
      id: randomUUID(),
      chatId: chat.id,
      turnId: turn.id,
      agent: turn.agent ?? "zundra",
      method,
      params,
      ...(decided && { deed: decided.kind }),
      ...(peer && { peer }),
    };
    const { askedOnceAs } = deed ?? {};
    const isKnown = askedOnceAs !== undefined && this.#allowed.get(turn)?.has(askedOnceAs);
    if (decided && (decided.verdict !== "asks" || isKnown)) {
      const isFree = decided.verdict !== "refused";
      if (isFree) this.#makeFolders(turn, question);
      void answerUnasked(question, isFree ? "accept" : "decline");
      return request.id;
    }
    this.#open.set(request.id, { ...question, request, chat, turn, isAnswered: false });
    chat.status = "waiting";
    this.#options.reports.happened(chat);
    this.#options.emit({ type: "request", request });
    return request.id;
  }

  /** Asks for a decision. One that is no longer wanted, or whose turn ends, is "cancel". */
  ask(
    chat: ChatRecord,
    turn: TurnRecord,
    question: Omit<Question, "deliver">,
    signal?: AbortSignal,
  ): Promise<Decision> {
    return new Promise((resolve) => {
      if (signal?.aborted) {
        this.#addRefusal(chat, turn, question);
        resolve("cancel");
        return;
      }
      const deliver = ({ decision }: RequestAnswer) => {
        signal?.removeEventListener("abort", withdraw);
        resolve(decisionOf(decision));
      };
      const id = this.open(chat, turn, { ...question, deliver });
      const withdraw = () => {
        // What was decided without the user is answered already.
        if (this.#open.has(id)) void this.answer(id, { decision: "cancel" });
      };
      signal?.addEventListener("abort", withdraw, { once: true });
    });
  }

  /** The agent waits for the user's hand in a page or another program, until the returned function is called. */
  hold(chat: ChatRecord): () => void {
    const { reports } = this.#options;
    this.#held.push(chat);
    if (chat.status === "running") {
      chat.status = "waiting";
      reports.happened(chat);
    }
    return () => {
      this.#held.splice(this.#held.indexOf(chat), 1);
      if (this.#resume(chat)) reports.happened(chat);
    };
  }

  async answer(requestId: string, answer: RequestAnswer): Promise<void> {
    const open = this.#open.get(requestId);
    if (!open || open.isAnswered) throw new UserError("error.requestExpired");
    open.isAnswered = true;
    try {
      await open.ready;
      if (isYes(answer)) this.#makeFolders(open.turn, open);
      await open.deliver(answer);
    } catch (error) {
      open.isAnswered = false;
      throw error;
    }
    // The end of the turn may have closed it meanwhile.
    if (!this.#open.delete(requestId)) return;
    this.#record(open, answer);
    this.#resume(open.chat);
    this.#options.reports.happened(open.chat, open.turn);
    this.#tellResolved(open.request);
  }

  /** The agent no longer wants an answer. */
  withdraw(chatId: string, engineId: string): void {
    this.#close((open) => open.request.chatId === chatId && open.engineId === engineId);
  }

  /** The turn has ended: nobody takes an answer any more. */
  closeTurn(turn: TurnRecord): void {
    this.#close((open) => open.turn === turn);
    removeUnusedFolders(this.#folders.get(turn) ?? []);
    this.#folders.delete(turn);
  }

  #makeFolders(turn: TurnRecord, question: Question): void {
    const folders = makeFoldersFor(question);
    if (folders.length > 0)
      this.#folders.set(turn, [...(this.#folders.get(turn) ?? []), ...folders]);
  }

  #close(isMeant: (open: OpenRequest) => boolean): void {
    for (const open of [...this.#open.values()].filter(isMeant)) {
      this.#open.delete(open.request.id);
      // Agents have closed their own questions already; the program's own wait for a word.
      if (open.engineId === undefined && !open.isAnswered) {
        void open.deliver({ decision: "cancel" });
        this.#addRefusal(open.chat, open.turn, open);
      }
      if (this.#resume(open.chat)) this.#options.reports.happened(open.chat);
      this.#tellResolved(open.request);
    }
  }

  #rights(chat: ChatRecord, turn: TurnRecord): Rights {
    return {
      permission: chat.permission ?? "ask",
      isEverywhere: chat.scope === "computer",
      mayOnlyLook: mayOnlyLook(turn),
      folders: this.#options.foldersOf(chat),
      isTold: (address) => isToldAddress(chat, address),
    };
  }

  /** The chat works on when nothing waits for the user any more. */
  #resume(chat: ChatRecord): boolean {
    const isAsked = this.pending(chat.id).length > 0 || this.#held.includes(chat);
    const isWaiting = chat.status === "waiting" && !isAsked;
    if (isWaiting) chat.status = "running";
    return isWaiting;
  }

  #record(open: OpenRequest, answer: RequestAnswer): void {
    const { request, turn, deed } = open;
    const items = itemsFor(turn, request.params);
    const question = recordAnsweredQuestionItem({ items }, request, { ...answer });
    if (!question) {
      const isAccepted = isYes(answer);
      if (isAccepted && deed?.askedOnceAs !== undefined) {
        this.#allowed.set(turn, new Set(this.#allowed.get(turn)).add(deed.askedOnceAs));
      }
      const { receipt = approvalReceipt } = open;
      turn.items.push(receipt(isAccepted ? "accept" : "decline", request.id));
      return;
    }
    finishReasoning(turn.items);
    const place = items.findIndex(({ id }) => id === question.id);
    if (place === -1) items.push(question);
    else items[place] = question;
  }

  /** What nobody decided counts as refused, where the transcript shows decisions of that kind. */
  #addRefusal(chat: ChatRecord, turn: TurnRecord, { receipt }: Omit<Question, "deliver">): void {
    if (!receipt) return;
    turn.items.push(receipt("decline", randomUUID()));
    this.#options.reports.happened(chat, turn);
  }

  #tellResolved({ id, chatId }: PendingRequest): void {
    this.#options.emit({ type: "request-resolved", id, chatId });
  }
}

const isYes = ({ decision }: RequestAnswer): boolean =>
  decision === "accept" || decision === "acceptForSession";

async function answerUnasked(
  { ready, deliver }: Question,
  decision: "accept" | "decline",
): Promise<void> {
  try {
    await ready;
    await deliver({ decision });
  } catch {
    // The agent no longer wants to know.
  }
}

function approvalReceipt(decision: "accept" | "decline", requestId: string): TurnItem {
  const id = `approval-receipt-${requestId}`;
  return { id, type: "approvalReceipt", status: "completed", decision };
}

/** The list that holds the asking agent's own steps. */
function itemsFor(turn: TurnRecord, { childThreadId }: Record<string, unknown>): TurnItem[] {
  if (typeof childThreadId !== "string") return turn.items;
  const helper = turn.items.find(({ threadId }) => threadId === childThreadId);
  return helper ? (helper.items ??= []) : turn.items;
}

/** What an unknown answer means is no. */
function decisionOf(decision: unknown): Decision {
  const isKnown = decision === "accept" || decision === "acceptForSession" || decision === "cancel";
  return isKnown ? decision : "decline";
}

/**
 * What an agent asks about, as the user is to see it: some name only the item that they want to go on with,
 * and what it changes stands there.
 */
export function withChanges(
  turn: TurnRecord,
  params: Record<string, unknown>,
): Record<string, unknown> {
  if (params.changes !== undefined || typeof params.itemId !== "string") return params;
  const changes = findItem(turn, params.itemId)?.changes;
  return changes ? { ...params, changes: structuredClone(changes) } : params;
}
