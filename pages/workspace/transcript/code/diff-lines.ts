import { codeLanguageOf } from "./languages.ts";

/** A line of a diff, with its numbers before and after the change. */
export interface DiffLine {
  kind: "meta" | "hunk" | "add" | "del" | "ctx";
  sign: string;
  /** The line without its sign. */
  body: string;
  oldNo?: number;
  newNo?: number;
  language?: string | undefined;
}

const fileNote = new RegExp(
  String.raw`^(?:index [\da-f]+\.\.[\da-f]+|new file mode|deleted file mode|similarity index|` +
    "rename from|rename to|Binary files )",
);
const noLineEnd = /^\\ No newline at end of file/;

const meta = (body: string): DiffLine => ({ kind: "meta", sign: "", body });

/** Reads a diff line by line, and counts along. */
class DiffReader {
  #language: string | undefined;
  #oldNo: number | undefined;
  #newNo: number | undefined;

  read(line: string): DiffLine {
    return this.#readHeader(line) ?? this.#readContent(line);
  }

  #readHeader(line: string): DiffLine | undefined {
    const [, oldPath, newPath] = /^diff --git a\/(.+) b\/(.+)$/.exec(line) ?? [];
    if (newPath) {
      this.#language = codeLanguageOf(newPath) ?? codeLanguageOf(oldPath);
      [this.#oldNo, this.#newNo] = [undefined, undefined];
      return meta(line);
    }
    if (fileNote.test(line) || noLineEnd.test(line)) return meta(line);
    const path = /^(?:---|\+\+\+) (?:[ab]\/)?([^\t]+)/.exec(line)?.[1];
    if (path) {
      if (path !== "/dev/null") this.#language = codeLanguageOf(path) ?? this.#language;
      return meta(line);
    }
    const hunk = /^@@ -(\d+)(?:,\d+)? \+(\d+)(?:,\d+)? @@/.exec(line);
    if (!hunk) return undefined;
    [this.#oldNo, this.#newNo] = [Number(hunk[1]), Number(hunk[2])];
    return { kind: "hunk", sign: "@@", body: line };
  }

  #readContent(line: string): DiffLine {
    const language = this.#language;
    if (line.startsWith("+") && !line.startsWith("+++")) {
      return { kind: "add", sign: "+", body: line.slice(1), ...this.#count("newNo"), language };
    }
    if (line.startsWith("-") && !line.startsWith("---")) {
      return { kind: "del", sign: "−", body: line.slice(1), ...this.#count("oldNo"), language };
    }
    const numbers = line === "" ? {} : this.#count("oldNo", "newNo");
    return { kind: "ctx", sign: " ", body: line.replace(/^ /, ""), ...numbers, language };
  }

  /** The numbers of a line; none before the first part that tells where it begins. */
  #count(...which: ("oldNo" | "newNo")[]): Pick<DiffLine, "oldNo" | "newNo"> {
    const numbers: Pick<DiffLine, "oldNo" | "newNo"> = {};
    if (which.includes("oldNo") && this.#oldNo !== undefined) numbers.oldNo = this.#oldNo++;
    if (which.includes("newNo") && this.#newNo !== undefined) numbers.newNo = this.#newNo++;
    return numbers;
  }
}

/** The lines of a diff; nothing for a text that is none. */
export function parseDiffLines(text: string): DiffLine[] | undefined {
  const reader = new DiffReader();
  const lines = text.split("\n").map((line) => reader.read(line));
  const isDiff = lines.some(({ kind, body }) => kind !== "ctx" && !noLineEnd.test(body));
  return isDiff ? lines : undefined;
}
