import { Fragment, memo, useMemo, useState } from "react";
import type { CodeNode } from "./code-nodes.ts";
import { GrowingCode } from "./growing-code.ts";
import { drawNodes, useHighlighter } from "./highlight.tsx";

interface CodeTextProps {
  code: string;
  language: string;
  isPlain: boolean;
  isGrowing: boolean;
}

/** So many lines are drawn, and skipped out of sight, together. */
const pieceLength = 100;

/** Nobody reads on in a line of this length, and a browser takes minutes for one of some megabytes. */
const longestLine = 10_000;
const endlessLine = new RegExp(`^(.{${longestLine}}).+`, "gm");

const withoutEndlessLines = (code: string) =>
  code.length > longestLine ? code.replace(endlessLine, "$1…") : code;

/** The text of a code block, coloured. */
export function CodeText({ code: given, language, isPlain, isGrowing }: CodeTextProps) {
  const code = withoutEndlessLines(given);
  const isFine = useHighlighter();
  const [growing] = useState(() => new GrowingCode());
  const lines = useMemo(
    () =>
      isPlain
        ? code.split("\n").map((line) => [line])
        : growing.read(code, { language, isGrowing, isFine }),
    [growing, code, language, isPlain, isGrowing, isFine],
  );
  const pieces = [];
  for (let start = 0; start < lines.length; start += pieceLength) {
    pieces.push(<Piece key={start} lines={lines.slice(start, start + pieceLength)} />);
  }
  return <code className={`language-${language || "text"}`}>{pieces}</code>;
}

const Piece = memo(
  function Piece({ lines }: { lines: readonly (readonly CodeNode[])[] }) {
    return (
      <span
        className="code-piece"
        style={{ containIntrinsicHeight: `auto ${lines.length * 20}px` }}
      >
        {lines.map((line, index) => (
          // oxlint-disable-next-line react/no-array-index-key -- lines have no other name
          <Fragment key={index}>
            {index > 0 && "\n"}
            {drawNodes(line)}
          </Fragment>
        ))}
      </span>
    );
  },
  (one, other) =>
    one.lines.length === other.lines.length &&
    one.lines.every((line, index) => line === other.lines[index]),
);
