import type { ServerResponse } from "node:http";
import { answerJson } from "./loopback-service.ts";
import type { ModelStep } from "./model-script.ts";

export function refuse(
  response: ServerResponse,
  status: number,
  message = "The request was refused.",
  details: object[] = [],
): void {
  const names: Record<number, string> = {
    400: "INVALID_ARGUMENT",
    401: "UNAUTHENTICATED",
    403: "PERMISSION_DENIED",
    404: "NOT_FOUND",
    429: "RESOURCE_EXHAUSTED",
    503: "UNAVAILABLE",
  };
  const error = { code: status, message, status: names[status] ?? "INTERNAL", details };
  answerJson(response, { error }, status);
}

/** Writes the events, then ends as the step says. */
export function streamEvents(
  response: ServerResponse,
  events: readonly object[],
  { ending }: ModelStep,
): void {
  response.writeHead(200, { "content-type": "text/event-stream" });
  const sent = ending ? events.slice(0, -1) : events;
  response.write(sent.map((event) => `data: ${JSON.stringify(event)}\r\n\r\n`).join(""), () => {
    if (ending === "breaks off") response.destroy();
    else if (!ending) response.end();
  });
}
