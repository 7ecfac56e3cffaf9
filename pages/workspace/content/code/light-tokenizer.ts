import type { CodeNode } from "./code-nodes.ts";

/** Colours code of any language a little: good enough for unknown ones, and fast for long ones. */

const words = (list: string) => String.raw`\b(?:${list.split(" ").join("|")})\b`;

const keywords = words(
  "def return import from as class if elif else for while try except finally with async await " +
    "yield lambda pass break continue raise in is not and or del global nonlocal assert const let " +
    "var function export default interface type enum implements extends new typeof instanceof " +
    "void delete switch case throw catch super this self static readonly public private protected " +
    "abstract declare namespace module keyof infer satisfies fn pub mut struct impl trait match use " +
    "mod crate where loop move ref unsafe extern dyn package func chan defer go map range select " +
    "SELECT FROM WHERE GROUP BY ORDER HAVING LIMIT OFFSET INSERT INTO VALUES UPDATE SET DELETE " +
    "CREATE TABLE INDEX VIEW DROP ALTER JOIN INNER LEFT RIGHT FULL OUTER ON AS DISTINCT UNION ALL " +
    "CASE WHEN THEN ELSE END AND OR NOT IN IS NULL",
);

const knownNames = words(
  "true false True False None null undefined NaN Infinity Some Ok Err console window document Math " +
    "JSON Object Array String Number Boolean Promise Map Set WeakMap WeakSet Symbol Error RegExp " +
    "Date Intl process Buffer print len round min max sum abs enumerate zip dict list tuple set str " +
    "int float bool isinstance getattr setattr hasattr",
);

const preprocessor = "include|define|ifdef|ifndef|endif|if|elif|else|pragma|undef|error";
const hexColour = String.raw`[\da-fA-F]{3,8}\b`;
const quoted = String.raw`"(?:[^"\\\n]|\\.)*"|'(?:[^'\\\n]|\\.)*'`;
const unit = "(?:px|rem|em|vh|vw|vmin|vmax|ch|ex|ms|s|deg|rad|turn|fr|%)?";

const kinds: readonly (readonly [className: string, ...patterns: string[]])[] = [
  [
    "tok-comment",
    String.raw`//[^\n]*`,
    String.raw`/\*[^]*?\*/`,
    "<!--[^]*?-->",
    String.raw`(?<!\S)#(?!${hexColour}|!?\[|(?:${preprocessor})\b)[^\n]*`,
    String.raw`(?<!\S)--(?=\s|$|-)[^\n]*`,
  ],
  ["tok-attr", String.raw`(?<=(?:^|[{,])\s*)"(?:[^"\\\n]|\\.)*"(?=\s*:)`],
  ["tok-string", '"""[^]*?"""', "'''[^]*?'''", "`(?:[^`\\\\]|\\\\[^])*`", quoted],
  ["tok-keyword", "<!DOCTYPE[^>]*>"],
  ["tok-tag", String.raw`</?[A-Za-z][\w:.-]*`, "/>", String.raw`(?<=["'\w}/-])>(?=\s|<|$)`],
  [
    "tok-entity",
    String.raw`@[A-Za-z_]\w*`,
    String.raw`\$\{[^}\n]*\}`,
    String.raw`\$[A-Za-z_]\w*`,
    String.raw`#(?:${preprocessor})\b[^\n]*`,
    String.raw`#!?\[[^\]\n]*\]`,
    String.raw`--[A-Za-z][\w-]*(?=\s*[:),;])`,
  ],
  ["tok-attr", String.raw`(?<!\S)--?[A-Za-z][\w-]*(?=\s|$|=)`],
  [
    "tok-attr",
    String.raw`(?<=<[^<>\n]*\s)[A-Za-z_:][\w:.-]*(?==(?!=))`,
    String.raw`[A-Za-z_:][\w:.-]*(?==["'{])`,
    String.raw`[A-Za-z_]\w*(?=:(?!:))`,
  ],
  ["tok-keyword", keywords],
  ["tok-literal", knownNames],
  [
    "tok-literal",
    String.raw`#(?:[\da-fA-F]{8}|[\da-fA-F]{6}|[\da-fA-F]{3,4})\b`,
    String.raw`\b0[xX][\da-fA-F_]+|\b0[bB][01_]+|\b0[oO][0-7_]+`,
    String.raw`\b\d[\d_]*(?:\.\d[\d_]*)?(?:[eE][+-]?\d+)?${unit}(?![A-Za-z])`,
  ],
  ["tok-entity", String.raw`\b[A-Za-z_]\w*(?=\s*\()`],
  ["tok-tag", String.raw`\b[A-Z]\w+\b`],
  [
    "tok-operator",
    String.raw`===|!==|==|!=|<=|>=|=>|\*\*|\+=|-=|\*=|/=|\?\?|\?\.|\|\||&&|=(?=["'{])`,
  ],
];

const lightTokenPattern = new RegExp(
  kinds.map(([, ...patterns]) => `(${patterns.join("|")})`).join("|"),
  "gm",
);

const longestLine = 600;

export function lightTokenize(code: string): CodeNode[] {
  const isLongLine = code.length > longestLine && !code.includes("\n");
  if (code.trim() === "" || isLongLine) return [code];
  const nodes: CodeNode[] = [];
  let end = 0;
  for (const found of code.matchAll(lightTokenPattern)) {
    const kind = found.findIndex((group, index) => index > 0 && group !== undefined);
    if (found.index > end) nodes.push(code.slice(end, found.index));
    nodes.push({ scope: kinds[kind - 1]?.[0] ?? "", children: [found[0]] });
    end = found.index + found[0].length;
  }
  if (end < code.length) nodes.push(code.slice(end));
  return nodes;
}
