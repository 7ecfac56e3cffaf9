import { randomUUID } from "node:crypto";

const dataKey = '"data":';
const [quote, backslash] = Buffer.from('"\\');
/** In bytes. */
const longData = 10_000;

export interface RequestOutline {
  /** The request, with short marks in the place of pictures and the like. It can be changed. */
  request: unknown;
  /** All of it again. */
  whole: () => Buffer;
}

/** Reads a request for a model without its long data: with dozens of megabytes that would hold up the program. */
export function outlineOf(body: Buffer): RequestOutline {
  const mark = randomUUID();
  const pieces: Buffer[] = [];
  const data: Buffer[] = [];
  let copied = 0;
  for (let at = body.indexOf(dataKey); at !== -1; at = body.indexOf(dataKey, at)) {
    const start = body.indexOf(quote!, at + dataKey.length) + 1;
    const end = body.indexOf(quote!, start);
    if (start === 0 || end === -1) break;
    at = end;
    // Behind a backslash the quote is a part of the text.
    if (end - start < longData || body[end - 1] === backslash) continue;
    pieces.push(body.subarray(copied, start), Buffer.from(`${mark}:${data.length}`));
    data.push(body.subarray(start, end));
    copied = end;
  }
  const request: unknown = JSON.parse(Buffer.concat([...pieces, body.subarray(copied)]).toString());
  const whole = () => {
    const [first = "", ...rest] = JSON.stringify(request).split(mark);
    const restored = rest.flatMap((text) => {
      const [number = ""] = /^:\d+/.exec(text) ?? [];
      return [data[Number(number.slice(1))]!, Buffer.from(text.slice(number.length))];
    });
    return Buffer.concat([Buffer.from(first), ...restored]);
  };
  return { request, whole };
}
