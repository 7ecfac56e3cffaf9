import {
  memo,
  type MouseEvent,
  type ReactNode,
  useCallback,
  useEffect,
  useMemo,
  useRef,
  useState,
} from "react";
import {
  codeLines,
  drawNodes,
  highlightCode,
  useHighlighter,
} from "../../content/code/highlight.tsx";
import type { LineRange } from "../../facts/paths/tool-paths.ts";
import { RecentResults } from "../tabs/recent-results.ts";
import { rowWindow, type ScrollView, useScrollView } from "../tabs/scroll-view.ts";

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

const lineHeight = 20;
/** In characters. What is longer is coloured by the line, when it is seen. */
const mostColouredAtOnce = 80_000;
/** Of one line, in characters: no screen is as wide, and a browser doesn't draw more. */
const longestLine = 20_000;

/** Draws a line by its place in the text. */
function useColouredLines(content: string, language?: string): (index: number) => ReactNode[] {
  const isThere = useHighlighter();
  return useMemo(() => {
    if (content.length <= mostColouredAtOnce) {
      // Its colours may come later than the text.
      const nodes = codeLines(content, isThere ? language : undefined);
      return (index) => drawNodes(nodes[index] ?? []);
    }
    const { lines } = textLines.of(content);
    return (index) => {
      const line = lines[index] ?? "";
      const shown = highlightCode(line.slice(0, longestLine));
      return line.length > longestLine ? [...shown, "…"] : shown;
    };
  }, [content, language, isThere]);
}

/** In characters of the code's font, as which tabs count eight and ideographs two. */
function columnsOf(line: string): number {
  const tabs = 7 * (line.split("\t").length - 1);
  return tabs + line.length * (wideSign.test(line) ? 2 : 1);
}

// oxlint-disable-next-line no-control-regex -- all that is no Latin letter may be wide
const wideSign = /[^\u0000-\u024f]/;

interface TextLines {
  lines: readonly string[];
  /** Of the longest line, in characters. */
  width: number;
}

const textLines = new RecentResults(6, (text): TextLines => {
  const lines = text.split("\n");
  let width = 0;
  for (const { length } of lines) if (length > width) width = length;
  if (text.includes("\t") || wideSign.test(text)) {
    for (const line of lines) width = Math.max(width, columnsOf(line));
  }
  return { lines, width: Math.min(width, longestLine) };
});

/** A text with the numbers of its lines, which can be selected by them. Only lines near the view are drawn. */
export const CodeView = memo(function CodeView(props: CodeViewProps) {
  const { content, label, language, lineRange, startLine = 1, onSelectRange } = props;
  const pane = useRef<HTMLDivElement>(null);
  const { lines, width } = useMemo(() => textLines.of(content), [content]);
  const draw = useColouredLines(content, language);
  const wanted = `${lineRange?.start}-${lineRange?.end}\n${content.length}`;
  const [selected, setSelected] = useState({ wanted, range: lineRange });
  const range = selected.wanted === wanted ? selected.range : lineRange;
  const count = lines.length;
  const select = useCallback(
    (view: ScrollView) => ({ ...rowWindow(view, lineHeight, count) }),
    [count],
  );
  const { first, end } = useScrollView(pane, select);

  const start = lineRange?.start;
  useEffect(() => {
    const { current } = pane;
    if (!current || start === undefined) return;
    const top = (start - startLine + 0.5) * lineHeight;
    current.scrollTop = top - current.clientHeight / 2;
    // oxlint-disable-next-line react/exhaustive-effect-dependencies -- another text has its lines elsewhere
  }, [start, startLine, wanted]);

  const mark = (event: MouseEvent, line: number) => {
    const next = rangeAfterClick(range, line, event.shiftKey);
    setSelected({ wanted, range: next });
    if (!next) onSelectRange?.();
    else {
      const [from, to] = [next.start - startLine, (next.end ?? next.start) - startLine];
      onSelectRange?.(next, lines.slice(from, to + 1).join("\n"));
    }
  };
  const isMarked = (line: number) =>
    range !== undefined && line >= range.start && line <= (range.end ?? range.start);

  return (
    <div
      ref={pane}
      // oxlint-disable-next-line jsx-a11y/prefer-tag-over-role -- a fieldset is for forms
      role="group"
      className="canvas-code-scroll"
      // oxlint-disable-next-line jsx-a11y/no-noninteractive-tabindex -- so that arrow keys scroll it
      tabIndex={0}
      aria-label={label}
    >
      <div
        className="canvas-code"
        data-language={language}
        style={{
          height: count * lineHeight,
          minWidth: `calc(${width}ch + 76px)`,
          paddingTop: first * lineHeight,
        }}
      >
        {lines.slice(first, end).map((_line, index) => {
          const number = first + index + startLine;
          return (
            <pre
              key={number}
              data-line={number}
              className={isMarked(number) ? "code-line is-highlighted" : "code-line"}
            >
              <button type="button" tabIndex={-1} onClick={(event) => mark(event, number)}>
                {number}
              </button>
              <span>{draw(first + index)}</span>
            </pre>
          );
        })}
      </div>
    </div>
  );
});
