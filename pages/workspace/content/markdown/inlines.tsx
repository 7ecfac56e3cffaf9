import { Fragment } from "react";
import type { ReactNode } from "react";
import { drawCodeSpan } from "../links/code-span.tsx";
import { LinkChip } from "../links/link-chip.tsx";
import { TimestampLink } from "../links/timestamp-link.tsx";
import { ProseImage } from "../images/prose-image.tsx";
import { collapseCitationGroups, endsWithCjkClose } from "./citations.ts";
import type { CollapsedRun } from "./citations.ts";
import { FootnoteBadge } from "./footnote-badge.tsx";
import { Formula } from "./formula.tsx";
import { groupParagraphTokens } from "./paragraph-segments.ts";
import type { Drawing } from "./prose.ts";
import { drawText } from "./text-run.tsx";
import { childTokens } from "../../facts/markdown/tokens.ts";
import type { FootnoteRefToken, MarkdownToken } from "../../facts/markdown/tokens.ts";

const cjkLetter = /[\p{Script=Han}\p{Script=Hiragana}\p{Script=Katakana}\p{Script=Hangul}]/u;

export const holdsCjk = (text: string): boolean => cjkLetter.test(text);

const note = new RegExp(
  [
    String.raw`^[(（[【][^]*[)）\]】]$`,
    String.raw`^(?:注|备注|附注|说明|提示|提醒|补充|顺带提醒|温馨提示|Note|Tip)\s*[:：]`,
    String.raw`^[^:：\n]{1,6}(?:提醒|建议|提示|说明|备注)[:：]`,
  ].join("|"),
  "i",
);

/** Slanted Chinese can hardly be read, and a remark is no stress. */
function emphasisClass(text: string): string | undefined {
  const words = text.trim();
  const names = [holdsCjk(words) && "cjk-em", note.test(words) && "is-note"].filter(Boolean);
  return names.join(" ") || undefined;
}

/** A run of text; `protectTail` keeps the end of a Chinese paragraph from standing alone. */
export function drawInlines(
  given: readonly MarkdownToken[],
  drawing: Drawing,
  protectTail = false,
): ReactNode {
  const { marks, insideLink, wasGrowing } = drawing;
  if (insideLink) return drawEach({ tokens: given, afterCjkClose: new Set() }, drawing);

  const run =
    marks.citations.size > 0
      ? collapseCitationGroups(given, marks.citations)
      : { tokens: given, afterCjkClose: new Set<MarkdownToken>() };
  const isBadge = (token: MarkdownToken) =>
    (token.type === "link" && marks.citations.has(token)) ||
    (token.type === "footnoteRef" && marks.footnotes.has(token));
  // What the reader saw arrive stays as it stands.
  const glueTail = protectTail && !wasGrowing && holdsCjk(given.at(-1)?.raw ?? "");
  if (!glueTail && !run.tokens.some(isBadge)) return drawEach(run, drawing);

  return groupParagraphTokens(run.tokens, isBadge, glueTail).map(
    ({ tokens, keepTogether }, index) => {
      const nodes = drawEach({ ...run, tokens }, drawing);
      const Group = keepTogether ? "span" : Fragment;
      // oxlint-disable-next-line react/no-array-index-key -- a text has no names for its parts
      return (
        <Group key={index} {...(keepTogether && { className: "reading-glue" })}>
          {nodes}
        </Group>
      );
    },
  );
}

function drawEach({ tokens, afterCjkClose }: CollapsedRun, drawing: Drawing): ReactNode {
  const { media } = drawing.marks;
  const nodes = tokens.map((token, index) => {
    const block = media.get(token);
    const isAfterCjkClose = afterCjkClose.has(token) || endsWithCjkClose(textBefore(tokens, index));
    const node = block?.hide ? null : drawInline(token, drawing, isAfterCjkClose);
    if (!block?.after && (typeof node === "string" || node === null)) return node;
    // oxlint-disable-next-line react/no-array-index-key -- a text has no names for its parts
    return (
      <Fragment key={index}>
        {node}
        {block?.after}
      </Fragment>
    );
  });
  return nodes.length === 1 ? nodes[0] : nodes;
}

function textBefore(tokens: readonly MarkdownToken[], index: number): string {
  const before = tokens[index]?.type === "footnoteRef" ? tokens[index - 1] : undefined;
  return before && "text" in before ? before.text : "";
}

/** Footnotes come last: while the text grows, the number stands there already. */
const drawOpenReference = ({ raw, label }: FootnoteRefToken) =>
  /^\d+$/.test(label) ? (
    <span className="footnote-to-come" data-number={label}>
      {raw}
    </span>
  ) : (
    raw
  );

function drawInline(token: MarkdownToken, drawing: Drawing, isAfterCjkClose: boolean): ReactNode {
  const { prose, marks, insideLink } = drawing;
  const nested = () => ("tokens" in token ? drawInlines(childTokens(token.tokens), drawing) : null);
  switch (token.type) {
    case "text":
      return token.tokens
        ? drawInlines(childTokens(token.tokens), drawing)
        : drawText(token.text, insideLink);
    case "escape":
      return token.text;
    case "strong":
      return <strong>{nested()}</strong>;
    case "em":
      return <em className={emphasisClass(token.text)}>{nested()}</em>;
    case "del":
      return <del>{nested()}</del>;
    case "br":
      return <br />;
    case "mathInline":
    case "mathBlock":
      return <Formula token={token} inline />;
    case "markInline":
      return <mark>{nested()}</mark>;
    case "kbdInline":
      return <kbd className="markdown-kbd">{token.text}</kbd>;
    case "supInline":
      return <sup className="markdown-sup">{token.text}</sup>;
    case "subInline":
      return <sub className="markdown-sub">{token.text}</sub>;
    case "element": {
      const Tag = token.tag as "b";
      return <Tag data-tooltip={token.title}>{nested()}</Tag>;
    }
    case "codespan": {
      const target = insideLink ? undefined : marks.timestamps.get(token);
      if (target) return <TimestampLink target={target} />;
      return insideLink ? <code>{token.text}</code> : drawCodeSpan(token.text, prose.friendlyTools);
    }
    case "link": {
      const target = insideLink ? undefined : marks.timestamps.get(token);
      if (target) return <TimestampLink target={target} />;
      const label = drawInlines(childTokens(token.tokens), { ...drawing, insideLink: true });
      if (insideLink) return label;
      return (
        <LinkChip
          token={token}
          label={label}
          citation={marks.citations.get(token)}
          isAfterCjkClose={isAfterCjkClose}
          isEmbed={marks.embeds.has(token)}
        />
      );
    }
    case "image":
      return marks.movedImages.has(token) ? null : (
        <ProseImage token={token} isInline={insideLink} />
      );
    case "footnoteRef": {
      const found = insideLink ? undefined : marks.footnotes.get(token);
      if (!found) return drawOpenReference(token);
      return <FootnoteBadge {...found} scopeId={prose.scopeId} isAfterCjkClose={isAfterCjkClose} />;
    }
    case "checkbox":
      return null;
    default:
      return "text" in token ? token.text : token.raw;
  }
}
