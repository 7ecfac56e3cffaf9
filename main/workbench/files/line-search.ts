import { RE2JS } from "re2js";

export interface FoundLine {
  /** From 1. */
  line: number;
  /** Its beginning. */
  text: string;
}

const longestText = 1000;

/** Gives the lines of a text that hold what is looked for, at most `most` of them. */
export type LineSearch = (text: string, most: number) => FoundLine[];

/** Looks for an expression, or for a plain text, in either letter case. Fails when it is no RE2 expression. */
export function searchFor(query: string, isExpression: boolean): LineSearch {
  return isExpression ? searchForExpression(query) : searchForText(query);
}

function searchForText(query: string): LineSearch {
  const wanted = query.toLocaleLowerCase();
  const holds = (text: string) => text.toLocaleLowerCase().includes(wanted);
  return (text, most) => (holds(text) ? linesWith(text, most, holds) : []);
}

function searchForExpression(query: string): LineSearch {
  const expression = RE2JS.compile(query, RE2JS.CASE_INSENSITIVE);
  const required = requiredTexts(query);
  return (text, most) => {
    const lowerCase = required.length > 0 ? text.toLowerCase() : "";
    if (!required.every((part) => lowerCase.includes(part))) return [];
    return linesWith(text, most, (line) => expression.test(line));
  };
}

function linesWith(text: string, most: number, holds: (line: string) => boolean): FoundLine[] {
  const found: FoundLine[] = [];
  for (const [index, line] of text.split(/\r?\n/).entries()) {
    if (!holds(line)) continue;
    found.push({ line: index + 1, text: line.slice(0, longestText) });
    if (found.length >= most) break;
  }
  return found;
}

/**
 * Texts without which an expression can't match, so that most files need not be put to it: it is
 * slower than a plain search by far. Gives none where that can't be told at a glance.
 */
export function requiredTexts(expression: string): string[] {
  // Quoting, numbered characters, classes by name and flags each have a syntax of their own.
  if (/\\[^bBdDsSwW\W]|\[:|\(\?[^:]/.test(expression)) return [];
  const gap = "\0";
  let open = expression.replace(/\\./gs, gap).replace(/\[\^?\]?[^\]]*\]/g, gap);
  for (let before = ""; open !== before;) {
    before = open;
    open = open.replace(/\([^()]*\)/g, gap);
  }
  if (open.includes("|")) return [];
  // The letter before these may be missing. "s" has a third form in old print, which no case change finds.
  const letters = open.replace(/.(?:[*?]|\{[^}]*)/gsu, gap).toLowerCase();
  return letters.split(/[^a-rt-z\d_ ]+/).filter((part) => part.length > 1);
}
