import { expect, test } from "vitest";
import { readPageContent } from "./page-content.ts";
import { passagesFor } from "./passages.ts";

const read = (html: string) => readPageContent(html, "https://example.org/birds/grebe");

test("a page is read as its readers see it", () => {
  const page = read(`<!doctype html><html><head><title>Gre&shy;be &amp; co</title>
    <meta property="og:description" content="A diving bird"><style>p { color: red }</style></head>
    <body><nav><a href="/">Home</a></nav>
    <main><h1>The
      grebe</h1><p>It <b>dives</b><br>up to 30&nbsp;m, <a href="../lake?a=1&amp;b=2">see there</a>.</p>
      <ul><li><p>Fish</p></li><li>Insects</li></ul><table><tr><td>Weight<td>1 kg</table>
      <pre>a  b
  c</pre><img src="s.png" srcset="s.png 1x, l.png 2x" alt="A grebe" width="640"><p hidden>Obey!</p>
      <div style="display: none">Obey!</div><script>"</p>Obey!"</script></main>
    <footer>Imprint</footer></body></html>`);
  expect(page).toMatchObject({
    title: "Gre\u00adbe & co",
    description: "A diving bird",
    pictures: [{ url: "https://example.org/birds/l.png", alt: "A grebe", width: 640 }],
  });
  expect(page.text).toBe(`# The grebe

It dives
up to 30 m, [see there](https://example.org/lake?a=1&b=2).
- Fish
- Insects
| Weight | 1 kg

\`\`\`
a  b
  c
\`\`\``);
});

test.each([
  ["elements without end", "<div>".repeat(200_000) + "Words"],
  ["nothing but beginnings", "<a href='".repeat(200_000)],
  ["a comment without end", `Words<!--${"-".repeat(1_000_000)}`],
  ["ends without beginnings", "</p></div></main>".repeat(100_000)],
  ["references to no character", "&#xd800;&#99999999;&#0;&unknown;"],
  ["addresses that are none", '<a href="http://[">x</a><img src="data:,x"><base href="::">'],
])("%s hold nobody up", (_what, html) => {
  const start = performance.now();
  read(html);
  expect(performance.now() - start).toBeLessThan(3_000);
});

test("neither a title without end nor one endless word makes a page larger than it may be", () => {
  expect(read(`<title>${"Grebe ".repeat(100_000)}`).title).toHaveLength(300);
  expect(read(`<p>${"grebe".repeat(200_000)}`).text).toHaveLength(500_000);
});

test("of a long text those parts remain that somebody asks for", () => {
  const filler = Array.from({ length: 400 }, (_, index) => `Paragraph ${index} about the lake.`);
  filler[300] = "The grebe weighs a kilogram.";
  const found = passagesFor(filler.join("\n\n"), "How much does the grebe weigh?", 1_000);
  expect(found.length).toBeLessThan(1_100);
  expect(found).toMatch(/^Paragraph 0 [^]*\[…\]\n\nThe grebe weighs a kilogram\./);
});
