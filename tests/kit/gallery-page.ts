import { readFile } from "node:fs/promises";
import { extname } from "node:path";
import { fileURLToPath } from "node:url";
import type { Browser, Locator, Page } from "playwright-core";

/** Where `npm run build` puts the gallery. */
const built = fileURLToPath(new URL("../../dist/gallery", import.meta.url));
const origin = "https://gallery.invalid";

const contentTypes: Readonly<Record<string, string>> = {
  ".html": "text/html",
  ".js": "text/javascript",
  ".css": "text/css",
  ".svg": "image/svg+xml",
};

interface GalleryOptions {
  theme?: "light" | "dark";
  dir?: "ltr" | "rtl";
  width?: number;
  height?: number;
  /** Which of its pages. */
  name?: "index" | "transcript" | "cards";
  /** All steps of agents are open. */
  open?: boolean;
}

/** The gallery in a page of its own. An error in it fails the test at the next step. */
export async function openGallery(browser: Browser, options: GalleryOptions = {}): Promise<Page> {
  const { theme = "light", dir = "ltr", width = 1000, height = 800, name = "index" } = options;
  const context = await browser.newContext({ viewport: { width, height } });
  const page = await context.newPage();
  page.on("pageerror", (error) => {
    void context.close({ reason: error.stack ?? error.message });
  });
  await page.route(`${origin}/**`, async (route) => {
    const { pathname } = new URL(route.request().url());
    const contentType = contentTypes[extname(pathname)] ?? "application/octet-stream";
    await route.fulfill({ contentType, body: await readFile(built + pathname) });
  });
  await page.goto(`${origin}/${name}.html?theme=${theme}&dir=${dir}${options.open ? "&open" : ""}`);
  await page.locator("#root > *").first().waitFor();
  return page;
}

/** From here on the page's time passes only when the test says so. */
export async function stopClock(page: Page): Promise<void> {
  await page.clock.install({ time: 0 });
  await page.clock.pauseAt(1000);
}

export const focused = (page: Page): Locator => page.locator(":focus");

/** The name of what has the focus, as it is written. */
export const focusedText = (page: Page): Promise<string> => focused(page).innerText();

export async function press(page: Page, ...keys: readonly string[]): Promise<void> {
  for (const key of keys) await page.keyboard.press(key);
}
