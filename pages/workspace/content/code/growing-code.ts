import type { CodeNode } from "./code-nodes.ts";
import { codeLines } from "./highlight.tsx";

type Line = readonly CodeNode[];

interface ReadOptions {
  language: string;
  isGrowing: boolean;
  isFine: boolean;
}

/** Up to here a growing code is coloured anew each time. */
const alwaysColoured = 4000;

/** The coloured lines of one code. A long one that grows is coloured anew only now and then. */
export class GrowingCode {
  #text = "";
  #lines: readonly Line[] = [];
  #isFine = false;

  /** `isFine`: the highlighter has come, and what was coloured without it is coloured again. */
  read(code: string, { language, isGrowing, isFine }: ReadOptions): readonly Line[] {
    const { length } = this.#text;
    const isOpen = isGrowing && isFine === this.#isFine;
    const isKnown = isOpen && length > alwaysColoured && code.startsWith(this.#text);
    if (isKnown && code.length < length * 1.25) {
      const lineStart = this.#text.lastIndexOf("\n") + 1;
      return [...this.#lines.slice(0, -1), ...codeLines(code.slice(lineStart), undefined, true)];
    }
    const before = this.#lines;
    this.#text = code;
    this.#isFine = isFine;
    this.#lines = codeLines(code, language, isGrowing).map((line, index) => {
      const known = before[index];
      return known && JSON.stringify(known) === JSON.stringify(line) ? known : line;
    });
    return this.#lines;
  }
}
