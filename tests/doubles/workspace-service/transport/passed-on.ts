import type { ServerResponse } from "node:http";
import { Readable } from "node:stream";

/** Another service's answer, which goes on as it comes. */
export class PassedOn {
  readonly #answer: Response;

  constructor(answer: Response) {
    this.#answer = answer;
  }

  send(response: ServerResponse): void {
    const { status, headers, body } = this.#answer;
    response.writeHead(status, { "Content-Type": headers.get("content-type") ?? "text/plain" });
    if (body) Readable.from(body).pipe(response);
    else response.end();
  }
}
