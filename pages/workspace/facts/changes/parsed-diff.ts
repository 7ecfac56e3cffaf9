import { readDiffLines } from "@zundra/protocol/diff-lines";
import type { DiffForm, DiffLine } from "@zundra/protocol/diff-lines";
import { codeLanguageOf } from "../artifacts/languages.ts";

export interface CodeDiffLine extends DiffLine {
  language?: string | undefined;
}

/** A diff with its lines counted, each in the language of its file. */
export interface ParsedDiff {
  added: number;
  removed: number;
  lines: readonly CodeDiffLine[];
}

const fileName = /^(?:--- |\+\+\+ |diff --git a\/.+ )(?:[ab]\/)?([^\t]+)/;

/** `path`: what it is the change of, where the diff doesn't name it. */
export function parseDiff(text: string, form: DiffForm, path = ""): ParsedDiff {
  let language = codeLanguageOf(path);
  const lines = readDiffLines(text, form).map((line): CodeDiffLine => {
    if (line.kind === "hunk") return line;
    if (line.kind !== "meta") return { ...line, language };
    const name = fileName.exec(line.body)?.[1];
    if (name && name !== "/dev/null") language = codeLanguageOf(name);
    return line;
  });
  const countOf = (kind: DiffLine["kind"]) => lines.filter((line) => line.kind === kind).length;
  return { added: countOf("add"), removed: countOf("del"), lines };
}
