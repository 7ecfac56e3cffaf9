import { t } from "@zundra/localization/strings";
import type { ReactNode } from "react";
import type { MarkdownToken } from "../../facts/markdown/tokens.ts";
import { withToolNames } from "../../facts/tools/tool-words.ts";
import { dominantReadingScript, tokenPlainText } from "../../kit/reading/reading-script.ts";
import type { ReadingAttributes } from "../../kit/reading/reading-script.ts";
import { readingRunNodes } from "../../kit/reading/reading-text.tsx";
import type { Drawing } from "./prose.ts";

const named = new Map<string, string>();

/** "&rarr;" as the browser reads it, which knows all two thousand names. */
function namedCharacter(name: string): string {
  const known = named.get(name);
  if (known !== undefined) return known;
  const field = document.createElement("textarea");
  field.innerHTML = name;
  named.set(name, field.value);
  return field.value;
}

const readNamedCharacters = (text: string) =>
  text.includes("&") ? text.replace(/&[a-z][a-z\d]*;/gi, namedCharacter) : text;

/** Hands that point at a link which is drawn as a button. */
const pointingHand = /(?:👉|👈)[ \t]*$/u;
const longPunctuation = /(—{2,}|…{2,})/;

/** The browser lays a paragraph out as a whole, which takes it minutes for one of some megabytes. */
const longestRun = 50_000;
const pieceLength = 10_000;

/** Plain words of an answer; endless ones in pieces, of which only those in sight are laid out. */
export function drawText(given: string, insideLink: boolean): ReactNode {
  if (given.length <= longestRun) return drawWords(given, insideLink);
  const pieces = [];
  for (let start = 0; start < given.length; start += pieceLength) {
    pieces.push(
      <span key={start} className="endless-text">
        {given.slice(start, start + pieceLength)}
      </span>,
    );
  }
  return pieces;
}

function drawWords(given: string, insideLink: boolean): ReactNode {
  const text = readNamedCharacters(given).replace(pointingHand, "");
  if (insideLink) return text;
  const named = withToolNames(text, t);
  if (!longPunctuation.test(named)) return drawRuns(named);
  return named.split(longPunctuation).map((piece, index) =>
    index % 2 === 1 ? (
      // oxlint-disable-next-line react/no-array-index-key -- pieces have no other name, and no state
      <span key={index} className="cjk-punct">
        {piece}
      </span>
    ) : (
      drawRuns(piece)
    ),
  );
}

/** One plain text where it can be: the browser then keeps a single node while it grows. */
function drawRuns(text: string): ReactNode {
  if (isLatin(text)) return text;
  const nodes: ReactNode[] = [];
  for (const node of readingRunNodes(text)) {
    const last = nodes.at(-1);
    if (typeof node === "string" && typeof last === "string") nodes[nodes.length - 1] = last + node;
    else nodes.push(node);
  }
  return nodes;
}

const otherScripts =
  /[\u0370-\u1dff\u2c00-\ua71f\ua800-\ufaff\ufb1d-\ufdff\ufe70-\uffef\ud800-\ud83a\ud840-\udbff]/;

/** Whether a text has only letters of Latin and signs, as most have: that is found out fast. */
const isLatin = (text: string) => !otherScripts.test(text);

/**
 * The attributes that tell the writing system of a block. Latin text that reads as all around it
 * needs none.
 */
export function readingAttributes(
  tokens: readonly MarkdownToken[],
  { prose }: Drawing,
): Partial<ReadingAttributes> {
  const text = tokenPlainText(tokens);
  return prose.dir === "ltr" && isLatin(text) ? {} : dominantReadingScript(text);
}
