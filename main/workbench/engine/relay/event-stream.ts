import { Transform, type TransformCallback } from "node:stream";

/** In characters, of one event. */
const longestEvent = 64 * 1024 * 1024;

/**
 * Writes each event of a model's answer as one line, the only form that the engine reads. Services on the way add
 * comments and names, end lines in other ways, or spread an event over several.
 */
export class ZundraAcpEventStream extends Transform {
  readonly #decoder = new TextDecoder();
  /** The line that has begun, in the pieces in which it came. */
  #line: string[] = [];
  #data: string[] = [];
  /** Characters of the event so far, its open line included. */
  #length = 0;
  #lineLength = 0;
  /** A line feed right after it belongs to it. */
  #endsWithReturn = false;

  override _transform(chunk: Buffer, _encoding: string, done: TransformCallback): void {
    try {
      this.#read(this.#decoder.decode(chunk, { stream: true }));
      done();
    } catch (error) {
      done(error as Error);
    }
  }

  override _flush(done: TransformCallback): void {
    try {
      this.#read(this.#decoder.decode());
      if (this.#lineLength > 0) this.#endLine();
      this.#endEvent();
      done();
    } catch (error) {
      done(error as Error);
    }
  }

  #read(text: string): void {
    if (text === "") return;
    let start = this.#endsWithReturn && text.startsWith("\n") ? 1 : 0;
    this.#endsWithReturn = text.endsWith("\r");
    const ends = /\r\n?|\n/g;
    ends.lastIndex = start;
    for (let end = ends.exec(text); end; end = ends.exec(text)) {
      this.#add(text.slice(start, end.index));
      this.#endLine();
      start = ends.lastIndex;
    }
    this.#add(text.slice(start));
  }

  #add(piece: string): void {
    if (piece === "") return;
    this.#length += piece.length;
    this.#lineLength += piece.length;
    if (this.#length > longestEvent) {
      throw new Error("Zundra received an oversized response event.");
    }
    this.#line.push(piece);
  }

  #endLine(): void {
    const line = this.#line.join("");
    const length = this.#lineLength;
    this.#line = [];
    this.#lineLength = 0;
    if (line === "") this.#endEvent();
    else if (line === "data" || line.startsWith("data:")) {
      this.#data.push(line.slice("data:".length).replace(/^ /, ""));
    } else this.#length -= length;
  }

  #endEvent(): void {
    const data = this.#data;
    this.#data = [];
    this.#length = 0;
    const payload = data.length > 1 ? JSON.stringify(JSON.parse(data.join("\n"))) : data[0];
    if (payload?.trim()) this.push(`data: ${payload}\n\n`);
  }
}
