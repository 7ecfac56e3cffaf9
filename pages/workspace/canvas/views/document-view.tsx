import { Markdown } from "../../content/markdown/markdown.tsx";
import { FileIcon } from "../../kit/icons/file-icon.tsx";
import { useTranslation } from "../../store/language.tsx";
import type { CanvasBodyProps } from "../canvas-body-props.ts";
import "./documents.css";

/**
 * The reader marks headings, lists, tables and emphasis, and has a backslash before signs of the author's that look like
 * its own. All else that would be a mark in Markdown is a sign that the author wrote.
 */
const ownSigns = [
  /[<`[~$]/,
  /&(?=#?\w+;)/,
  /\\(?![|*]|(?<=^(?:- )?\\)#)/,
  // In a word or an address it marks nothing.
  /(?<!\w)_|_(?!\w)/,
  /^[>+]/,
  /(?<=^\d{1,9})[.)]/,
  /^[-=](?=[-=]*$)/,
  // An address would be shown as the name of its site, or only as a number.
  /(?<=\bhttps?):|(?<=\bwww)\./,
];
const ownSign = new RegExp(ownSigns.map(({ source }) => source).join("|"), "gim");
const withPlainSigns = (content: string) =>
  content.replace(ownSign, (sign) => `&#${sign.charCodeAt(0)};`);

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
        <Markdown text={withPlainSigns(content)} chatId={chatId} />
      </article>
    </div>
  );
}
