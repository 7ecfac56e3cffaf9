import { previewKindForPath } from "../../facts/artifacts/canvas-items.ts";
import { parseDelimitedTable } from "../../facts/artifacts/tables.ts";
import { parseDiff } from "../../facts/changes/parsed-diff.ts";
import type { CodeToken } from "../../facts/markdown/tokens.ts";
import { dedentCode } from "./dedent.ts";

export type Code = ReturnType<typeof readCode>;

/** What the text in a fence is, by the word behind the fence. */
export function readCode({ lang = "", text }: Pick<CodeToken, "lang" | "text">) {
  const language = /^[\w+#.-]*/.exec(lang.trim())?.[0] ?? "";
  const isPlain = /^(?:te?xt|plain|plaintext)$/i.test(language);
  const code = dedentCode(text, language, isPlain);
  const kind = previewKindForPath(language, text);
  const separator = language === "tsv" ? "\t" : undefined;
  const table = kind === "csv" ? parseDelimitedTable(text, separator) : undefined;
  return {
    language,
    isPlain,
    isDiagram: /^mermaid$/i.test(language),
    kind,
    raw: text,
    code,
    lines: code.split("\n"),
    table: table && table.rows.length > 0 ? table : undefined,
    diff: /^(?:diff|patch|udiff)$/i.test(language) ? patchIn(code) : undefined,
  };
}

/** Nothing for a text that changes nothing. */
function patchIn(code: string) {
  const diff = parseDiff(code, "patch");
  return diff.lines.some(({ kind }) => kind !== "ctx") ? diff : undefined;
}
