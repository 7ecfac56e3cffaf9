import { isRecord, textOf } from "@zundra/protocol/values";
import type { AccountToken } from "./account-token.ts";
import type { ForwardWorkspaceRequest } from "./forward-request.ts";

const callMs = 600_000;
/** Whoever waits for other chats may do so for an hour. */
const waitMs = 3_630_000;

export interface CloudTurn {
  chatId: string;
  turnId: string;
}

/** Lets an agent of this computer that works on a turn of the cloud write to the account's other chats there. */
export class CloudPeers {
  readonly #token: AccountToken;
  readonly #forward: ForwardWorkspaceRequest;

  constructor(token: AccountToken, forward: ForwardWorkspaceRequest) {
    this.#token = token;
    this.#forward = forward;
  }

  readonly call = async (
    { chatId, turnId }: CloudTurn,
    name: string,
    args: Record<string, unknown>,
    signal: AbortSignal,
  ): Promise<Record<string, unknown>> => {
    const timeoutMs = name === "wait_for_chats" ? waitMs : callMs;
    const order = { turnId, name, arguments: args };
    const { status, data } = await this.#ask(chatId, order, { signal, timeoutMs });
    const answer = isRecord(data) ? data : {};
    if (status < 400) return answer;
    const code = isRecord(answer.error) ? textOf(answer.error.code) : "";
    throw new Error(`Peer coordination request failed: ${code || status}`);
  };

  /** What they wrote to this one since; it is taken out of the mailbox. */
  readonly takeMail = async ({ chatId, turnId }: CloudTurn): Promise<string> => {
    const { status, data } = await this.#ask(chatId, { turnId, operation: "boundary" });
    if (status >= 400) throw new Error("Peer mailbox request failed.");
    return isRecord(data) ? textOf(data.text) : "";
  };

  async #ask(chatId: string, body: object, options?: { signal: AbortSignal; timeoutMs: number }) {
    const token = await this.#token();
    options?.signal.throwIfAborted();
    const path = `/v1/sessions/${encodeURIComponent(chatId)}/peer-tools`;
    const answer = await this.#forward(token, path, "POST", body, null, options);
    // Another account may be signed in by now.
    await this.#token();
    return answer;
  }
}
