import { t } from "@zundra/localization/strings";
import { useMemo, useRef, useState } from "react";
import type { ReactNode } from "react";
import { codeLanguageLabel } from "../../facts/artifacts/languages.ts";
import type { CodeToken } from "../../facts/markdown/tokens.ts";
import { Icon } from "../../kit/icons/icon.tsx";
import { useTranslation } from "../../store/language.tsx";
import { DiagramBlock } from "../diagrams/diagram-block.tsx";
import { useNearView } from "../near-view.ts";
import { ScrollGroup } from "../scroll-group.tsx";
import { CodeActions } from "./code-actions.tsx";
import { CodeText } from "./code-text.tsx";
import { CsvPreview } from "./csv-preview.tsx";
import { DiffLines, DiffStats } from "./diff-view.tsx";
import { readCode } from "./read-code.ts";
import type { Code } from "./read-code.ts";
import "./code.css";
import "./code-block.css";

interface CodeBlockProps {
  token: Pick<CodeToken, "lang" | "text">;
  chatId?: string | undefined;
  onImageLoad?: (() => void) | undefined;
  /** The code is still arriving. */
  isGrowing?: boolean | undefined;
}

/** Longer blocks begin folded, … */
const longestOpen = 40;
/** … with so many lines. */
const foldedLines = 30;
const fewestNumbered = 5;

/** What stands in a fence: code, a diff, a table or a diagram. */
export function CodeBlock({ token, chatId = "", onImageLoad, isGrowing = false }: CodeBlockProps) {
  useTranslation();
  const { lang, text } = token;
  const code = useMemo(() => readCode({ text, ...(lang && { lang }) }), [lang, text]);
  const { isDiagram, isPlain, language, table } = code;
  const [isWrapped, setWrapped] = useState(isPlain);
  const place = useRef<HTMLDivElement>(null);
  const isNear = useNearView(place) || isGrowing;

  const title = isDiagram ? t("turn.diagram") : codeLanguageLabel(language, t("turn.code"));
  const label = isPlain ? t("turn.plainText") : title;
  const inCanvas = { code, chatId, title: label };
  const canWrap = !isDiagram && !table;
  const body = <CodeBody {...{ code, label, isWrapped, isGrowing, isNear }} />;
  const kinds = {
    "diagram-block": isDiagram,
    "csv-block": table,
    wrapped: canWrap && isWrapped,
  };
  const classes = Object.entries(kinds).flatMap(([name, holds]) => (holds ? [name] : []));
  return (
    <div ref={place} className={["code-block", ...classes].join(" ")}>
      <div className="code-header">
        <span>{label}</span>
        {!isDiagram && <Extent code={code} />}
        {isNear && (
          <CodeActions
            place={inCanvas}
            isWrapped={canWrap ? isWrapped : undefined}
            onWrap={() => setWrapped(!isWrapped)}
          />
        )}
      </div>
      {isDiagram ? (
        <DiagramBlock place={inCanvas} fallback={body} onLoad={onImageLoad} isGrowing={isGrowing} />
      ) : table ? (
        <CsvPreview table={table} place={inCanvas} />
      ) : (
        body
      )}
    </div>
  );
}

/** How much there is, where that isn't seen at once. */
function Extent({ code: { lines, table, diff } }: { code: Code }): ReactNode {
  if (table) return <span>{t("turn.rowsCount", { count: table.rows.length })}</span>;
  if (diff) return <DiffStats {...diff} />;
  const count = lines.length;
  return count >= fewestNumbered && <span>{t("turn.linesCount", { count })}</span>;
}

interface CodeBodyProps {
  code: Code;
  label: string;
  isWrapped: boolean;
  isGrowing: boolean;
  isNear: boolean;
}

function CodeBody({ code, label, isWrapped, isGrowing, isNear }: CodeBodyProps) {
  const { lines, diff } = code;
  const [isExpanded, setExpanded] = useState(false);
  const isFolded = !isExpanded && lines.length > longestOpen;
  const shown = isFolded ? lines.slice(0, foldedLines) : lines;
  const isNumbered = lines.length >= fewestNumbered && !isWrapped;
  return (
    <>
      <ScrollGroup label={label} className={isFolded ? "code-body is-collapsed" : "code-body"}>
        {diff ? (
          <DiffLines lines={diff.lines.slice(0, shown.length)} />
        ) : (
          <>
            {isNumbered && (
              <pre className="code-gutter" aria-hidden="true">
                {shown.map((_, index) => index + 1).join("\n")}
              </pre>
            )}
            <pre>
              <CodeText
                code={shown.join("\n")}
                language={code.language}
                isPlain={code.isPlain || !isNear}
                isGrowing={isGrowing}
              />
            </pre>
          </>
        )}
      </ScrollGroup>
      {lines.length > longestOpen && (
        <button
          type="button"
          className="code-collapse-bar"
          aria-expanded={!isFolded}
          onClick={() => setExpanded(isFolded)}
        >
          <Icon name={isFolded ? "chevronDown" : "chevronUp"} />
          {isFolded ? t("turn.expandCode", { count: lines.length }) : t("turn.collapseCode")}
        </button>
      )}
    </>
  );
}
