import type { Browser } from "playwright-core";
import { afterAll, beforeAll, expect, test } from "vitest";
import { openWindowOver } from "../cloud/window-over.ts";
import { launchBrowser } from "../headless-browser.ts";
import { addChats, openWindow } from "../frame/window.ts";

let browser: Browser;
beforeAll(async () => {
  browser = await launchBrowser();
});
afterAll(() => browser.close());

test("a chat is exported with what was chosen, and a cancelled or failed save keeps the dialog", async () => {
  const chatId = "0c000000-0000-4000-8000-000000000000";
  const { page, main } = await openWindow(browser, {
    path: `index.html?chat=${chatId}`,
    fill: (program) => addChats(program, { title: "Charts", id: chatId }),
  });
  const results = [
    { canceled: true },
    undefined,
    { canceled: false, path: "/ada/Tides.md", attachments: 1 },
  ];
  main.answer({
    "chats:export-info": () => ({
      title: "Charts",
      attachments: [
        { id: "1", name: "readings.csv", kind: "file" },
        { id: "2", name: "photos", kind: "folder" },
      ],
    }),
    "chats:export": () => {
      const result = results.shift();
      if (!result) throw new Error("The disk is full.");
      return result as never;
    },
  });
  await page.locator("#chatMenuBtn").click();
  await page.getByRole("menuitem", { name: "Export chat" }).click();
  // Enter doesn't close what has just opened.
  expect(await page.locator(":focus").getAttribute("aria-label")).toBe("Format: Markdown (.md)");
  await page.getByLabel("readings.csv").check();
  expect(await page.getByLabel("photos").isDisabled()).toBe(true);
  const save = page.getByRole("button", { name: "Export", exact: true });
  await save.click();
  await save.click();
  await page.getByText("The chat couldn’t be exported.").waitFor();
  await save.click();
  await page.getByText("Chat exported. \u2068/ada/Tides.md\u2069").waitFor();
  expect(await page.getByRole("dialog").count()).toBe(0);
  const asked = main.asked.findLast(({ channel }) => channel === "chats:export");
  expect(asked?.args[1]).toEqual({ format: "markdown", attachmentIds: ["1"] });
});

test("whoever shares a folder reads before that the cloud may have no room for it", async () => {
  const { page, main } = await openWindowOver("the cloud", browser);
  const [path, name] = ["/home/ada/films", "films"];
  main.answer({
    "zundra:bridge-choose": () => ({ workspaceId: "w", path, name, deviceId: "d" }) as never,
    "zundra:bridge-preflight": () => ({
      path,
      name,
      files: 12,
      bytes: 1024 ** 4,
      partial: false,
      cloudAllowed: true,
      managed: false,
      largeFiles: [],
      externalLinks: [],
    }),
  });
  await page.getByRole("button", { name: "New project" }).click();
  await page.getByRole("menuitem", { name: "Local folder" }).click();
  const sync = page.getByRole("switch", { name: "Sync to cloud" });
  await sync.click();
  const warning = page.getByText("GiB more cloud storage");
  await warning.waitFor();
  await page.getByRole("button", { name: "Open local folder" }).click();
  await warning.waitFor({ state: "detached" });
  expect(await sync.isChecked()).toBe(false);

  // Whoever has a new project wants to write.
  await page.getByRole("button", { name: "Create", exact: true }).click();
  await page.getByRole("dialog").waitFor({ state: "detached" });
  await expect.poll(() => page.evaluate("document.activeElement.id")).toBe("prompt");
});
