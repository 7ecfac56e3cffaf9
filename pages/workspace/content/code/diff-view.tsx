import type { CodeDiffLine } from "../../facts/changes/parsed-diff.ts";
import { highlightCode, useHighlighter } from "./highlight.tsx";
import "./code.css";

const signs = new Map([
  ["add", "+"],
  ["del", "−"],
]);

/** Lines of a change. Each has one number: of the new text, or of the old one where it is gone. */
export function DiffLines({ lines }: { lines: readonly CodeDiffLine[] }) {
  useHighlighter();
  return lines.map(({ kind, body, oldNo, newNo, language }, index) => {
    const isCode = kind !== "meta" && kind !== "hunk";
    return (
      // oxlint-disable-next-line react/no-array-index-key -- lines have no other name
      <pre key={index} className={`code-diff-line is-${kind}`}>
        <span className="code-diff-number" aria-hidden="true">
          {newNo ?? oldNo}
        </span>
        <span className="code-diff-sign">{signs.get(kind)}</span>
        <span className="code-diff-text">{isCode ? highlightCode(body, language) : body}</span>
      </pre>
    );
  });
}

/** How many lines a change adds and takes away. */
export function DiffStats({ added, removed }: { added: number; removed: number }) {
  if (added === 0 && removed === 0) return null;
  return (
    // oxlint-disable-next-line jsx-a11y/prefer-tag-over-role -- no picture, but read as one thing
    <span className="diff-badge" role="img" aria-label={`+${added} -${removed}`}>
      {added > 0 && <ins>+{added}</ins>}
      {removed > 0 && <del>−{removed}</del>}
    </span>
  );
}
