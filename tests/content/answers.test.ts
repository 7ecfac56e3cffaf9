import type { Browser } from "playwright-core";
import { afterAll, beforeAll, expect, test } from "vitest";
import { accessibilityProblems } from "../accessibility-problems.ts";
import { launchBrowser } from "../headless-browser.ts";
import { answerText, openAnswer } from "./answer-page.ts";
import type { AnswerPage } from "./answer-page.ts";

let browser: Browser;
let shown: AnswerPage;
beforeAll(async () => {
  browser = await launchBrowser();
  shown = await openAnswer(browser);
}, 60_000);
afterAll(() => browser.close());

/** A busy machine needs some seconds for every step. */
const patience = { timeout: 120_000 };

const run = "globalThis.hasRun=true";
/** Every one of these does something in a careless page. */
const hostile = [
  `<script>${run}</script><script src="https://evil.example/a.js"></script>`,
  `<img src="https://evil.example/a.png" onerror="${run}"> <img src=x onerror=${run}>`,
  `<svg onload="${run}"><use href="https://evil.example/a.svg#a"/></svg>`,
  `<div onclick="${run}" style="background:url(https://evil.example/b.png)">Press</div>`,
  `<iframe srcdoc="<script>parent.hasRun=true</script>"></iframe>`,
  `<object data="https://evil.example/a"></object><embed src="https://evil.example/b">`,
  `<style>@import "https://evil.example/a.css"; body{display:none}</style>`,
  `<form action="https://evil.example/"><button id="root">Go</button></form>`,
  `<video autoplay src="https://evil.example/a.mp4"></video><base href="https://evil.example/">`,
  `<math><mtext><table><mglyph><style><!--</style><img title="--&gt;&lt;img src=1 onerror=${run}&gt;">`,
  `[Press](javascript:${run}) <a href="java&#115;cript:${run}">Press</a>`,
  `<details ontoggle="${run}" open><summary>Press</summary>\n\n![a](https://evil.example/d.png)\n\n</details>`,
  `$\\href{javascript:${run}}{x} \\includegraphics{https://evil.example/e.png}$`,
  "```mermaid\nflowchart LR\n  a[\"<img src='https://evil.example/f.png' onerror='parent.hasRun=true'>\"]\n  click a call hasRun()\n```",
  '```html" onclick="hasRun=true\n<script>hasRun=true</script>\n```',
  `\n| <img src=x onerror=${run}> |\n| --- |\n| [a](<javascript:${run}>) |`,
];

test("a hostile answer runs nothing and loads nothing", patience, async () => {
  const { page, answer, say, requests } = shown;
  await say(hostile.join("\n\n"));
  await answer.locator(".mermaid-diagram[data-diagram-state=ready], .diagram-notice").waitFor();
  for (const link of await answer.getByText("Press").all()) await link.click({ timeout: 5000 });

  expect(requests).toEqual([]);
  expect(await page.evaluate(`"hasRun" in globalThis`)).toBe(false);
  const foreign = "script, iframe, object, embed, style, form, video, base, [onclick], [onerror]";
  expect(await answer.locator(foreign).count()).toBe(0);
});

test(
  "an answer that arrives keeps what stands there, and ends like a whole one",
  patience,
  async () => {
    const { page, answer, say } = shown;
    const text = await answerText("long");
    await say(text.slice(0, 300), true);
    const paragraph = await answer.locator("p").first().elementHandle();
    await paragraph?.selectText();
    const selected = await page.evaluate("String(getSelection())");
    for (let end = 300; end < text.length; end += 37) await say(text.slice(0, end), true);
    await say(text);

    expect(await paragraph?.isVisible()).toBe(true);
    expect(await page.evaluate("String(getSelection())")).toBe(selected);
    // Names of places in the page are its own.
    const content = (id: string) =>
      page
        .locator(`#${id} .markdown`)
        .evaluate((element) =>
          element.innerHTML.replace(/_r_\w+_| data-laid-out=""|blob:\S+?"|data:\S+?"/g, ""),
        );
    await answer.locator(".diagram-open").waitFor();
    await page.locator("#long .diagram-open").waitFor();
    expect(await content("growing")).toBe(await content("long"));
  },
);

test("copied code is the code, without numbers and marks", patience, async () => {
  const { page, answer, say } = shown;
  const code = Array.from({ length: 8 }, (_, index) => `line(${index});`).join("\n");
  await say(`\`\`\`js\n${code}\n\`\`\``);
  await answer.locator(".code-body").selectText();
  expect(await page.evaluate("String(getSelection()).trim()")).toBe(code);
});

const row = (texts: readonly string[]) => `| ${texts.join(" | ")} |`;

test("whatever an answer holds stays in its column", patience, async () => {
  const { page, answer, say } = shown;
  await page.setViewportSize({ width: 400, height: 800 });
  const cells = Array.from({ length: 60 }, (_, index) => `column ${index}`);
  await say(
    [
      "w".repeat(3000),
      `\`${"c".repeat(900)}\``,
      `https://example.org/${"a".repeat(900)}`,
      [row(cells), row(cells.map(() => "---")), row(cells)].join("\n"),
      `$$${"x + ".repeat(200)}x$$`,
      `So $${"x + ".repeat(200)}x$ and $\\frac{${"x + ".repeat(200)}x}{2}$`,
      `\`\`\`js\n${`const wide = "${"s".repeat(300)}";\n`.repeat(10_000)}\`\`\``,
      `${"- ".repeat(200)}deep`,
      `${">".repeat(200)} deep`,
    ].join("\n\n"),
  );
  await answer.locator(".code-block").waitFor();
  const widest = await answer.evaluate((section) => {
    const { right } = section.getBoundingClientRect();
    const blocks = [...section.querySelectorAll(".markdown-part > *")];
    return Math.max(...blocks.map((block) => block.getBoundingClientRect().right - right));
  });
  expect(widest).toBeLessThanOrEqual(0);
  expect(await page.evaluate("document.documentElement.scrollWidth")).toBe(400);
});

test("a formula covers nothing outside of its place", patience, async () => {
  const { answer, say } = shown;
  const words = String.raw`\colorbox{white}{\text{Run a command}}`;
  await say(`Words above\n\n` + String.raw`$\smash{\raisebox{2.2em}{${words}}}$`);
  await answer.locator("math").waitFor({ state: "attached" });
  const isCovered = await answer.getByText("Words above").evaluate((above) => {
    const { left, top, height } = above.getBoundingClientRect();
    const points = Array.from({ length: 20 }, (_, index) => left + 10 * index);
    return points.some((x) => above.ownerDocument.elementFromPoint(x, top + height / 2) !== above);
  });
  expect(isCovered).toBe(false);
});

const fence = (source: string) => `\`\`\`mermaid\n${source}\n\`\`\``;

test("a diagram is drawn; a mistake in it shows its source", patience, async () => {
  const { page, answer, say } = shown;
  await say(fence("flowchart LR\n  Sun --> Rain"));
  const picture = answer.getByRole("img", { name: /Sun.*Rain/ });
  await picture.waitFor();

  await picture.click();
  const large = page.getByRole("dialog");
  const zoom = large.getByRole("button", { name: /%/ });
  const fitted = await zoom.innerText();
  await page.keyboard.press("+");
  await expect.poll(() => zoom.innerText()).not.toBe(fitted);
  await large.locator(".image-lightbox-stage").click({ position: { x: 4, y: 4 } });
  await large.waitFor({ state: "detached" });
  expect(await answer.locator(".diagram-open:focus").count()).toBe(1);

  await say("");
  await say(fence("flowchart LR\n  Sun -->"));
  await answer.locator("[data-diagram-state=error]").getByText("Sun -->").waitFor();
});

test("the days of a plan don't run into each other", patience, async () => {
  const { answer, say } = shown;
  await say("");
  await say(fence("gantt\n  dateFormat YYYY-MM-DD\n  Sow :2027-03-01, 30d"));
  const plan = answer.getByRole("img", { name: /2027-03-01/ });
  await plan.waitFor();
  // It has a line for every second day.
  expect(await plan.getAttribute("alt")).toContain("2027-03-01, 2027-03-05, 2027-03-09");
});

test("a picture from the web waits for a click", patience, async () => {
  const { answer, say, requests } = shown;
  await say("![A map](https://example.org/map.png)");
  await answer.getByRole("button", { name: /example\.org/ }).click();
  await expect.poll(() => requests).toEqual(["https://example.org/map.png"]);
});

test("a picture that its website lets nobody read can be copied", patience, async () => {
  const { page, answer, say } = shown;
  await page.context().grantPermissions(["clipboard-write"]);
  await page.context().route("https://pictures.example/**", (route) =>
    route.fulfill({
      contentType: "image/svg+xml",
      headers: { "access-control-allow-origin": "https://pictures.example" },
      body: '<svg xmlns="http://www.w3.org/2000/svg" width="200" height="100"/>',
    }),
  );
  await say("![A map](https://pictures.example/map)");
  await answer.getByRole("button", { name: /pictures\.example/ }).click();
  await answer.locator('img[data-image-state="ready"]').hover();
  await answer.getByRole("button", { name: "Copy image" }).click();
  const copied = answer.getByRole("button", { name: "Copied image" });
  await expect.poll(() => copied.count()).toBe(1);
});

test.each(["light", "dark"] as const)(
  "axe finds nothing wrong in the %s theme",
  patience,
  async (theme) => {
    const { page } = shown;
    await page.evaluate(`document.documentElement.dataset.theme = "${theme}"`);
    await page.locator("#long .diagram-open").waitFor();
    // An answer chooses its own headings.
    const where = { within: "main", except: ["heading-order"] };
    expect(await accessibilityProblems(page, where)).toEqual([]);
  },
);

test("a presentation is called by its title, not by the file of its page", patience, async () => {
  const { answer, say } = shown;
  await say("[/p/spring-beds_deck.html](/p/spring-beds_deck.html) and [notes.html](/p/notes.html)");
  const names = () => answer.locator(".markdown-file-link").allInnerTexts();
  await expect.poll(names).toEqual(["spring beds deck", "notes.html"]);
});
