import { mkdtempSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { basename, join } from "node:path";
import type { Browser } from "playwright-core";
import { afterAll, beforeAll, expect, test } from "vitest";
import { fetchFrom } from "../doubles/fetch-from.ts";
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

test("a folder that is dropped on a cloud chat goes there from a browser without the program", async () => {
  all.ada.chats.add({ title: "Drawings" });
  const folder = mkdtempSync(join(tmpdir(), "dropped-"));
  writeFileSync(join(folder, "plan.md"), "One pier");
  const { page } = await openCloudPage(browser, all.service, {
    prepare: (opened) =>
      opened.route("https://*.blobs.zundra.test/**", async (route) => {
        const asked = route.request();
        const answer = await fetchFrom(all.service)(asked.url(), {
          method: asked.method(),
          headers: await asked.allHeaders(),
          body: new Uint8Array(asked.postDataBuffer() ?? []),
        });
        await route.fulfill({ status: answer.status, headers: Object.fromEntries(answer.headers) });
      }),
  });
  await page.getByRole("button", { name: "Drawings", exact: true }).click();
  const { x, y } = (await page.locator("#prompt").boundingBox())!;
  const line = await page.context().newCDPSession(page);
  const data = { items: [], files: [folder], dragOperationsMask: 1 };
  for (const type of ["dragEnter", "dragOver", "drop"] as const) {
    await line.send("Input.dispatchDragEvent", { type, x: x + 5, y: y + 5, data });
  }
  await page.getByRole("button", { name: `Remove ${basename(folder)}` }).waitFor();
  rmSync(folder, { recursive: true });
  const sent = all.service.heard("POST /v1/sessions/:chat/attachments").at(-1);
  expect(sent?.body).toMatchObject({ manifest: { entries: [{ relPath: "plan.md" }] } });
});
