import { isRecord } from "@zundra/protocol/values";

export type MessageId = string | number;

/** A message of the agent's, as far as the protocol allows it. */
export type AcpMessage =
  | { kind: "request"; id: MessageId; method: string; params: unknown }
  | { kind: "notification"; method: string; params: unknown }
  | { kind: "result"; id: MessageId; result: unknown }
  | { kind: "refusal"; id: MessageId; code: number };

export const isMessageId = (value: unknown): value is MessageId =>
  typeof value === "string" || Number.isSafeInteger(value);

// A mark at the beginning is no blank to JSON, so it must not vanish here.
const decoder = new TextDecoder("utf-8", { fatal: true, ignoreBOM: true });

/** Fails for whatever is no message: who writes one such line can't be trusted with the next. */
export function readMessage(line: Uint8Array): AcpMessage {
  const message: unknown = JSON.parse(decoder.decode(line));
  if (!isRecord(message) || message.jsonrpc !== "2.0") throw new Error("This is no message.");
  const { id, method, params, result, error } = message;
  const hasResult = "result" in message;
  const hasError = "error" in message;
  if ("method" in message) {
    if (typeof method !== "string" || method === "" || hasResult || hasError) {
      throw new Error("This is neither a request nor an answer.");
    }
    if (!("id" in message)) return { kind: "notification", method, params };
    if (!isMessageId(id)) throw new Error("A request needs an id.");
    return { kind: "request", id, method, params };
  }
  if (!isMessageId(id) || hasResult === hasError) throw new Error("This answers nothing.");
  if (hasResult) return { kind: "result", id, result };
  const isRefusal =
    isRecord(error) && Number.isSafeInteger(error.code) && typeof error.message === "string";
  if (!isRefusal) throw new Error("An error needs a code.");
  return { kind: "refusal", id, code: error.code as number };
}
