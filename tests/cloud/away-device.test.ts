import type { Browser } from "playwright-core";
import { afterAll, beforeAll, expect, test } from "vitest";
import { accessibilityProblems } from "../accessibility-problems.ts";
import { PlainBridge } from "../doubles/workspace-service/plain-client.ts";
import {
  type ServiceForTests,
  startServiceForTests,
} from "../doubles/workspace-service/service-for-tests.ts";
import { launchBrowser } from "../headless-browser.ts";
import { openCloudPage } from "./cloud-page.ts";

let browser: Browser;
let all: ServiceForTests;

beforeAll(async () => {
  all = await startServiceForTests();
  browser = await launchBrowser();
});
afterAll(async () => {
  await browser.close();
  await all.service.close();
});

test("messages for a device that is away wait in the user's order, and the list says which is on its way", async () => {
  const { ada, client, service } = all;
  const desk = new PlainBridge(client);
  const { deviceId } = desk;
  ada.devices.describe({ deviceId, deviceName: "Desk", clientKind: "desktop", platform: "macos" });
  ada.chats.add({ id: "chat", storageMode: "local", targetDeviceId: deviceId });
  const { page } = await openCloudPage(browser, service, { path: "index.html?chat=chat" });
  const queue = page.getByRole("region", { name: "Queued messages" });
  const rows = queue.getByRole("listitem");
  for (const [index, text] of ["One", "Two", "Three"].entries()) {
    await page.locator("#prompt").fill(text);
    await page.keyboard.press("Enter");
    await expect.poll(() => rows.count()).toBe(index + 1);
  }
  await queue.getByText("Sends when Desk reconnects").waitFor();
  await desk.connect("ada");
  await rows.first().getByText("Sending").waitFor({ timeout: 20_000 });
  await rows.last().press("Alt+ArrowUp");
  const order = () => queue.locator(".queue-text").allInnerTexts();
  const waiting = () =>
    ada.wakes.items("chat").filter((item) => "status" in item && item.status === "queued");
  await expect.poll(waiting).toMatchObject([{ text: "Three" }, { text: "Two" }]);
  expect(await order()).toEqual(["One", "Three", "Two"]);
  // Nothing comes before what is on its way.
  await rows.nth(1).press("Alt+ArrowUp");
  expect(await order()).toEqual(["One", "Three", "Two"]);
  expect(await accessibilityProblems(page)).toEqual([]);
});
