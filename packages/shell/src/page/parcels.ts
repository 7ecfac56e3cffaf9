import { promisify } from "node:util";
import { gzip } from "node:zlib";

const pack = promisify(gzip);

/** As the browser takes bodies. */
export const inBase64 = (bytes: Buffer) => Buffer.from(bytes.toString("base64"), "latin1");

/** In letters. */
const longestParcel = 1_000_000;

/** A part of what is too long for a message. It may go to several pages, and is packed once. */
export class Parcel {
  readonly #text: string;
  #body: Promise<Buffer> | undefined;

  constructor(text: string) {
    this.#text = text;
  }

  /** As the browser takes it. Packing it takes less time than the browser needs for what it saves. */
  get body(): Promise<Buffer> {
    return (this.#body ??= pack(this.#text, { level: 1 }).then(inBase64));
  }
}

const isHalfLetter = (text: string, at: number) => /[\uD800-\uDBFF]/.test(text.charAt(at));

export function parcelsOf(text: string): Parcel[] {
  const parcels: Parcel[] = [];
  let start = 0;
  while (start < text.length) {
    let end = Math.min(start + longestParcel, text.length);
    if (isHalfLetter(text, end - 1)) end -= 1;
    parcels.push(new Parcel(text.slice(start, end)));
    start = end;
  }
  return parcels;
}
