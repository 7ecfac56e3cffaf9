import type { Browser, Page } from "playwright-core";
import { afterAll, beforeAll, expect, test } from "vitest";
import type { ProgramDouble } from "../doubles/program-double.ts";
import { openWindow } from "../frame/window.ts";
import { launchBrowser } from "../headless-browser.ts";

let browser: Browser;
beforeAll(async () => {
  browser = await launchBrowser();
});
afterAll(() => browser.close());

const patience = { timeout: 60_000 };

const sharing = "https://shared.invalid/artifact";

/** Shows what it was asked with, and says how high it is and which colours it hears of. */
const sharedPage = (asked: string) => `<!doctype html><output>${asked}</output><p>-</p><script>
  addEventListener("message", ({ data }) => {
    if (data.type === "zundra:share-theme") document.querySelector("p").textContent = data.theme;
  });
</script>`;

/** Makes a window as others have it, who show a shared chat in it. */
async function prepare(page: Page): Promise<void> {
  await page.route(sharing, (route) =>
    route.fulfill({
      contentType: "text/html",
      body: sharedPage(route.request().postData() ?? ""),
    }),
  );
  await page.addInitScript(`if (window === top) {
    const shareRuntime = {
      readOnly: true,
      shareKind: "a",
      resolveHtmlFrame: () => ({ action: "${sharing}", assetId: "page", grant: "grant" }),
    };
    Object.defineProperty(window, "zundra", { value: { ...window.zundra, shareRuntime } });
  }`);
}

const drawing =
  '<svg xmlns="http://www.w3.org/2000/svg" viewBox="0 0 4 4"><rect width="4" height="4"/>&#160;</svg>';
const answer = `Look:\n\n\`\`\`html\n<title>Harbour</title><p>Ships</p>\n\`\`\`\n\n\`\`\`svg\n${drawing}\n\`\`\``;

const turn = (question: string, text: string) => ({
  id: question,
  status: "completed" as const,
  startedAt: "2026-01-01T00:00:00Z",
  items: [
    { id: "question", type: "userMessage", displayText: question },
    { id: "answer", type: "agentMessage", text },
  ],
});
const others = ["Which ships?", "And now?"].map((text) => turn(text, "Waves.\n\n".repeat(60)));

const fill = ({ chats }: ProgramDouble) =>
  chats.add({
    id: "chat",
    title: "Harbour",
    turns: [turn("Draw the harbour", answer), ...others],
  });

test(
  "viewers of a shared chat see its pages from elsewhere, and can change nothing",
  patience,
  async () => {
    const path = "index.html?chat=chat";
    const { page } = await openWindow(browser, { fill, path, prepare, colorScheme: "dark" });
    const conversation = page.getByRole("region", { name: "Conversation" });
    await conversation.getByText("Draw the harbour").waitFor();
    const offered = await conversation.locator("footer button, .message-user-actions button").all();
    const names = await Promise.all(offered.map((button) => button.getAttribute("aria-label")));
    expect([...new Set(names)]).toEqual(["Copy prompt", "Copy"]);
    await conversation.getByText("And now?").waitFor();
    expect(await conversation.evaluate((box) => box.scrollTop)).toBe(0);

    await page.getByRole("button", { name: "Open Artifacts" }).click();
    const canvas = page.getByRole("complementary", { name: "Artifacts" });
    const picture = canvas.getByRole("img", { name: /SVG Graphic/ });
    const width = (): Promise<number> => picture.evaluate((image) => image.clientWidth);
    await expect.poll(width).toBeGreaterThan(100);
    const fitted = await width();
    await canvas.getByRole("button", { name: "Zoom in" }).click();
    await expect.poll(width).toBeGreaterThan(fitted);
    expect(await canvas.getByRole("separator").count()).toBe(0);
    expect(await canvas.getByRole("button", { name: /^(?:Close|Expand)/ }).count()).toBe(0);

    await canvas.getByRole("button", { name: "All artifacts" }).click();
    await page.getByRole("menuitemradio", { name: /Harbour/ }).click();
    const frame = canvas.frameLocator("iframe");
    await frame.getByText("asset=page&grant=grant&theme=dark").waitFor();
    await frame.getByText("dark", { exact: true }).waitFor();
  },
);
