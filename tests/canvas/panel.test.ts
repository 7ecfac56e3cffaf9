import type { Browser } from "playwright-core";
import { afterAll, afterEach, beforeAll, expect, test } from "vitest";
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
  const field = panel.getByRole("textbox");
  await field.fill("And then?");
  await field.press("Enter");
  await panel.getByText("About And then?").waitFor();
  await field.fill("Fail");
  await field.press("Enter");
  await panel.getByRole("alert").waitFor();
  expect(asked).toEqual([
    ["Why?", 0],
    ["And then?", 2],
    ["Fail", 4],
  ]);
});
