import type { Browser } from "playwright-core";
import { afterAll, beforeAll, expect, test } from "vitest";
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

test("a link to what a cloud chat serves opens that page, and not one of this computer", async () => {
  const { chats } = all.ada;
  const { id } = chats.add({ title: "Harbour", scope: "folder", cwd: "cloud://harbour" });
  chats.send(id, { text: "Show me." });
  chats.say(id, "It runs: [the page](http://localhost:5173/).");
  chats.end(id);
  const { page, main } = await openCloudPage(browser, all.service, {
    prepare: (opened) =>
      opened.route("https://preview-sandbox.zundra.test/**", (route) =>
        route.fulfill({ contentType: "text/html", body: "<h1>Served in the cloud</h1>" }),
      ),
  });
  await page.getByRole("button", { name: "Harbour", exact: true }).click();
  await page.getByRole("link", { name: "the page" }).click();
  await page.frameLocator("iframe").getByText("Served in the cloud").waitFor();
  expect(main.howOften("app:external")).toBe(0);
});
