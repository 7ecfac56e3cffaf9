import type { PersonalBot } from "@zundra/protocol/records/assistants";
import type { ExtensionsSnapshot } from "@zundra/protocol/records/extensions";
import type { Browser, Page } from "playwright-core";
import { afterAll, beforeAll, expect, test } from "vitest";
import { accessibilityProblems } from "../accessibility-problems.ts";
import type { MainProcess } from "../doubles/main-process.ts";
import {
  type ServiceForTests,
  startServiceForTests,
} from "../doubles/workspace-service/service-for-tests.ts";
import { launchBrowser } from "../headless-browser.ts";
import { openCloudPage } from "./cloud-page.ts";

let browser: Browser;
let service: ServiceForTests["service"];
let ada: ServiceForTests["ada"];
let clock: ServiceForTests["clock"];
let page: Page;

beforeAll(async () => {
  ({ service, ada, clock } = await startServiceForTests());
  for (const name of ["Scout", "Fern"]) {
    ada.assistants.add({ name, slug: name.toLowerCase(), avatar: "ink-fox" });
  }
  ada.credits = 0;
  browser = await launchBrowser();
  const extensions = { managedMcp: [], sharedSkills: [], importedSkills: [], errors: [] };
  const fill = (main: MainProcess) =>
    main.answer({
      "extensions:list": () => extensions as unknown as ExtensionsSnapshot,
      "app:external": () => undefined,
    });
  ({ page } = await openCloudPage(browser, service, { fill }));
});
afterAll(async () => {
  await browser.close();
  await service.close();
});

const group = () => page.locator('[data-section="assistants"]');
const names = () => group().locator(".assistant-row-name").allInnerTexts();

test("the sidebar says how assistants fare, and keeps them in the user's order", async () => {
  const [scout, fern] = ada.assistants.list();
  for (const text of ["And?", "Well?"]) {
    ada.chats.send(scout!.primaryChatId, { text });
    ada.chats.end(scout!.primaryChatId);
  }
  ada.chats.send(fern!.primaryChatId, { text: "Rain?" });
  await group()
    .getByRole("button", { name: /Scout.*2 Unread/ })
    .waitFor();
  await group()
    .getByRole("button", { name: /Fern.*Typing…/ })
    .waitFor();

  const before = await names();
  await group().getByRole("button", { name: before[0]! }).focus();
  await page.keyboard.press("Alt+ArrowDown");
  await expect.poll(names).toEqual(before.toReversed());
  await page.reload();
  await expect.poll(names).toEqual(before.toReversed());
});

test("whoever can't pay for assistants reads what helps, and whoever can makes one", async () => {
  const add = group().getByRole("button", { name: "New mate" });
  await add.click();
  await group().getByText("Always-on mates need Zundra credits").waitFor();

  ada.credits = 100;
  await page.evaluate(() => dispatchEvent(new Event("focus")));
  await group().getByText("Always-on mates need Zundra credits").waitFor({ state: "detached" });
  await add.click();
  const dialog = page.getByRole("dialog", { name: "New mate" });
  await dialog.getByRole("tab", { name: "Instructions" }).click();
  await dialog.getByRole("button", { name: "Create" }).click();
  await dialog.getByText("Enter a name for this assistant.").waitFor();
  expect(await accessibilityProblems(page)).toEqual([]);
  await dialog.getByLabel("Owl").press("Space");
  await dialog.getByRole("textbox", { name: "Name" }).fill("Planner");
  // It is made, although nobody hears of it. What was written waits, and makes no second one.
  service.strike({ name: "answerLost", at: "POST /v1/bots" });
  await page.keyboard.press("Enter");
  await dialog.getByText("Could not save this assistant.").waitFor();
  await page.keyboard.press("Escape");
  await dialog.waitFor({ state: "detached" });
  await add.click();
  await dialog.getByRole("button", { name: "Create" }).click();
  await dialog.waitFor({ state: "detached" });
  await expect.poll(names).toContain("Planner");
  const made = ada.assistants.list().filter(({ name }) => name === "Planner");
  expect(made).toMatchObject([{ slug: "planner", avatar: "ink-owl" }]);
});

test("mates that couldn't be read, and new ones of other devices, come by themselves", async () => {
  service.strike({ name: "away", at: "GET /v1/bots" });
  await page.evaluate(() => dispatchEvent(new Event("focus")));
  await group().getByText("Mates could not be loaded.").waitFor();
  ada.assistants.add({ name: "Reed", slug: "reed", avatar: "ink-fox" });
  await clock.pass(1000);
  await expect.poll(names, { timeout: 10_000 }).toContain("Reed");
  await group().getByText("Mates could not be loaded.").waitFor({ state: "detached" });
});

const dutyChanges = () => service.heard("POST /v1/bots/:bot/duties/:duty").map(({ body }) => body);

test("assistants are reached by mail, in messengers and through a calendar", async () => {
  const [{ id }] = ada.assistants.list() as [PersonalBot];
  const watch = { id: "tides", kind: "trigger", title: "Watch the tides", enabled: true };
  ada.assistants.get(id).duties.push(watch);
  await page.keyboard.press("Control+,");
  const settings = page.getByRole("dialog", { name: "Settings" });
  await settings.getByRole("button", { name: "Mates", exact: true }).click();
  await settings.getByRole("button", { name: /^Set up @/ }).click();
  const prefix = settings.getByLabel("Address prefix");
  await prefix.fill("Max");
  await settings.getByRole("button", { name: "Confirm" }).click();
  await settings.getByRole("button", { name: "Copy: max@zundra.example" }).waitFor();

  // A list that was read meanwhile would undo the second press.
  const monitor = settings.getByRole("switch", { name: "Watch the tides" });
  await settings.getByText("Active monitors").click();
  await monitor.click();
  await monitor.click();
  await expect.poll(dutyChanges).toMatchObject([{ action: "pause" }, { action: "resume" }]);
  await expect.poll(() => monitor.isChecked()).toBe(true);

  await settings.getByText("Chat in messaging apps").click();
  await settings.getByLabel("Bot token").fill("secret");
  await settings.getByRole("button", { name: "Connect" }).click();
  await settings.getByText(/^\/pair \w+/).waitFor();
  expect(await accessibilityProblems(page)).toEqual([]);

  await settings.getByRole("button", { name: "Account", exact: true }).click();
  const google = settings.locator("#connected-accounts");
  await google.getByRole("button", { name: "Connect" }).click();
  await settings.getByText("Finish signing in with your browser").waitFor();
  expect(service.heard("POST /v1/bots/:bot/gmail")).toHaveLength(1);
  ada.assistants.get(ada.assistants.chief().id).mail = {};
  await page.evaluate(() => dispatchEvent(new Event("focus")));
  await google.getByRole("button", { name: "Reconnect" }).waitFor();
});
