import { existsSync } from "node:fs";
import { findBrowser } from "@zundra/shell/browser/find-browser";
import { type Browser, chromium } from "playwright-core";

/** The browser without its own windows, which take longer than our pages. Only Debian has it here. */
const quickBrowser = "/usr/bin/chromium-headless-shell";

/** A browser without a screen, for pages that need neither a window nor the program. */
export const launchBrowser = (): Promise<Browser> =>
  chromium.launch({
    executablePath: existsSync(quickBrowser) ? quickBrowser : findBrowser(),
    args: ["--no-sandbox"],
  });
