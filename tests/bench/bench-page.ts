import { readFile } from "node:fs/promises";
import { extname, join } from "node:path";
import { fileURLToPath } from "node:url";
import { chromium } from "playwright-core";
import type { Page } from "playwright-core";
import { build, type InlineConfig } from "vite";
import { findBrowser } from "../../packages/shell/src/browser/find-browser.ts";

const built = fileURLToPath(new URL("../../dist/bench", import.meta.url));
const origin = "https://bench.invalid";

// What runs the benchmarks imports nothing more once it has begun to measure.
const script = "../../scripts/vite-configs.mjs";
const { benchPagesConfig } = (await import(script)) as { benchPagesConfig: () => InlineConfig };

const contentTypes: Readonly<Record<string, string>> = {
  ".html": "text/html",
  ".js": "text/javascript",
  ".css": "text/css",
};

/** Builds the pages of `pages/bench` and opens one, in a browser of its own. */
export async function openBenchPage(name: string): Promise<Page> {
  // Or Vite would take React's slow half, made for its developers.
  process.env.NODE_ENV = "production";
  await build(benchPagesConfig());
  const browser = await chromium.launch({ executablePath: findBrowser(), args: ["--no-sandbox"] });
  const page = await browser.newPage({ viewport: { width: 900, height: 900 } });
  await page.route(`${origin}/**`, async (route) => {
    const { pathname } = new URL(route.request().url());
    const contentType = contentTypes[extname(pathname)] ?? "application/octet-stream";
    await route.fulfill({ contentType, body: await readFile(join(built, pathname)) });
  });
  await page.goto(`${origin}/${name}`);
  return page;
}
