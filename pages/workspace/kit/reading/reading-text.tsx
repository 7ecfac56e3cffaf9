import { useMemo } from "react";
import type { ElementType, HTMLAttributes, ReactNode } from "react";
import { dominantReadingScript, readingScriptRuns } from "./reading-script.ts";
import { withVisibleMarks } from "../../facts/visible-marks.ts";
import "./reading-text.css";

/** A text with a mark around each part that is neither Latin nor signs. */
export function readingRunNodes(text: string): ReactNode[] {
  return readingScriptRuns(withVisibleMarks(text)).map(({ text: run, script, lang }, index) =>
    script === "latin" || script === "common" ? (
      run
    ) : (
      // A Chinese character looks as the language around it wants it; only Japanese is sure.
      // oxlint-disable-next-line react/no-array-index-key -- runs have no other name, and no state
      <span
        key={index}
        className="reading-run"
        data-text-script={script}
        lang={lang === "und-Hani" ? undefined : lang}
      >
        {run}
      </span>
    ),
  );
}

interface ReadingTextProps extends HTMLAttributes<HTMLElement> {
  text: string;
  as?: ElementType;
}

/** A text of people's or agents' own words, in whatever writing systems. */
export function ReadingText({
  text,
  as: Element = "span",
  className = "",
  ...attributes
}: ReadingTextProps) {
  const marks = useMemo(() => dominantReadingScript(text), [text]);
  const nodes = useMemo(() => readingRunNodes(text), [text]);
  return (
    <Element {...marks} {...attributes} className={`reading-text ${className}`.trimEnd()}>
      {nodes}
    </Element>
  );
}
