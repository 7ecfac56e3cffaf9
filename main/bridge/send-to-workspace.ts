/** A text that goes out while it is read. */
export interface LongText {
  stream: ReadableStream<Uint8Array>;
  /** In bytes. */
  size: number;
}

/** One request for the account, with a text in JSON if any. Fails with the service's code. */
export type SendToWorkspace = (
  path: string,
  method: "GET" | "POST",
  json?: string | LongText,
) => Promise<Response>;
