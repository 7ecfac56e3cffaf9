import { useMemo } from "react";
import { CodeText } from "../../../content/code/code-text.tsx";
import { ScrollGroup } from "../../../content/scroll-group.tsx";
import { codeLanguageOf } from "../../../facts/artifacts/languages.ts";
import "../../../content/code/code.css";
import "../../../content/code/code-block.css";
import "./file-text.css";

interface FileTextProps {
  text: string;
  /** What it is called for those who hear the page. */
  label: string;
  /** Tells the language. */
  path?: string | undefined;
  /** The number of its first line in the file; without it, lines have none. */
  firstLine?: number | undefined;
}

/** More than one reads here; the canvas has the whole. */
const mostCharacters = 200_000;

/** A piece of a file, or whatever else reads like one. */
export function FileText({ text, label, path, firstLine }: FileTextProps) {
  const shown = text.replace(/\n+$/, "").slice(0, mostCharacters);
  const numbers = useMemo(
    () =>
      firstLine === undefined ? undefined : shown.split("\n").map((_, index) => firstLine + index),
    [shown, firstLine],
  );
  const language = (path && codeLanguageOf(path)) || "";
  return (
    <ScrollGroup label={label} className="code-body file-text">
      {numbers && (
        <pre className="code-gutter" aria-hidden="true">
          {numbers.join("\n")}
        </pre>
      )}
      <pre>
        <CodeText code={shown} language={language} isPlain={!language} isGrowing={false} />
      </pre>
    </ScrollGroup>
  );
}
