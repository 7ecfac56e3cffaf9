import { AxeBuilder } from "@axe-core/playwright";
import { testSettings } from "@zundra/protocol/settings";
import type { Browser, Page } from "playwright-core";
import { afterAll, beforeAll, expect, test } from "vitest";
import { MainProcess, settingsWith, signedIn } from "../doubles/main-process.ts";
import { openWorkspacePage } from "../doubles/workspace-page.ts";
import {
  type ServiceForTests,
  startServiceForTests,
} from "../doubles/workspace-service/service-for-tests.ts";
import { launchBrowser } from "../headless-browser.ts";

let browser: Browser;
let all: ServiceForTests;
beforeAll(async () => {
  [browser, all] = await Promise.all([launchBrowser(), startServiceForTests()]);
});
afterAll(async () => {
  await browser.close();
  await all.service.close();
});

/** The page of somebody who has asked an assistant two things. */
async function openThread(): Promise<{ page: Page; fern: string }> {
  const { ada, service, client } = all;
  const fern = ada.assistants.add({ name: "Fern", slug: "fern" }).primaryChatId;
  ada.chats.send(fern, { text: "When can the beans go out?" });
  ada.chats.say(fern, "From **June 5**.");
  ada.chats.end(fern);
  ada.chats.send(fern, { text: "And the potatoes?" });
  ada.chats.say(fern, "Now. Should I order some?");
  ada.chats.end(fern);
  const { cloud, web } = testSettings;
  const addresses = {
    ...cloud,
    ...web,
    origin: service.url,
    streamOrigin: service.url,
  };
  const main = new MainProcess(
    {
      "identity:status": () => ({
        ...signedIn(),
        configured: true,
        appearance: "system",
        appVersion: "1.0.0",
      }),
      "settings:read": () => settingsWith({ geminiAccessOrder: ["google-api"] }),
      "key:status": () => ({ hasKey: true, keyLoading: false, keyUnreadable: false }),
      "zundra:workspace-request": (_uid, path, method, body, key) =>
        client.ask(`${method} ${path}`, body, key ? { "Idempotency-Key": key } : {}),
    },
    addresses,
  );
  const page = await openWorkspacePage(browser, main, { permissions: ["local-network-access"] });
  await page.locator(".assistant-row", { hasText: "Fern" }).click();
  await page.getByRole("button", { name: "Yes, go ahead" }).waitFor();
  return { page, fern };
}

test("a thread is searched, pinned, answered and left to its assistant", async () => {
  const { page, fern } = await openThread();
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
  await page.getByRole("region", { name: "Replying to Fern" }).waitFor();
  await page.keyboard.press("Enter");
  await page.locator(".is-queued", { hasText: "From June 5." }).waitFor();
  const { violations } = await new AxeBuilder({ page }).analyze();
  expect(violations).toEqual([]);
  chats.say(fern, "Done.");
  chats.end(fern);
  await expect.poll(() => last()?.replyTo?.excerpt).toBe("From June 5.");

  // Somebody lets it go on another device.
  all.ada.assistants.delete(fern.replace("botchat_", "bot_"));
  await all.clock.pass(250);
  await page.getByText("Where should we start?").waitFor();
  await page.locator(".assistant-row", { hasText: "Fern" }).waitFor({ state: "detached" });
});
