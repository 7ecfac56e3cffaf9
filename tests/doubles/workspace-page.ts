import { readFile } from "node:fs/promises";
import { extname } from "node:path";
import { fileURLToPath } from "node:url";
import type { Browser, BrowserContextOptions, Page } from "playwright-core";
import { pagePolicy } from "../../main/windows/page-policy.ts";
import type { MainProcess } from "./main-process.ts";

/** Where `npm run build` puts the pages. */
const built = fileURLToPath(new URL("../../dist/renderer-dist/", import.meta.url));
const address = "https://app.zundra.invalid/pages/";

const contentTypes: Readonly<Record<string, string>> = {
  ".html": "text/html",
  ".js": "text/javascript",
  ".css": "text/css",
  ".svg": "image/svg+xml",
};

export interface PageOptions extends BrowserContextOptions {
  /** The page, with what its address asks for. */
  path?: string;
  /** What the page finds in its storage. */
  stored?: Readonly<Record<string, string>>;
  /** Members of the page API that it does without: "chats", "app.ready". */
  missing?: readonly string[];
  /** Comes before anything is loaded. */
  prepare?: (page: Page) => Promise<unknown>;
}

/**
 * Opens a page of the program in a browser of its own, with a main process that the test plays. An
 * error in the page, or something that its content policy forbids, fails the test at the next step.
 */
export async function openWorkspacePage(
  browser: Browser,
  main: MainProcess,
  { path = "index.html", stored = {}, missing = [], prepare, ...options }: PageOptions = {},
): Promise<Page> {
  const context = await browser.newContext(options);
  const page = await context.newPage();
  const fail = (reason: string) => void context.close({ reason });
  page.on("pageerror", (error) => fail(error.stack ?? error.message));
  page.on("console", (message) => {
    if (message.text().includes("Content Security Policy")) fail(message.text());
  });

  await page.route(`${address}**`, async (route) => {
    const { pathname } = new URL(route.request().url());
    const file = pathname.slice(new URL(address).pathname.length);
    const contentType = contentTypes[extname(file)] ?? "application/octet-stream";
    const headers: Record<string, string> = {};
    // Pages for what is foreign lie in a folder below, and bring policies of their own.
    if (!file.includes("/")) headers["content-security-policy"] = pagePolicy(main.cloudService);
    await route.fulfill({ contentType, headers, body: await readFile(built + file) });
  });
  await main.serve(page, { missing });
  // A sandboxed frame has no storage.
  await page.addInitScript(
    `if (window === top) Object.assign(localStorage, ${JSON.stringify(stored)})`,
  );
  await prepare?.(page);
  await page.goto(address + path);
  return page;
}
