import type { ServerResponse } from "node:http";

/** What the engine is told in the place of an answer. */
export class RelayRefusal extends Error {
  override name = "RelayRefusal";
  readonly status: number;

  constructor(status: number, message: string) {
    super(message);
    this.status = status;
  }
}

export const tooLarge = () => new RelayRefusal(413, "Inference request is too large.");

const statusNames: Readonly<Record<number, string>> = {
  400: "INVALID_ARGUMENT",
  401: "UNAUTHENTICATED",
  402: "RESOURCE_EXHAUSTED",
  403: "PERMISSION_DENIED",
  404: "NOT_FOUND",
  413: "INVALID_ARGUMENT",
  429: "RESOURCE_EXHAUSTED",
};

/** An answer that has begun can't become a refusal: it breaks off. */
export function refuse(response: ServerResponse, { status, message }: RelayRefusal): void {
  if (response.headersSent) {
    response.destroy();
    return;
  }
  const error = { code: status, status: statusNames[status] ?? "UNAVAILABLE", message };
  response.writeHead(status, {
    "content-type": "application/json",
    "cache-control": "no-store",
    connection: "close",
  });
  response.end(JSON.stringify({ error }));
}
