/** In bytes or letters. Writing one holds the main process for a moment only. */
const longestParcel = 1_000_000;

/** A part of what is too long for a message. It may go to several pages, and is written once. */
export class Parcel {
  readonly #content: string | Buffer;
  #body: Buffer | undefined;

  constructor(content: string | Buffer) {
    this.#content = content;
  }

  /** As the browser takes it, in base64. */
  get body(): Buffer {
    return (this.#body ??= Buffer.from(Buffer.from(this.#content).toString("base64"), "latin1"));
  }
}

const isHalfLetter = (text: string, at: number) => /[\uD800-\uDBFF]/.test(text.charAt(at));

export function parcelsOf(content: string | Buffer): Parcel[] {
  const parcels: Parcel[] = [];
  let start = 0;
  while (start < content.length) {
    let end = Math.min(start + longestParcel, content.length);
    if (typeof content === "string" && isHalfLetter(content, end - 1)) end -= 1;
    parcels.push(
      new Parcel(
        typeof content === "string" ? content.slice(start, end) : content.subarray(start, end),
      ),
    );
    start = end;
  }
  return parcels;
}
