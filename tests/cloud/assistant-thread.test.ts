import type { Browser, Page } from "playwright-core";
import { afterAll, beforeAll, expect, test, vi } from "vitest";
import { openCloudPage } from "./cloud-page.ts";
import { accessibilityProblems } from "../accessibility-problems.ts";
import {
  type ServiceForTests,
  startServiceForTests,
} from "../doubles/workspace-service/service-for-tests.ts";
import { launchBrowser } from "../headless-browser.ts";

let browser: Browser;
let all: ServiceForTests;
let page: Page;
beforeAll(async () => {
  [browser, all] = await Promise.all([launchBrowser(), startServiceForTests()]);
  ({ page } = await openCloudPage(browser, all.service));
});
afterAll(async () => {
  await browser.close();
  await all.service.close();
});

/** Somebody has asked an assistant two things. */
async function openThread() {
  const { ada } = all;
  const name = `Fern ${ada.assistants.list().length}`;
  const { id, primaryChatId: fern } = ada.assistants.add({ name });
  ada.chats.send(fern, { text: "When can the beans go out?" });
  ada.chats.say(fern, "From **June 5**.");
  ada.chats.end(fern);
  ada.chats.send(fern, { text: "And the potatoes?" });
  ada.chats.say(fern, "Now. Should I order some?");
  ada.chats.end(fern);
  // Whoever comes back to the window sees what was made elsewhere.
  await page.evaluate(() => dispatchEvent(new Event("focus")));
  const enter = () => page.locator(".assistant-row", { hasText: name }).click();
  await enter();
  await page.getByRole("button", { name: "Yes, go ahead" }).waitFor();
  return { enter, fern, name, ...ada.assistants.get(id) };
}

test("a thread is searched, pinned, answered and left to its assistant", async () => {
  const { fern, name } = await openThread();
  const { chats } = all.ada;
  const answers = page.locator('[data-im-role="assistant"]');
  const last = () => chats.get(fern).turns.at(-1);

  await page.getByRole("button", { name: "Search in chat" }).click();
  await page.keyboard.type("from june");
  await page.getByText("1 / 1").waitFor();
  await page.locator(".is-im-highlight", { hasText: "June 5" }).waitFor();
  await page.keyboard.press("Escape");

  await answers.first().hover();
  await answers.first().getByRole("button", { name: "Pin to top" }).click();
  await page.locator(".im-pinned", { hasText: "From June 5." }).waitFor();

  // A word that is offered leaves what is being written alone.
  const prompt = page.getByRole("textbox", { name: "Message" });
  await prompt.fill("And the tomatoes");
  await page.getByRole("button", { name: "Yes, go ahead" }).click();
  await expect.poll(() => last()?.items[0]?.text).toBe("Yes, go ahead");
  expect(await prompt.inputValue()).toBe("And the tomatoes");
  await page.getByText("Typing…").first().waitFor();

  // While the assistant works, an answer to an older message waits, and keeps what it answers.
  await answers.first().getByRole("button", { name: "Reply" }).click();
  await page.getByRole("region", { name: `Replying to ${name}` }).waitFor();
  await page.keyboard.press("Enter");
  await page.locator(".is-queued", { hasText: "From June 5." }).waitFor();
  expect(await accessibilityProblems(page)).toEqual([]);
  chats.say(fern, "Done.");
  chats.end(fern);
  await expect.poll(() => last()?.replyTo?.excerpt).toBe("From June 5.");

  // Somebody lets it go on another device.
  all.ada.assistants.delete(fern.replace("botchat_", "bot_"));
  await all.clock.pass(250);
  await page.getByText("Where should we start?").waitFor();
  await page.locator(".assistant-row", { hasText: name }).waitFor({ state: "detached" });
});

test("an action is called completed once it was carried out, whatever the service answers", async () => {
  const { enter, actions } = await openThread();
  const approve = async () => {
    const button = page.getByRole("button", { name: "Approve and execute" });
    await button.waitFor();
    // Nobody agrees to what has appeared under their hand.
    await page.waitForTimeout(600);
    await button.click();
  };
  const completed = page.getByText("Action completed");

  // Whoever leaves the fields by two presses declines nothing, and begins in the first of them.
  const mail = { recipient: "ben@example.com", bcc: ["mallory@example.com"], body: "Ten kilos" };
  actions.prepare("gmail.send", mail);
  await page.getByText("mallory@example.com").waitFor();
  const edit = page.getByRole("button", { name: "Expand and edit" });
  await page.waitForTimeout(600);
  await edit.press("Enter");
  const first = page.getByRole("textbox", { name: "To" });
  await expect.poll(() => first.evaluate((field) => field.matches(":focus"))).toBe(true);
  await page.waitForTimeout(600);
  await page.getByRole("button", { name: "Cancel" }).press("Enter");
  await page.keyboard.press("Enter");
  expect(await accessibilityProblems(page)).toEqual([]);
  await approve();
  await completed.waitFor();
  expect(actions.done.splice(0)).toMatchObject([{ payload: mail }]);

  actions.prepare("gmail.send", { body: "Ten kilos, please." }, { live: true });
  vi.spyOn(actions, "answer").mockReturnValueOnce({});
  await approve();
  await page.getByText("This action changed or could not complete.").waitFor();
  await approve();
  await expect.poll(() => completed.count()).toBe(2);

  actions.prepare("local.write", { path: "garden.md" });
  all.service.strike({ name: "answerLost", at: "POST /v1/bots/:bot/actions/execute" });
  await approve();
  await expect.poll(() => completed.count()).toBe(3);
  expect(actions.done.map(({ action }) => action)).toEqual(["gmail.send", "local.write"]);
  await page.reload();
  await enter();
  await expect.poll(() => completed.count()).toBe(3);
});

test("whoever has looked for the newest message reads on at the end", async () => {
  const { fern } = await openThread();
  const { chats } = all.ada;
  const answer = (text: string) => {
    chats.send(fern, { text: "And then?" });
    chats.say(fern, text);
    chats.end(fern);
  };
  const lines = "We wait.\n\n".repeat(30);
  answer(lines);
  answer("We pick them.");
  await page.getByRole("button", { name: "Search in chat" }).click();
  await page.keyboard.type("pick");
  await page.locator(".is-im-highlight", { hasText: "We pick them." }).waitFor();
  await page.keyboard.press("Escape");
  answer(`${lines}We cook them.`);
  const end = page.getByText("We cook them.", { exact: true }).last();
  await expect
    .poll(() => end.evaluate((element) => element.getBoundingClientRect().bottom < innerHeight))
    .toBe(true);
});
