import { childTokens } from "../../facts/markdown/tokens.ts";
import type { MarkdownToken } from "../../facts/markdown/tokens.ts";
import type { IconName } from "../../kit/icons/icon.tsx";

const kinds = [
  { words: "NOTE INFO", kind: "note", icon: "info" },
  { words: "TIP HINT", kind: "tip", icon: "bulb" },
  { words: "IMPORTANT", kind: "important", icon: "alertCircle" },
  { words: "WARNING WARN ATTENTION", kind: "warning", icon: "alert" },
  { words: "CAUTION DANGER ERROR", kind: "caution", icon: "shieldAlert" },
] as const satisfies readonly { words: string; kind: string; icon: IconName }[];

const allWords = kinds.flatMap(({ words }) => words.split(" ")).join("|");
const marker = new RegExp(String.raw`^\s*\[!(${allWords})\][+-]?[ \t]*[:：]?[ \t]*`, "i");
const wholeMarker = new RegExp(String.raw`^\s*\[!(${allWords})\][+-]?\s*$`, "i");

/** A quote that is a remark, with what it says. */
export interface BlockquoteAlert {
  kind: (typeof kinds)[number]["kind"];
  icon: IconName;
  labelKey: string;
  customTitle?: string;
  bodyTokens: MarkdownToken[];
}

interface Opening {
  word: string;
  /** The text behind the marker. */
  remainder: string;
  others: readonly MarkdownToken[];
}

function openingOf([first, ...others]: readonly MarkdownToken[]): Opening | undefined {
  if (first?.type === "text") {
    const found = marker.exec(first.text);
    if (!found?.[1]) return undefined;
    return { word: found[1], remainder: first.text.slice(found[0].length), others };
  }
  const word = first?.type === "strong" ? wholeMarker.exec(first.text)?.[1] : undefined;
  if (!word) return undefined;
  const [next, ...rest] = others;
  return next?.type === "text"
    ? { word, remainder: next.text.replace(/^[ \t]*[:：]?[ \t]*/, ""), others: rest }
    : { word, remainder: "", others };
}

const longestTitle = 60;

/** Parts a title that stands on the marker's line from the text below it. */
function splitTitle({ remainder, others }: Opening): { customTitle?: string; text: string } {
  const lineEnd = remainder.indexOf("\n");
  if (lineEnd < 0) return { text: remainder };
  const title = remainder.slice(0, lineEnd).trim();
  const text = remainder.slice(lineEnd + 1);
  if (lineEnd === 0 || title === "") return { text };
  const isTitle = title.length <= longestTitle && !/[.!?。！？]$/.test(title);
  const isFollowed = text.trim() !== "" || others.length > 0;
  return isTitle && isFollowed ? { customTitle: title, text } : { text: remainder };
}

/** What a quote is that begins with "[!note]" or the like. */
export function blockquoteAlertOf(tokens: readonly MarkdownToken[]): BlockquoteAlert | undefined {
  const index = tokens.findIndex(({ type }) => type !== "space");
  const paragraph = tokens[index];
  if (paragraph?.type !== "paragraph") return undefined;
  const opening = openingOf(childTokens(paragraph.tokens));
  const row = kinds.find(({ words }) =>
    words.split(" ").includes(opening?.word.toUpperCase() ?? ""),
  );
  if (!opening || !row) return undefined;

  const { customTitle, text } = splitTitle(opening);
  const { others } = opening;
  const isText = text.trim() !== "" || (text !== "" && others.length > 0);
  const body = [...(isText ? [{ type: "text", raw: text, text } as const] : []), ...others];
  const rest = tokens.slice(index + 1);
  return {
    kind: row.kind,
    icon: row.icon,
    labelKey: `markdown.alert.${row.kind}`,
    ...(customTitle && { customTitle }),
    bodyTokens: body.length > 0 ? [{ ...paragraph, tokens: body }, ...rest] : rest,
  };
}
