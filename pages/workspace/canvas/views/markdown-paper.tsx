import { memo, useMemo } from "react";
import { Markdown } from "../../content/markdown/markdown.tsx";
import { Icon } from "../../kit/icons/icon.tsx";
import { splitFileViewText } from "./file-view-text.ts";
import "./documents.css";

interface MarkdownPaperProps {
  content: string;
  chatId: string;
}

/** A document as one reads it, below what it tells of itself. */
export const MarkdownPaper = memo(function MarkdownPaper({ content, chatId }: MarkdownPaperProps) {
  const { frontMatter, title, body } = useMemo(() => splitFileViewText(content), [content]);
  const { name, description, fields = [] } = frontMatter ?? {};
  return (
    // oxlint-disable-next-line jsx-a11y/no-noninteractive-tabindex -- so that arrow keys scroll it
    <div className="canvas-markdown-paper" tabIndex={0}>
      {frontMatter && (
        <header className="canvas-front-matter">
          {(name || fields.length > 0) && (
            <ul>
              {name && (
                <li className="canvas-front-matter-name">
                  <Icon name="package" />
                  <code>{name}</code>
                </li>
              )}
              {fields.map(({ key, value }, index) => (
                // oxlint-disable-next-line react/no-array-index-key -- a key may come twice
                <li key={index}>
                  <span>{key}</span> {value}
                </li>
              ))}
            </ul>
          )}
          {title && <h1 dir="auto">{title}</h1>}
          {description && <p dir="auto">{description}</p>}
        </header>
      )}
      <Markdown text={body} chatId={chatId} />
    </div>
  );
});
