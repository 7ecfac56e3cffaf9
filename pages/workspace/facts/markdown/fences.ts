/** Where fenced code begins and ends, also in lists, whose items are indented. */

interface Fence {
  marker: string;
  length: number;
  indent: number;
}

const fenceLine = /^( *)(`{3,}|~{3,})([^]*?)\r?$/;
const itemLine = /^( *)(?:[-+*]|\d+[.)]) +/;

const indentOf = (line: string) => line.length - line.trimStart().length;

/** Quick to tell, since it is asked of every line. */
const mayBeFence = (line: string) => line.includes("```") || line.includes("~~~");

/** Reads lines one after the other, and knows for each whether a fence is open behind it. */
class FenceReader {
  open: Fence | undefined;
  /** How far the text of the list item is indented in which we are. */
  #contentIndent = 0;

  /** What the line does, as far as fences are concerned. */
  read(line: string): "opens" | "closes" | undefined {
    const [, spaces = "", run = "", info = ""] = mayBeFence(line)
      ? (fenceLine.exec(line) ?? [])
      : [];
    const marker = run.charAt(0);
    if (this.open) {
      const closes = marker === this.open.marker && run.length >= this.open.length && !info.trim();
      return closes ? "closes" : undefined;
    }
    this.#followLists(line);
    const isFence = run !== "" && !(marker === "`" && info.includes("`"));
    if (!isFence || !this.#mayOpen(spaces.length)) return undefined;
    this.open = { marker, length: run.length, indent: spaces.length };
    return "opens";
  }

  /** Whether what we know of lists begins with this line, which was just read. */
  isOutsideLists(line: string): boolean {
    return this.#contentIndent === 0 || (itemLine.exec(line)?.[1]?.length ?? Infinity) <= 3;
  }

  #mayOpen(indent: number): boolean {
    const inItem = indent - this.#contentIndent;
    return indent <= 3 || (this.#contentIndent > 0 && inItem >= 0 && inItem <= 3);
  }

  #followLists(line: string): void {
    const item = itemLine.exec(line);
    const indent = item?.[1]?.length ?? indentOf(line);
    if (item && (indent <= 3 || indent >= this.#contentIndent))
      this.#contentIndent = item[0].length;
    else if (line.trim() && indent < this.#contentIndent) this.#contentIndent = 0;
  }
}

export interface FencedLine {
  /** Where the line begins, here and as it was given. */
  start: number;
  givenStart: number;
  /** No fence and no list from before reaches into it. */
  isFree: boolean;
}

/**
 * Agents often close code in a list at the margin. That would end the list, and open code anew: such
 * a fence is moved below the one that opened.
 */
export function settleFences(given: string): { text: string; lines: FencedLine[] } {
  const fences = new FenceReader();
  const lines: FencedLine[] = [];
  /** The text up to `copied`, where it differs from what was given. */
  let [moved, copied, start, givenStart] = ["", 0, 0, 0];
  for (const line of given.split("\n")) {
    const { open } = fences;
    const closes = fences.read(line) === "closes";
    lines.push({ start, givenStart, isFree: !open && fences.isOutsideLists(line) });
    if (closes) fences.open = undefined;
    const missing = closes && open ? open.indent - indentOf(line) : 0;
    if (missing > 0) {
      moved += given.slice(copied, givenStart) + " ".repeat(missing);
      copied = givenStart;
    }
    start += line.length + Math.max(0, missing) + 1;
    givenStart += line.length + 1;
  }
  return { text: moved === "" ? given : moved + given.slice(copied), lines };
}

export interface FenceState {
  inOpenFence: boolean;
  /** The line that would close the open fence. */
  closer?: string;
  /** Just behind the line that closed the last fence; 0 when none did. */
  lastClosedFenceEnd: number;
  /** The text without its last line, when that is a fence which is being typed. */
  trimmedPartialFence?: string;
}

export function scanFences(text: string): FenceState {
  const fences = new FenceReader();
  let lastClosedFenceEnd = 0;
  let offset = 0;
  for (const line of text.split("\n")) {
    offset += line.length + 1;
    if (fences.read(line) !== "closes") continue;
    fences.open = undefined;
    lastClosedFenceEnd = Math.min(offset, text.length);
  }
  if (fences.open) {
    const { marker, length, indent } = fences.open;
    const closer = " ".repeat(indent) + marker.repeat(length);
    return { inOpenFence: true, closer, lastClosedFenceEnd };
  }
  const partial = /\n {0,3}(?:`{1,2}|~{1,2})$/.exec(text);
  return {
    inOpenFence: false,
    lastClosedFenceEnd,
    ...(partial && { trimmedPartialFence: text.slice(0, partial.index) }),
  };
}
