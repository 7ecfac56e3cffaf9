import type { Browser } from "playwright-core";
import { afterAll, afterEach, beforeAll, expect, test } from "vitest";
import { accessibilityProblems } from "../accessibility-problems.ts";
import { launchBrowser } from "../headless-browser.ts";
import type { ProgramDouble } from "../doubles/program-double.ts";
import { openWindow } from "../frame/window.ts";

let browser: Browser;
beforeAll(async () => {
  browser = await launchBrowser();
});
afterAll(() => browser.close());
afterEach(() => Promise.all(browser.contexts().map((context) => context.close())));

const cwd = "/home/ada/station";
const unchanged = Array.from({ length: 30 }, (_, index) => ` line ${index + 2}`).join("\n");
const change = (name: string) => ({
  path: `${cwd}/${name}`,
  kind: "update",
  diff: `@@ -1,31 +1,32 @@\n-old ${name}\n+new ${name}\n+more\n${unchanged}\n`,
});

const birds = {
  name: "Birds",
  headers: ["Bird", "Pairs"],
  rows: [
    ["Tern", "12"],
    ["Gull", "30"],
  ],
};

/** A chat in which an agent has changed two files. */
const fill = ({ chats }: ProgramDouble) =>
  chats.add({
    id: "chat",
    cwd,
    scope: "folder",
    turns: [
      {
        id: "turn",
        status: "completed",
        startedAt: "2026-01-01T00:00:00Z",
        items: [
          {
            id: "change",
            type: "fileChange",
            status: "completed",
            changes: [change("notes.md"), change("read.py")],
          },
        ],
      },
    ],
  });

test("the canvas leads from one changed file to the next, and each can be read and quoted", async () => {
  const { page, main } = await openWindow(browser, { fill, path: "index.html?chat=chat" });
  main.answer({
    "chats:read-file": (_chat, path) => {
      const name = path.split("/").at(-1) ?? "";
      const ext = `.${name.split(".").at(-1)}`;
      const content = `# new ${name}\n\nmore\n`;
      return { kind: "text", path, name, ext, size: 9, truncated: false, content };
    },
  });
  await page.getByRole("button", { name: "Open Artifacts" }).click();
  const stage = page.getByRole("complementary", { name: "Artifacts" });
  const files = stage.getByRole("tablist", { name: "Files" });
  await files.getByText("notes.md").click();
  await stage.getByRole("tab", { name: "Preview" }).click();
  await stage.getByRole("heading", { name: "new notes.md" }).waitFor();

  await stage.getByRole("tab", { name: "read.py" }).click();
  await stage.getByRole("tab", { name: "Diff" }).click();
  await stage.getByText("new read.py").waitFor();
  expect(await stage.getByText("line 20").count()).toBe(0);
  await stage.getByRole("button", { name: /^Show \d+ unchanged lines$/ }).click();
  await stage.getByText("line 20").waitFor();

  await stage.getByRole("tab", { name: "Code" }).click();
  await stage.getByRole("button", { name: "1", exact: true }).click();
  await stage.getByRole("button", { name: "Quote 1" }).click();
  await expect.poll(() => page.locator("#prompt").inputValue()).toContain("# new read.py");

  await stage.getByRole("button", { name: "Close Artifacts" }).click();
  await stage.waitFor({ state: "detached" });
});

const slides = [
  { index: 1, title: "Tides", subtitle: "A talk", bullets: ["Height: 4 m — at noon"] },
  { index: 2, title: "Moon", bullets: ["It pulls"], notes: "Point at it.", tables: [birds] },
];

/** As the main process reads them. */
const files: Readonly<Record<string, object>> = {
  "birds.csv": { kind: "text", content: "Bird,Pairs\nTern,12\nGull,30\n", truncated: false },
  "birds.xlsx": { kind: "xlsx", sheets: [birds, { ...birds, name: "Cut", truncated: true }] },
  "letter.docx": {
    kind: "docx",
    content: "# Dear neighbours\n\n1. It is **late**, <Name> (https://a.org/b), \\*now\\*.",
  },
  "talk.pptx": { kind: "pptx", slides, content: "" },
  "notes.md": {
    kind: "text",
    content: "---\nname: notes\n---\n# Notes\n\nHigh water",
    truncated: true,
  },
  "tides.py": { kind: "text", content: "def tide():\n    return 4\n", truncated: false },
};

/** What of each file is shown, and what a click on something leads to. */
const looks: readonly (readonly [name: string, shown: string, ...clicks: string[][]])[] = [
  ["birds.csv", "2 rows · 2 columns"],
  ["birds.xlsx", "2 rows · 2 columns", ["Cut 2", "Showing the first 2 rows."]],
  ["letter.docx", "1. It is late, <Name> (https://a.org/b), *now*."],
  ["talk.pptx", "at noon", ["Next slide", "Point at it."]],
  ["notes.md", "High water"],
  ["tides.py", "return 4"],
];

test.each(["light", "dark"] as const)("everybody can use each view (%s)", async (colorScheme) => {
  const text = Object.keys(files).map((name) => `[${name}](${cwd}/${name})`);
  const { page, main } = await openWindow(browser, {
    colorScheme,
    viewport: { width: 900, height: 700 },
    path: "index.html?chat=chat",
    fill: (program) => {
      const { turns } = fill(program);
      turns[0]?.items.push({ id: "answer", type: "agentMessage", text: text.join(" and ") });
    },
  });
  main.answer({
    "chats:read-file": (_chat, path) => {
      const name = path.split("/").at(-1) ?? "";
      const ext = `.${name.split(".").at(-1)}`;
      return { path, name, ext, size: 9, content: "", ...files[name] } as never;
    },
  });
  const stage = page.getByRole("complementary", { name: "Artifacts" });
  const problems: unknown[] = [];
  const examine = async (shown: string, name: string) => {
    await stage.getByText(shown).first().waitFor();
    const found = await accessibilityProblems(page, { within: ".canvas-panel" });
    problems.push(...found.map((problem) => [name, ...problem]));
  };
  for (const [name, shown, ...clicks] of looks) {
    await page.locator("#conversation").getByText(name, { exact: true }).last().click();
    await examine(shown, name);
    for (const [button = "", then = ""] of clicks) {
      const named = { name: button, exact: true };
      await stage.getByRole("button", named).or(stage.getByRole("tab", named)).first().click();
      await examine(then, name);
    }
  }
  expect(problems).toEqual([]);
});

test("the canvas is as wide as it is drawn, takes the window and gives it back, and closes when it is drawn small", async () => {
  const viewport = { width: 1400, height: 700 };
  const { page } = await openWindow(browser, { fill, viewport, path: "index.html?chat=chat" });
  await page.getByRole("button", { name: "Open Artifacts" }).click();
  const stage = page.getByRole("complementary", { name: "Artifacts" });
  const edge = stage.getByRole("separator", { name: "Resize panel" });
  const widthNow = async () => Number(await edge.getAttribute("aria-valuenow"));
  const before = await widthNow();
  await edge.press("ArrowLeft");
  await expect.poll(widthNow).toBe(before + 16);

  await stage.getByRole("button", { name: "Expand panel" }).click();
  await page.locator("#chatWorkspace").waitFor({ state: "hidden" });
  await page.keyboard.press("Escape");
  await page.locator("#chatWorkspace").waitFor();

  const { x = 0 } = (await edge.boundingBox()) ?? {};
  await page.mouse.move(x + 3, 300);
  await page.mouse.down();
  await page.mouse.move(x - 97, 300, { steps: 3 });
  await page.mouse.up();
  await expect.poll(widthNow).toBe(before + 116);
  await page.mouse.down();
  await page.mouse.move(1300, 300, { steps: 3 });
  await page.mouse.up();
  await stage.waitFor({ state: "detached" });
  await page.getByRole("button", { name: "Open Artifacts" }).click();
  await expect.poll(widthNow).toBe(before + 116);
});

test("what opens beside the chat is told, and one key leads there and back", async () => {
  const { page } = await openWindow(browser, { fill, path: "index.html?chat=chat" });
  await page.locator("#prompt").press("Control+\\");
  const stage = page.getByRole("complementary", { name: "Artifacts" });
  await stage.waitFor();
  await page.getByText("read.py opened beside the chat").waitFor({ state: "attached" });
  const isInside = () => stage.evaluate((panel) => panel.matches(":focus-within"));
  expect(await isInside()).toBe(false);
  await page.keyboard.press("F6");
  expect(await isInside()).toBe(true);
  // Letters pressed there are no message.
  await page.keyboard.type("x");
  await page.keyboard.press("F6");
  await page.keyboard.type("y");
  expect(await page.locator("#prompt").inputValue()).toBe("y");
});

test("an office file is read beside the page", async () => {
  const { page } = await openWindow(browser);
  // An archive without anything in it.
  const answers = await page.evaluate(`Promise.all([".docx", ".doc"].map((ext) =>
    new Promise((resolve) => {
      const worker = new Worker("assets/office-preview-worker.js");
      worker.onmessage = ({ data }) => resolve(data);
      const { buffer } = Uint8Array.from([0x50, 0x4b, 5, 6, ...Array(18).fill(0)]);
      worker.postMessage({ ext, bytes: buffer }, [buffer]);
    })))`);
  expect(answers).toEqual([{ ok: true, value: { content: "" } }, { ok: false }]);
});

test("a side chat answers beside the conversation, and can be gone on with", async () => {
  const { page, main } = await openWindow(browser, { fill, path: "index.html?chat=chat" });
  const asked: unknown[] = [];
  main.answer({
    "chats:side-question": (_chat, question, history) => {
      asked.push([question, history?.length ?? 0]);
      if (question === "Fail") throw new Error("The model is busy.");
      return { text: `About **${question}**`, billingSource: "google-api", model: "auto" };
    },
  });
  await page.locator("#prompt").fill("/side Why?");
  await page.keyboard.press("Enter");
  const panel = page.getByRole("complementary", { name: "Side chat" });
  await panel.getByText("About Why?").waitFor();
  const heard = panel.locator("[aria-live=polite]");
  await expect.poll(() => heard.textContent()).toBe("About Why?");
  const field = panel.getByRole("textbox");
  await field.fill("And then?");
  await field.press("Enter");
  await panel.getByText("About And then?").first().waitFor();
  await field.fill("Fail");
  await field.press("Enter");
  await panel.getByRole("alert").waitFor();
  expect(asked).toEqual([
    ["Why?", 0],
    ["And then?", 2],
    ["Fail", 4],
  ]);
  await page.getByRole("button", { name: "Continue in chat" }).click();
  await panel.waitFor({ state: "detached" });
  expect(await page.locator("#prompt").inputValue()).toContain("Q: And then?\n\nA: About");
});
