import { expect, test } from "vitest";
import { workTime } from "../../../../tests/work-time.ts";
import { readPageContent } from "./page-content.ts";
import { passagesFor } from "./passages.ts";
import { readXmlContent } from "./xml-content.ts";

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
  ["a head without end", "<head><title>T</title><body><p>Text", "Text"],
  ["a head that text ends", "<head><title>T</title>Text", "Text"],
  [
    "a hidden paragraph without end",
    "<p hidden>Obey!<p>Text<ul><li hidden>Obey!<li>One</ul>",
    "Text\n- One",
  ],
  [
    "a table without ends",
    "<table><tr><td hidden>1<td>2<tr><td><a href=/x>3<td>4</table>",
    "| 2\n| [3](https://example.org/x) | 4",
  ],
  [
    "a form around all",
    "<form><div>Grebes</div><p>They dive.</p></form><i>Top</i>",
    "Grebes\n\nThey dive.\nTop",
  ],
  [
    "a question in a button",
    "<button>Do they dive?</button><div>Yes.</div>",
    "Do they dive?\nYes.",
  ],
  [
    "a formula",
    "Let <math><semantics><mrow><mi>x</mi><mo>=</mo><mfrac><mrow><mi>a</mi><mo>+</mo><mn>1</mn></mrow><msup><mi>b</mi><mn>2</mn></msup></mfrac></mrow><annotation>x=..</annotation></semantics></math> hold",
    "Let x=(a+1)/(b^2) hold",
  ],
  [
    "a formula in a picture",
    '<p>Let <img src=f.svg alt="{\\displaystyle x^{2}}"> hold',
    "Let ${\\displaystyle x^{2}}$ hold",
  ],
  ["a drawing that ends at once", "<div>Text<svg/> and more</div>", "Text and more"],
  [
    "a template that is shown",
    "<my-page><template shadowrootmode=open><p>Text</p></template></my-page>",
    "Text",
  ],
  [
    "a page of frames",
    "<frameset><frame src=/a name=menu><frame src=/b><noframes><p>Too old</noframes></frameset>",
    "[menu](https://example.org/a)\n[Frame](https://example.org/b)",
  ],
])("%s hides nothing that its readers see", (_what, html, text) => {
  expect(read(html).text).toBe(text);
});

test("a feed is read entry by entry, and other XML as it is", () => {
  const rss = `<?xml version="1.0"?><rss><channel><title>Lake</title><description>News</description>
    <item><title>Grebes &amp; coots</title><link>https://example.org/1</link><pubDate>Mon, 01 Jan 2026</pubDate>
      <description><![CDATA[<p>They <b>dive</b>.</p><link>]]></description></item>
    <item><title><![CDATA[Two <item>s]]></title><guid>2</guid><description>&lt;p&gt;Eggs&lt;/p&gt;</description></item></channel></rss>`;
  expect(readXmlContent(rss, "https://example.org/feed")).toMatchObject({
    title: "Lake",
    description: "News",
    text: `## Grebes & coots

https://example.org/1 · Mon, 01 Jan 2026

They dive.

## Two s

Eggs`,
  });
  const atom = `<feed><title>Lake</title><entry><title>One</title><link rel="alternate" href="https://example.org/1"/>
    <updated>2026-01-01</updated><content type="xhtml"><div>Hatched</div></content></entry></feed>`;
  expect(readXmlContent(atom, "https://example.org/feed")?.text).toBe(
    "## One\n\nhttps://example.org/1 · 2026-01-01\n\nHatched",
  );
  const map = '<?xml version="1.0"?><urlset><url><loc>https://example.org/</loc></url></urlset>';
  expect(readXmlContent(map, "https://example.org/map")?.text).toBe(map);
  expect(readXmlContent('<?xml version="1.0"?><html>', "https://example.org/")).toBeUndefined();
});

test.each([
  ["formulas without end", "<math><mfrac>".repeat(100_000)],
  ["formulas of nothing", "<math></math>".repeat(100_000)],
  ["paragraphs in paragraphs", "<p><span>".repeat(200_000)],
  ["elements without end", "<div>".repeat(200_000) + "Words"],
  ["nothing but beginnings", "<a href='".repeat(200_000)],
  ["a comment without end", `Words<!--${"-".repeat(1_000_000)}`],
  ["ends without beginnings", "</p></div></main>".repeat(100_000)],
  ["references to no character", "&#xd800;&#99999999;&#0;&unknown;"],
  ["addresses that are none", '<a href="http://[">x</a><img src="data:,x"><base href="::">'],
])("%s hold nobody up", (_what, html) => {
  const start = workTime();
  read(html);
  expect(workTime() - start).toBeLessThan(3_000);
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
