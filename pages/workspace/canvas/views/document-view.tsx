import { FileIcon } from "../../kit/icons/file-icon.tsx";
import { useTranslation } from "../../store/language.tsx";
import { Markdown } from "../../transcript/markdown/markdown.tsx";
import type { CanvasBodyProps } from "../bodies.tsx";
import "./documents.css";

/** The words of an office document. */
export function DocumentView({ item }: CanvasBodyProps) {
  const { t } = useTranslation();
  const { title, filePath = title, content = "", chatId = "" } = item;
  return (
    // oxlint-disable-next-line jsx-a11y/no-noninteractive-tabindex -- so that arrow keys scroll it
    <div className="canvas-docx-stage" tabIndex={0}>
      <article className="canvas-docx-sheet">
        <header className="canvas-docx-banner">
          <FileIcon filePath={filePath} kind="docx" />
          <span dir="auto">{title}</span>
          <span className="badge">{t("canvas.kind.docx")}</span>
        </header>
        <Markdown text={content} chatId={chatId} />
      </article>
    </div>
  );
}
