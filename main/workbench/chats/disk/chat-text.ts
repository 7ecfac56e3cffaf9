import type { ChatRecord } from "@zundra/protocol/records/chat";
import type { PausingWork } from "@zundra/system/steps";

/** How much of a chat is parsed at a time: about a millisecond's work. */
const partLength = 64 * 1024;
const lineFeed = 10;
const comma = 44;
const openingBracket = 91;
const closingBracket = 93;

/**
 * A chat as JSON with its parts on lines of their own, so that a long one can be read part by part:
 *
 *     {"id":"…","title":"…","turns":[
 *     {"id":"…","status":"…","items":[
 *     {"id":"…",…}
 *     ,{"id":"…",…}
 *     ]}
 *     ]}
 *
 * The lists are copied, since a chat may be changed between two lines.
 */
export function* chatText({ turns, ...chat }: ChatRecord): Generator<string, void, void> {
  yield openList(chat, "turns");
  for (const [place, { items, ...turn }] of [...turns].entries()) {
    yield (place > 0 ? "," : "") + openList(turn, "items");
    for (const [index, item] of [...items].entries()) {
      yield `${index > 0 ? "," : ""}${JSON.stringify(item)}\n`;
    }
    yield "]}\n";
  }
  yield "]}\n";
}

/** The object, which is never empty, with a list as its last field that is still open. */
function openList(fields: object, name: string): string {
  return `${JSON.stringify(fields).slice(0, -1)},"${name}":[\n`;
}

/** Whether the text, if it has the form above, goes on to its end. */
export function isWholeChat(text: Buffer): boolean {
  const end = text.toString("latin1", text.length - 24);
  return end.endsWith("\n") ? /(?:\n\]\}|"turns":\[)\n\]\}\n$/.test(end) : end.endsWith("}");
}

/** Parses a chat, whoever wrote it; without the pauses when it hasn't the form above. Uses up the text. */
export function* parseChat(text: Buffer): PausingWork<unknown> {
  const lines = new Lines(text);
  const header = lines.takeLine();
  if (!header.endsWith('"turns":[')) return JSON.parse(text.toString());
  const turns: unknown[] = [];
  while (!lines.isAtEnd()) {
    const turn = JSON.parse(`${lines.takeLine()}]}`) as { items: unknown[] };
    while (!lines.isAtEnd()) {
      for (const item of JSON.parse(lines.takeList()) as unknown[]) turn.items.push(item);
      yield;
    }
    lines.takeLine();
    turns.push(turn);
    yield;
  }
  const { turns: end, ...chat } = JSON.parse(header + lines.rest()) as { turns: unknown[] };
  return { ...chat, turns: [...turns, ...end] };
}

/** Goes through the lines of a list's entries. */
class Lines {
  readonly #text: Buffer;
  #at = 0;

  constructor(text: Buffer) {
    this.#text = text;
  }

  /** Whether the list ends here. */
  isAtEnd(): boolean {
    return this.#at >= this.#text.length || this.#text[this.#at] === closingBracket;
  }

  /** Without the comma before an entry and the line feed behind it. */
  takeLine(): string {
    const start = this.#text[this.#at] === comma ? this.#at + 1 : this.#at;
    this.#at = this.#endOfLine(this.#at);
    return this.#text.toString("utf8", start, this.#at - 1);
  }

  /**
   * As many entries as make a part, as a list of their own. The brackets take the place of the comma or
   * line feed before them and of the line feed behind: that saves another copy of a long text.
   */
  takeList(): string {
    const start = this.#text[this.#at] === comma ? this.#at : this.#at - 1;
    let end = this.#endOfLine(this.#at);
    while (end - start < partLength && end < this.#text.length) {
      if (this.#text[end] === closingBracket) break;
      end = this.#endOfLine(end);
    }
    this.#at = end;
    this.#text[start] = openingBracket;
    this.#text[end - 1] = closingBracket;
    return this.#text.toString("utf8", start, end);
  }

  rest(): string {
    return this.#text.toString("utf8", this.#at);
  }

  #endOfLine(start: number): number {
    const end = this.#text.indexOf(lineFeed, start);
    return end === -1 ? this.#text.length : end + 1;
  }
}
