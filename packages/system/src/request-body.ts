import type { IncomingMessage } from "node:http";

export class BodyTooLargeError extends Error {
  override name = "BodyTooLargeError";
}

/** The whole body of a request. One that is too long is refused as soon as that shows. */
export async function readBody(request: IncomingMessage, maximumBytes: number): Promise<Buffer> {
  const chunks: Buffer[] = [];
  let length = 0;
  // Left to itself, the loop would close the connection, and the sender would get no answer.
  const parts = request.iterator({ destroyOnReturn: false }) as AsyncIterable<Buffer>;
  for await (const chunk of parts) {
    length += chunk.length;
    if (length > maximumBytes) throw new BodyTooLargeError("The request is too large.");
    chunks.push(chunk);
  }
  return Buffer.concat(chunks);
}
