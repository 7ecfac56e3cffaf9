import type { Browser, Page } from "playwright-core";
import { afterAll, beforeAll, expect, test } from "vitest";
import { accessibilityProblems } from "../accessibility-problems.ts";
import {
  type ServiceForTests,
  startServiceForTests,
} from "../doubles/workspace-service/service-for-tests.ts";
import { launchBrowser } from "../headless-browser.ts";
import { openCloudPage } from "./cloud-page.ts";

let browser: Browser;
let service: ServiceForTests["service"];
let ada: ServiceForTests["ada"];
let page: Page;

const drawn = "Here it is:\n```html\n<p>38 ms</p>\n```";

beforeAll(async () => {
  ({ service, ada } = await startServiceForTests());
  ada.chats.add({ id: "chat", title: "Slow page" });
  for (const [question, answer] of [
    ["Why is it slow?", "It reads /home/ada/private/log.db whole."],
    ["Draw it", drawn],
    ["The key is AIzaSyD-1234567890abcdefghijklmnopqrs", "Thank you"],
  ]) {
    ada.chats.send("chat", { text: question! });
    ada.chats.say("chat", answer!);
    ada.chats.end("chat");
  }
  browser = await launchBrowser();
  const permissions = ["local-network-access", "clipboard-write"];
  ({ page } = await openCloudPage(browser, service, { permissions }));
});
afterAll(async () => {
  await browser.close();
  await service.close();
});

const dialog = () => page.getByRole("dialog", { name: /^Share / });
const links = () => [...ada.world.shares.values()];

test("a link holds what was ticked, and can be changed", async () => {
  await page.getByRole("button", { name: "Slow page" }).first().click();
  await page.getByRole("button", { name: "Chat actions" }).click();
  await page.getByRole("menuitem", { name: "Share" }).click();
  const create = dialog().getByRole("button", { name: "Create link" });
  await dialog().getByText("3 of 3").waitFor();
  expect(await create.isDisabled()).toBe(true);
  await dialog()
    .getByRole("checkbox", { name: /The key is/ })
    .click();
  await dialog().getByRole("checkbox", { name: "Draw it" }).click();
  // Neither a file that has changed nor a look at something else ticks them again.
  const at = "POST /v1/sessions/:chat/shares";
  service.strike({ name: "refuses", at, value: "409 shared_file_changed" });
  await create.click();
  await dialog().getByText("A selected file changed").waitFor();
  await dialog().getByRole("radio", { name: "Standalone artifact" }).check({ force: true });
  await dialog().getByRole("radio", { name: "Conversation" }).check({ force: true });
  await dialog().getByText("1 of 3").waitFor();
  await create.click();
  await dialog().getByRole("button", { name: "Copied" }).first().waitFor();
  const [share] = links();
  const shown = JSON.stringify(share!.content);
  expect(shown).toContain("It reads log.db whole.");
  expect(shown).not.toMatch(/AIza|Draw it|private/);
  expect(await accessibilityProblems(page, { within: ".share-dialog" })).toEqual([]);

  await dialog().getByRole("button", { name: "Include all" }).click();
  await dialog().getByRole("switch", { name: "Require password" }).click();
  await dialog().getByRole("textbox").fill("harbour");
  await page.keyboard.press("Enter");
  await dialog()
    .getByText(/· Password/)
    .waitFor();
  expect(share!.record.id).toBe(links()[0]!.record.id);
  expect(JSON.stringify(links()[0]!.content)).toContain("Draw it");
});

test("whoever takes a link back reads whether it is gone", async () => {
  const takeBack = dialog().getByRole("button", { name: "Delete link" });
  const { id } = links()[0]!.record;
  const at = "DELETE /v1/shares/:share";
  service.strike({ name: "away", at });
  await takeBack.click();
  await dialog().getByText("Couldn’t revoke this link.").waitFor();
  expect(links()).toHaveLength(1);
  service.strike({ name: "answerLost", at });
  await takeBack.click();
  await takeBack.waitFor({ state: "detached" });
  expect(ada.world.shares.has(id)).toBe(false);
  expect(await dialog().getByRole("alert").count()).toBe(0);

  await dialog().getByRole("radio", { name: "Standalone artifact" }).check({ force: true });
  service.strike({ name: "answerLost", at: "POST /v1/sessions/:chat/shares" });
  await dialog().getByRole("button", { name: "Create link" }).click();
  await takeBack.waitFor();
  expect(links().map(({ record }) => record.kind)).toEqual(["a"]);

  // A look at that link ticks nothing in the conversation again.
  const conversation = dialog().getByRole("radio", { name: "Conversation" });
  await conversation.check({ force: true });
  await dialog().getByRole("checkbox", { name: "Draw it" }).click();
  const ticked = await dialog()
    .getByText(/^\d of 3$/)
    .innerText();
  await dialog().getByRole("button", { name: /views/ }).click();
  await takeBack.waitFor();
  await conversation.check({ force: true });
  expect(
    await dialog()
      .getByText(/^\d of 3$/)
      .innerText(),
  ).toBe(ticked);
  await page.keyboard.press("Escape");
  await dialog().waitFor({ state: "detached" });
});

test("whoever comes from a shared chat goes on with a copy of their own", async () => {
  const [share] = links();
  const { page: other } = await openCloudPage(browser, service, {
    path: `index.html?fork=${share!.record.id}#grant=${share!.ticket}`,
  });
  const asked = other.getByRole("dialog", { name: "Continue in your workspace?" });
  service.strike({ name: "away", at: "POST /v1/shares/:share/fork" });
  await asked.getByRole("button", { name: "Create my copy" }).click();
  await other.getByText("The shared snapshot is unavailable.").waitFor();
  await asked.getByRole("button", { name: "Create my copy" }).click();
  await asked.waitFor({ state: "detached" });
  expect(new URL(other.url())).toMatchObject({ hash: "" });
  expect(other.url()).not.toContain("fork");
  // Who has shared one file has shared no chat.
  const copy = ada.chats.list.all.find(({ title }) => title === "Artifact 1.html");
  expect(JSON.stringify(copy?.document)).not.toContain("Draw it");
});
