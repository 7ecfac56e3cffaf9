import { decodeEntities } from "@zundra/protocol/html-entities";

/** Characters. Longer ones are no formulas. */
const longest = 20_000;

/** What stands between the parts of an element. */
const between: Readonly<Record<string, readonly string[]>> = {
  mfrac: ["/"],
  msup: ["^"],
  msub: ["_"],
  msubsup: ["_", "^"],
  munder: ["_"],
  mover: ["^"],
  munderover: ["_", "^"],
  mtr: [", "],
  mtable: ["; "],
};

/** Tell how parts belong together, and can't be seen. */
const invisible = /[\u2061-\u2064]/g;

interface Element {
  name: string;
  parts: string[];
}

/** A formula in MathML as it is typed, such as "(a+b)/2" or "x^2"; `start` is where its content begins in the page. */
export function formulaText(html: string, start: number): string {
  const end = html.slice(start, start + longest).search(/<\/math\b/i);
  const open: Element[] = [{ name: "mrow", parts: [] }];
  const close = () => {
    const { name, parts } = open.pop() ?? { name: "", parts: [] };
    // Other ways to write the same formula.
    if (!name.startsWith("annotation")) open.at(-1)?.parts.push(written(name, parts));
  };
  const marks = /<(\/?)([a-z][\w-]*)[^<>]*>|[^<]+/gi;
  for (const [all, slash, tag] of html.slice(start, start + Math.max(0, end)).matchAll(marks)) {
    if (tag === undefined)
      open.at(-1)?.parts.push(decodeEntities(all).replace(invisible, "").trim());
    else if (slash && open.length > 1) close();
    else if (!slash && !all.endsWith("/>")) open.push({ name: tag.toLowerCase(), parts: [] });
  }
  while (open.length > 1) close();
  return open[0]?.parts.join("") ?? "";
}

function written(name: string, given: readonly string[]): string {
  const parts = given.filter(Boolean);
  const signs = between[name];
  if (name === "msqrt") return `√(${parts.join("")})`;
  if (!signs || parts.length < 2) return parts.join("");
  return parts
    .map((part, index) => (index > 0 ? (signs[index - 1] ?? signs.at(-1)) : "") + inBrackets(part))
    .join("");
}

const inBrackets = (part: string) => (/^[\p{L}\p{N}.]*$|^.$/u.test(part) ? part : `(${part})`);
