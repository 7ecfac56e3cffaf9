import type { RequestAnswer } from "@zundra/protocol/records/chat-input";
import type { WorkbenchEvent } from "@zundra/protocol/records/events";
import type { PendingRequest } from "@zundra/protocol/records/requests";
import type { WorkspaceApi } from "../workspace-api.ts";
import type { WorkspaceState } from "../workspace-state.ts";

type EventOf<Type extends WorkbenchEvent["type"]> = Extract<WorkbenchEvent, { type: Type }>;

export interface RequestsOptions {
  api: WorkspaceApi | undefined;
  state: WorkspaceState;
  notifyError: (error: unknown) => void;
  /** The user has stopped the chat: nobody wants an answer any more. */
  isStopped: (chatId: string) => boolean;
}

/** Approvals and questions that wait for the user. */
export class Requests {
  readonly #options: RequestsOptions;
  #open: readonly PendingRequest[] = [];
  /** Of these nothing counts that comes late. */
  readonly #over = new Set<string>();

  constructor(options: RequestsOptions) {
    this.#options = options;
  }

  /** The chat is being read. The returned function takes the requests that the answer tells: all that wait. */
  readonly reading = (chatId: string): ((requests: readonly PendingRequest[]) => void) => {
    const known = this.#open.filter((request) => request.chatId === chatId);
    return (requests) => {
      const waiting = new Set(requests.map(({ id }) => id));
      for (const { id } of known) if (!waiting.has(id)) this.resolved({ id });
      for (const request of requests) this.asked({ request });
    };
  };

  readonly asked = ({ request }: Pick<EventOf<"request">, "request">): void => {
    const isKnown = this.#open.some(({ id }) => id === request.id);
    if (isKnown || this.#over.has(request.id)) return;
    this.#open = [...this.#open, request];
    this.refresh();
  };

  readonly resolved = ({ id }: Pick<EventOf<"request-resolved">, "id">): void => {
    this.#over.add(id);
    this.#keep((request) => request.id !== id);
  };

  readonly chatDeleted = (chatId: string): void =>
    this.#keep((request) => request.chatId !== chatId);

  /** Rejects when the answer didn't arrive; the request then stays. So with `declineRequest`. */
  readonly answerRequest = (requestId: string, answer: RequestAnswer): Promise<void> =>
    this.#close(requestId, (chats) => chats?.answer?.(requestId, answer));

  readonly declineRequest = ({
    id,
    chatId,
    method,
  }: Pick<PendingRequest, "id" | "chatId" | "method">): Promise<void> =>
    // A question can't be refused: whoever doesn't want to answer ends the turn.
    this.#close(id, (chats) =>
      method === "item/tool/requestUserInput"
        ? chats?.interrupt?.(chatId)
        : chats?.answer?.(id, { decision: "decline" }),
    );

  /** Shows what is open. */
  readonly refresh = (): void => {
    const { state, isStopped } = this.#options;
    const { requests } = state.getSnapshot();
    const shown = this.#open.filter(({ chatId }) => !isStopped(chatId));
    const isSame =
      shown.length === requests.length && shown.every((entry, at) => entry === requests[at]);
    if (!isSame) state.commit({ requests: shown });
  };

  forgetAccount(): void {
    this.#open = [];
    this.#over.clear();
  }

  async #close(
    id: string,
    ask: (chats: WorkspaceApi["chats"]) => Promise<unknown> | undefined,
  ): Promise<void> {
    const { api, state, notifyError } = this.#options;
    const isSameAccount = state.noteAccount();
    try {
      await ask(api?.chats);
    } catch (error) {
      // It may have been closed meanwhile, with its turn or from another window.
      if (!isSameAccount() || this.#over.has(id)) return;
      notifyError(error);
      throw error;
    }
    if (isSameAccount()) this.resolved({ id });
  }

  #keep(isOpen: (request: PendingRequest) => boolean): void {
    const open = this.#open.filter(isOpen);
    if (open.length === this.#open.length) return;
    this.#open = open;
    this.refresh();
  }
}
