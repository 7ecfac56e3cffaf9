import { expect, test } from "vitest";
import { workTime } from "../../../../tests/work-time.ts";
import { emptyText, readText } from "./growing-markdown.ts";
import type { ReadText } from "./growing-markdown.ts";
import { parseMarkdown } from "./parse-markdown.ts";
import { childTokens } from "./tokens.ts";
import type { MarkdownToken } from "./tokens.ts";

const short: Readonly<Record<string, string>> = {
  paragraph: "p",
  strong: "b",
  em: "i",
  mathInline: "math",
  mathBlock: "MATH",
  markInline: "mark",
  kbdInline: "kbd",
  supInline: "sup",
  subInline: "sub",
  footnoteRef: "ref",
  footnoteDef: "note",
  detailsBlock: "details",
};

/** A text in one line: "p(A b(word))". */
function outline(tokens: readonly MarkdownToken[]): string {
  return tokens
    .map((token) => {
      const name = token.type === "element" ? token.tag : (short[token.type] ?? token.type);
      if (token.type === "space") return "";
      if (token.type === "list") return `list(${token.items.map(itemOutline).join("; ")})`;
      if (token.type === "detailsBlock") {
        return `${name}(${outline(token.summaryTokens)} | ${outline(token.bodyTokens)})`;
      }
      if (token.type === "footnoteDef") return `${name}(${outline(token.bodyTokens)})`;
      if (token.type === "footnoteRef") return `${name}(${token.label})`;
      const children = "tokens" in token ? childTokens(token.tokens) : [];
      const text = children.length > 0 ? outline(children) : "text" in token ? token.text : "";
      if (token.type === "text") return text;
      return token.type === "link" ? `link ${token.href}(${text})` : `${name}(${text})`;
    })
    .join("");
}

const itemOutline = (item: { tokens: unknown }) => outline(item.tokens as MarkdownToken[]);

test.each([
  ["formulas, not prices", "$x^2$ for $5 and $6", "p(math(x^2) for $5 and $6)"],
  ["a formula over lines", "$$\na\n\nb\n$$\nEnd", "MATH(\na\n\nb\n)p(End)"],
  ["brackets around a formula", "So \\(a\\) and \\[b\\]", "p(So math(a) and MATH(b))"],
  ["a formula after words", "As follows:\n$$x$$", "p(As follows:)MATH(x)"],
  ["small signs", "==new== x^2^ H~2~O <kbd>Esc</kbd>", "p(mark(new) xsup(2) Hsub(2)O kbd(Esc))"],
  ["distances are no small signs", "~5 km, ~~no~~ a == b", "p(~5 km, del(no) a == b)"],
  ["footnotes", "A[^1]\n\n[^1]: Long\n  note\n\nB", "p(Aref(1))note(p(Long\nnote))p(B)"],
  [
    "what can be folded",
    "<details open><summary>More **here**</summary>\n\n- one\n\n</details>\n\nB",
    "details(More b(here) | list(one))p(B)",
  ],
  ["emphasis without blanks", "他说**“好”**了, **注意：**看", "p(他说b(“好”)了, b(注意：)看)"],
  ["emphasis around signs", "**「重要」**です", "p(b(「重要」)です)"],
  ["harmless tags", "H<sub>2</sub> <mark>**a**</mark>", "p(Hsub(2) mark(b(a)))"],
  ["tags that mean nothing", 'a <font color="red">b</font> <script>c</script>', "p(a b )"],
  ["words like tags", "Put <T> in a <div>", "p(Put <T> in a <div>)"],
  ["an address as a tag", '<a href="https://a.b/">A</a>', "p(link https://a.b/(A))"],
  [
    "a path of Windows",
    String.raw`[A](C:\me\.config\_a.ts:3)`,
    String.raw`p(link C:\me\.config\_a.ts:3(A))`,
  ],
  ["a fence that closes at the margin", "1. a\n   ```js\n   b\n```\n2. c", "list(acode(b); c)"],
  [
    "an artifact and its copy",
    "**[Plan](file:/h/zundra/artifacts/p.md)** ([workspace copy](file:/w/p.md)), done",
    "p(b(link file:/w/p.md(Plan)), done)",
  ],
  ["a label of a link below", "[a]\n\n[a]: https://a.b/", "p(link https://a.b/(a))def()"],
])("reads %s", (_name, text, expected) => {
  expect(outline(parseMarkdown(text))).toBe(expected);
});

// What a text may hold by chance or on purpose: each of these takes some reader minutes.
const repeated = [
  ..."*a |$a |- |>|[|[a](|`a |<b>|<|_a |~a |![a](b|\\|==a |a^b ".split("|"),
  "<details>\n",
  "$$\n",
  "\\[ a\n\n",
];

test("reads any text in a moment", { timeout: 30_000 }, () => {
  const slow = repeated.filter((piece) => {
    const start = workTime();
    parseMarkdown(piece.repeat(60_000 / piece.length), true);
    return workTime() - start > 2000;
  });
  expect(slow).toEqual([]);
});

test("goes on fast behind two thousand targets of links", { timeout: 30_000 }, () => {
  const numbers = Array.from({ length: 2000 }, (_, index) => index);
  const names = numbers.map((number) => `See [${number}][s${number}].\n\n`).join("");
  const text = names + numbers.map((number) => `[s${number}]: https://a.b/${number}\n`).join("");
  parseMarkdown(text, true);
  const start = workTime();
  for (let length = 1; length <= 20; length++) parseMarkdown(text + "w".repeat(length), true);
  expect(workTime() - start).toBeLessThan(3000);
});

const words =
  "word |a **b** c|*x*|- |  - |1. |   |> |# |`|``|!|[a](b)|\\|$x$|<b>|</b>|[l]|[^1]|中**“a”**";
const lines =
  "|```|~~~|   ```|===|---|$$|[l]: http://x.y|[^1]: note|<details>|</details>|- [ ] t|" +
  "\\| a \\| b \\||\\| --- \\| --- \\|";
const pieces = [
  ...words.split("|"),
  ...lines.split(/(?<!\\)\|/).map((line) => `${line.replaceAll("\\", "")}\n`),
];

const outlineOf = ({ blocks }: ReadText) => outline(blocks.map(({ token }) => token));

test("reads a text that grows as it reads the whole", () => {
  let seed = 7;
  const random = (count: number) => {
    seed = (seed * 48_271) % 2_147_483_647;
    return seed % count;
  };
  for (let run = 0; run < 200; run++) {
    let [text, read] = ["", emptyText];
    for (let length = 5 + random(30); length > 0; length--) {
      text += pieces[random(pieces.length)];
      read = readText(text, false, read);
      expect({ text, read: outlineOf(read) }).toEqual({
        text,
        read: outlineOf(readText(text, false)),
      });
    }
  }
});

test("the header of a growing table takes the alignment that the line below brings", () => {
  const lines = ["| Item | Price |\n", "|---|---|\n", "| Tea | 3 |"];
  const early = readText(lines.join(""), true);
  const late = readText(lines.join("").replace("|---|---|", "|:--|--:|"), true, early);
  const [table] = late.blocks.map(({ token }) => token);
  expect(table).toMatchObject({ header: [{ align: "left" }, { align: "right" }] });
});

test("keeps the tokens of what is settled", () => {
  const answer = "# One\n\nFirst **text**.\n\n- a\n- b\n\nSecond text.\n\nThird text.\n\nFourth";
  const early = parseMarkdown(`${answer} te`, true);
  const late = parseMarkdown(`${answer} text, and more.`, true);
  const whole = parseMarkdown(`${answer} text, and more.`);
  expect(late.slice(0, 5).every((token, index) => token === early[index])).toBe(true);
  expect(whole.every((token, index) => token === late[index])).toBe(true);
});

test.each(["`", "x<y *a_b `c ", "[a]("])("a line of a megabyte of %j is read at once", (piece) => {
  const text = `Look: ${piece.repeat(1_000_000 / piece.length)}`;
  const [paragraph, ...others] = parseMarkdown(text);
  expect(others).toEqual([]);
  expect(paragraph).toMatchObject({ type: "paragraph", tokens: [{ type: "text" }] });
});
