import { useEffect, useMemo, useRef, useState } from "react";
import { previewKindForPath } from "../../canvas/canvas-items.ts";
import { ArtifactOpenButton } from "../../canvas/artifact-open-button.tsx";
import { parseDelimitedTable } from "../../canvas/tables.ts";
import { IconButton } from "../../kit/icon-button.tsx";
import { Icon } from "../../kit/icons/icon.tsx";
import { useTranslation } from "../../store/language.tsx";
import { useWorkspace } from "../../store/workspace-context.tsx";
import { canvasOf, canvasViewModeOf, useIsInCanvas } from "../canvas-door.ts";
import type { OpenedItem } from "../canvas-door.ts";
import { CopyButton } from "../copy-button.tsx";
import { DiagramBlock } from "../diagrams/diagram-block.tsx";
import type { CodeToken } from "../markdown/tokens.ts";
import { CodeText } from "./code-text.tsx";
import { CsvPreview } from "./csv-preview.tsx";
import { dedentCode } from "./dedent.ts";
import { parseDiffLines } from "./diff-lines.ts";
import { DiffLines, DiffStats } from "./diff-view.tsx";
import { codeLanguageLabel } from "./languages.ts";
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

const isPlainText = (language: string) => /^(?:te?xt|plain|plaintext)$/i.test(language);

function useCode({ lang = "", text }: CodeBlockProps["token"]) {
  return useMemo(() => {
    const language = /^[\w+#.-]*/.exec(lang.trim())?.[0] ?? "";
    const isPlain = isPlainText(language);
    const code = dedentCode(text, language, isPlain);
    const kind = previewKindForPath(language, text);
    const table =
      kind === "csv" ? parseDelimitedTable(text, language === "tsv" ? "\t" : undefined) : undefined;
    return {
      language,
      isPlain,
      code,
      kind,
      table: table && table.headers.length > 0 && table.rows.length > 0 ? table : undefined,
      diff: /^(?:diff|patch|udiff)$/i.test(language) ? parseDiffLines(code) : undefined,
    };
  }, [lang, text]);
}

type Code = ReturnType<typeof useCode>;

/** Opens the block beside the chat; while it is shown there, it follows the text that arrives. */
function useCanvas({ language, code, kind }: Code, chatId: string, title: string) {
  const { store } = useWorkspace();
  const id = `block:${chatId}:${language}:${code.slice(0, 48).replace(/\s+/g, "_")}`;
  const isShown = useIsInCanvas(id);
  const canvas = kind === "code" ? undefined : canvasOf(store);
  const item: OpenedItem = {
    id,
    kind,
    title,
    subtitle: kind === "mermaid" ? "Mermaid" : codeLanguageLabel(language),
    language: language.toLowerCase(),
    content: code,
    chatId,
  };
  const shownCode = useRef(code);
  useEffect(() => {
    if (isShown && shownCode.current !== code) canvas?.openCanvas(item, canvasViewModeOf(store));
    shownCode.current = code;
  });
  return { isShown, open: canvas && (() => void canvas.openCanvas(item, "preview")) };
}

/** What stands in a fence: code, a diff, a table or a diagram. */
export function CodeBlock({ token, chatId = "", onImageLoad, isGrowing = false }: CodeBlockProps) {
  const { t } = useTranslation();
  const code = useCode(token);
  const { language, isPlain, table } = code;
  const isDiagram = /^mermaid$/i.test(language);
  const label = isPlain
    ? t("turn.plainText")
    : isDiagram
      ? t("turn.diagram")
      : codeLanguageLabel(language, t("turn.code"));
  const canvas = useCanvas(code, chatId, label);
  const [isWrapped, setWrapped] = useState(isPlain);

  const body = <CodeBody {...{ code, label, isWrapped, isGrowing }} />;
  const canWrap = !isDiagram && !table;
  return (
    <div
      className={[
        "code-block",
        isDiagram && "diagram-block",
        table && "csv-block",
        isWrapped && canWrap && "wrapped",
      ]
        .filter(Boolean)
        .join(" ")}
    >
      <div className="code-header">
        <span>{label}</span>
        {!isDiagram && <Extent code={code} />}
        <div className="code-block-actions">
          {canvas.open && (
            <ArtifactOpenButton
              label={t("canvas.openInCanvas")}
              pressed={canvas.isShown}
              onClick={canvas.open}
            />
          )}
          {canWrap && (
            <IconButton
              icon="textWrap"
              label={t(isWrapped ? "turn.unwrapCode" : "turn.wrapCode")}
              aria-pressed={isWrapped}
              onClick={() => setWrapped(!isWrapped)}
            />
          )}
          <CopyButton text={token.text} code />
        </div>
      </div>
      {isDiagram ? (
        <DiagramBlock
          source={code.code}
          chatId={chatId}
          fallback={body}
          isGrowing={isGrowing}
          onLoad={onImageLoad}
          onOpenCanvas={canvas.open}
        />
      ) : table ? (
        <CsvPreview table={table} onOpen={canvas.open} />
      ) : (
        body
      )}
    </div>
  );
}

/** How much there is, where that isn't seen at once. */
function Extent({ code: { code, table, diff } }: { code: Code }) {
  const { t } = useTranslation();
  if (table) return <span>{t("turn.rowsCount", { count: table.rows.length })}</span>;
  if (diff) {
    const countOf = (kind: string) => diff.filter((line) => line.kind === kind).length;
    return <DiffStats added={countOf("add")} removed={countOf("del")} />;
  }
  const count = code.split("\n").length;
  return count >= fewestNumbered ? <span>{t("turn.linesCount", { count })}</span> : null;
}

interface CodeBodyProps {
  code: Code;
  label: string;
  isWrapped: boolean;
  isGrowing: boolean;
}

function CodeBody({ code: { code, language, isPlain, diff }, ...props }: CodeBodyProps) {
  const { label, isWrapped, isGrowing } = props;
  const { t } = useTranslation();
  const [isExpanded, setExpanded] = useState(false);
  const lines = code.split("\n");
  const isFolded = !isExpanded && lines.length > longestOpen;
  const shown = isFolded ? lines.slice(0, foldedLines) : lines;
  const isNumbered = lines.length >= fewestNumbered && !isWrapped && !diff;
  return (
    <>
      {/* oxlint-disable-next-line jsx-a11y/no-noninteractive-tabindex -- so that it can be scrolled by keyboard */}
      <section
        className={isFolded ? "code-body is-collapsed" : "code-body"}
        tabIndex={0}
        aria-label={label}
      >
        {diff ? (
          <DiffLines lines={diff.slice(0, shown.length)} />
        ) : (
          <>
            {isNumbered && (
              <pre className="code-gutter" aria-hidden="true">
                {shown.map((_, index) => index + 1).join("\n")}
              </pre>
            )}
            <pre>
              <CodeText code={shown.join("\n")} {...{ language, isPlain, isGrowing }} />
            </pre>
          </>
        )}
      </section>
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
