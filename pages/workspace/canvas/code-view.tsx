import { memo, type MouseEvent, useEffect, useRef, useState } from "react";
import type { LineRange } from "../paths/tool-paths.ts";
import { highlightCodeLines, useHighlighter } from "../transcript/code/highlight.tsx";
import { ScrollGroup } from "../transcript/scroll-group.tsx";

interface CodeViewProps {
  content: string;
  label: string;
  /** A language or a file's name. */
  language?: string | undefined;
  /** Brought into view and marked. */
  lineRange?: LineRange | undefined;
  /** The number of the first line. */
  startLine?: number | undefined;
  /** Called without anything when nothing is selected any more. */
  onSelectRange?: ((range?: LineRange, text?: string) => void) | undefined;
}

/** The selection after a click on the number of a line; a second click takes it back. */
export function rangeAfterClick(
  range: LineRange | undefined,
  line: number,
  isExtending: boolean,
): LineRange | undefined {
  if (isExtending && range) {
    const [start, end] = [Math.min(range.start, line), Math.max(range.start, line)];
    return start === end ? { start } : { start, end };
  }
  return range?.start === line && range.end === undefined ? undefined : { start: line };
}

/** A text with the numbers of its lines, which can be selected by them. */
export const CodeView = memo(function CodeView(props: CodeViewProps) {
  const { content, label, language, lineRange, startLine = 1, onSelectRange } = props;
  useHighlighter();
  const place = useRef<HTMLDivElement>(null);
  // Remembered by the highlighter, whose colours may come later than the text.
  const lines = highlightCodeLines(content, language);
  const wanted = `${lineRange?.start}-${lineRange?.end}\n${content}`;
  const [selected, setSelected] = useState({ wanted, range: lineRange });
  const range = selected.wanted === wanted ? selected.range : lineRange;

  const start = lineRange?.start;
  useEffect(() => {
    place.current?.querySelector(`[data-line="${start}"]`)?.scrollIntoView({ block: "center" });
    // oxlint-disable-next-line react/exhaustive-effect-dependencies -- another text has its lines elsewhere
  }, [start, wanted]);

  const select = (event: MouseEvent, line: number) => {
    const next = rangeAfterClick(range, line, event.shiftKey);
    setSelected({ wanted, range: next });
    if (!next) onSelectRange?.();
    else {
      const [from, to] = [next.start - startLine, (next.end ?? next.start) - startLine];
      const text = content.split("\n").slice(from, to + 1);
      onSelectRange?.(next, text.join("\n"));
    }
  };
  const isMarked = (line: number) =>
    range !== undefined && line >= range.start && line <= (range.end ?? range.start);

  return (
    <ScrollGroup label={label} className="canvas-code-scroll">
      <div ref={place} className="canvas-code" data-language={language}>
        {lines.map((line, index) => {
          const number = index + startLine;
          return (
            <pre
              key={number}
              data-line={number}
              className={isMarked(number) ? "code-line is-highlighted" : "code-line"}
            >
              <button type="button" tabIndex={-1} onClick={(event) => select(event, number)}>
                {number}
              </button>
              <span>{line}</span>
            </pre>
          );
        })}
      </div>
    </ScrollGroup>
  );
});
