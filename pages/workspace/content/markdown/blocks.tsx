import { Fragment, memo } from "react";
import type { ReactNode } from "react";
import { textDirection, tokenPlainText } from "../../kit/reading/reading-script.ts";
import { Icon } from "../../kit/icons/icon.tsx";
import { useTranslation } from "../../store/language.tsx";
import { CodeBlock } from "../code/code-block.tsx";
import { blockquoteAlertOf } from "./alerts.ts";
import type { BlockquoteAlert } from "./alerts.ts";
import { Formula } from "./formula.tsx";
import { drawInlines, holdsCjk } from "./inlines.tsx";
import type { Drawing } from "./prose.ts";
import { SanitizedHtml } from "./sanitized-html.tsx";
import { Table } from "./table.tsx";
import { TaskCheckbox } from "./task-checkbox.tsx";
import { readingAttributes } from "./text-run.tsx";
import { childTokens } from "../../facts/markdown/tokens.ts";
import type { DetailsToken, ListItem, MarkdownToken } from "../../facts/markdown/tokens.ts";

type BlockOf<Type extends MarkdownToken["type"]> = Extract<MarkdownToken, { type: Type }>;

export const drawBlocks = (tokens: readonly MarkdownToken[], drawing: Drawing): ReactNode =>
  tokens.map((token, index) => {
    const block = drawing.marks.media.get(token);
    return (
      // oxlint-disable-next-line react/no-array-index-key -- blocks have no other name
      <Fragment key={index}>
        {!block?.hide && drawBlock(token, drawing)}
        {block?.after}
      </Fragment>
    );
  });

export function drawBlock(token: MarkdownToken, drawing: Drawing): ReactNode {
  const { prose } = drawing;
  switch (token.type) {
    case "space":
    case "def":
    case "footnoteDef":
      return null;
    case "paragraph": {
      const tokens = childTokens(token.tokens);
      return (
        <p
          {...readingAttributes(tokens, drawing)}
          className={isLead(tokens) ? "markdown-lead" : undefined}
        >
          {drawInlines(tokens, drawing, true)}
        </p>
      );
    }
    case "heading":
      return drawHeading(token, drawing);
    case "list":
      return drawList(token, drawing);
    case "code":
      return (
        <CodeBlock
          token={token}
          chatId={prose.chatId}
          onImageLoad={prose.onImageLoad}
          isGrowing={drawing.isGrowing}
        />
      );
    case "table":
      return <Table token={token} drawing={drawing} />;
    case "blockquote":
      return drawQuote(childTokens(token.tokens), drawing);
    case "detailsBlock":
      return drawDetails(token, drawing);
    case "hr":
      return <hr />;
    case "mathBlock":
      return <Formula token={token} />;
    case "html":
      return <SanitizedHtml text={token.text} block />;
    case "checkbox":
      return null;
    default:
      // A line of a list without blank lines is text and no paragraph.
      return drawInlines([token], drawing, true);
  }
}

const holdsMore = (token: MarkdownToken): boolean =>
  ["link", "image", "html", "element"].includes(token.type) ||
  ("tokens" in token && childTokens(token.tokens).some(holdsMore));

/** Whether a paragraph is a title that was only made bold. */
function isLead(tokens: readonly MarkdownToken[]): boolean {
  const [first, ...others] = tokens.filter(
    (token) => token.type !== "text" || token.text.trim() !== "",
  );
  return (
    first?.type === "strong" && others.length === 0 && first.text.trim() !== "" && !holdsMore(first)
  );
}

function drawHeading({ depth, text, tokens }: BlockOf<"heading">, drawing: Drawing): ReactNode {
  const Heading = `h${Math.min(6, Math.max(1, depth))}` as "h1";
  const title = text.trim();
  const isCompact = depth === 2 && drawing.prose.compactHeadings.includes(title);
  return (
    <Heading
      {...readingAttributes(childTokens(tokens), drawing)}
      data-cjk={holdsCjk(text) ? "" : undefined}
      className={isCompact ? "markdown-compact-heading" : undefined}
      data-tooltip={isCompact ? title : undefined}
    >
      {drawInlines(childTokens(tokens), drawing)}
    </Heading>
  );
}

function drawList({ ordered, start, items }: BlockOf<"list">, drawing: Drawing): ReactNode {
  const List = ordered ? "ol" : "ul";
  const first = items[0] ? tokenPlainText(childTokens(items[0].tokens)) : "";
  const isCounted = ordered && typeof start === "number" && start !== 1;
  return (
    <List
      dir={textDirection(first)}
      start={isCounted ? start : undefined}
      style={isCounted ? { counterReset: `item ${start - 1}` } : undefined}
    >
      {items.map((item, index) => (
        // oxlint-disable-next-line react/no-array-index-key -- items have no other name
        <Item key={index} item={item} drawing={drawing} />
      ))}
    </List>
  );
}

/** An item is drawn again only when it has changed: lists arrive item by item. */
const Item = memo(function Item({ item, drawing }: { item: ListItem; drawing: Drawing }) {
  const tokens = childTokens(item.tokens);
  return (
    <li {...readingAttributes(tokens, drawing)} className={item.task ? "task-item" : undefined}>
      {item.task && <TaskCheckbox checked={item.checked ?? false} />}
      {drawBlocks(tokens, drawing)}
      {drawing.marks.media.get(item)?.after}
    </li>
  );
});

function drawQuote(tokens: readonly MarkdownToken[], drawing: Drawing): ReactNode {
  const alert = blockquoteAlertOf(tokens);
  const dir = textDirection(tokenPlainText(alert?.bodyTokens ?? tokens));
  if (alert) {
    return (
      <Alert alert={alert} dir={dir}>
        {drawBlocks(alert.bodyTokens, drawing)}
      </Alert>
    );
  }
  return (
    <blockquote {...readingAttributes(tokens, drawing)} dir={dir}>
      {drawBlocks(tokens, drawing)}
    </blockquote>
  );
}

interface AlertProps {
  alert: BlockquoteAlert;
  dir: string;
  children: ReactNode;
}

function Alert({ alert, dir, children }: AlertProps) {
  const { t } = useTranslation();
  const { kind, icon, customTitle, labelKey } = alert;
  return (
    <blockquote className={`markdown-alert is-${kind}`} data-alert={kind} dir={dir}>
      <div className="markdown-alert-title">
        <Icon name={icon} className="markdown-alert-icon" />
        <span>{customTitle ?? t(labelKey)}</span>
      </div>
      {children}
    </blockquote>
  );
}

function drawDetails({ open, summaryTokens, bodyTokens }: DetailsToken, drawing: Drawing) {
  return (
    <details className="markdown-details" open={open} dir="auto">
      <summary className="markdown-details-summary">
        <Icon name="chevronDown" className="fold" />
        <span>{drawInlines(summaryTokens, drawing)}</span>
      </summary>
      <div className="markdown-details-body">{drawBlocks(bodyTokens, drawing)}</div>
    </details>
  );
}
