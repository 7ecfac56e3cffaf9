import type { Browser } from "playwright-core";
import { afterAll, beforeAll, expect, test } from "vitest";
import { openWindow } from "../frame/window.ts";
import { launchBrowser } from "../headless-browser.ts";

let browser: Browser;
beforeAll(async () => {
  browser = await launchBrowser();
});
afterAll(() => browser.close());

/** A service worker that the test leads by hand: `self.web`. */
const playedWorker = `
  document.addEventListener("readystatechange", () => {
    document.documentElement.dataset.client = "web";
  }, { once: true });
  const registration = Object.assign(new EventTarget(), {
    waiting: null,
    installing: null,
    update: async () => {
      web.checks += 1;
      await web.answer;
    },
  });
  const container = Object.assign(new EventTarget(), {
    controller: {},
    ready: Promise.resolve(registration),
    getRegistration: async () => registration,
  });
  self.web = {
    checks: 0,
    answer: undefined,
    /** Newer pages have been fetched. */
    install() {
      const worker = Object.assign(new EventTarget(), {
        state: "installing",
        postMessage({ type }) {
          localStorage.told = type;
          container.dispatchEvent(new Event("controllerchange"));
        },
      });
      registration.installing = worker;
      registration.dispatchEvent(new Event("updatefound"));
      Object.assign(registration, { installing: null, waiting: worker });
      worker.state = "installed";
      worker.dispatchEvent(new Event("statechange"));
    },
  };
  Object.defineProperty(navigator, "serviceWorker", { value: container });
`;

test("a browser without the program looks for newer pages by itself, and turns to them at a click", async () => {
  const { page } = await openWindow(browser, {
    missing: ["surfaces", "uiUpdates", "appUpdates"],
    prepare: async (opened) => {
      await opened.clock.install();
      await opened.addInitScript(playedWorker);
    },
  });
  const checks = () => page.evaluate("web.checks");
  const see = () => page.evaluate("void dispatchEvent(new Event('focus'))");
  await page.keyboard.press("Control+,");
  await page.getByRole("dialog").getByRole("button", { name: "About", exact: true }).click();
  const updates = page.getByRole("region", { name: "Updates" });
  await updates.getByText("Up to date").waitFor();
  await page.clock.runFor(16_000);
  expect(await checks()).toBe(1);
  await see();
  expect(await checks()).toBe(1);
  await page.clock.runFor(120_000);
  await see();
  expect(await checks()).toBe(2);

  await page.evaluate("void (web.answer = new Promise((_, reject) => { web.fail = reject; }))");
  await updates.getByRole("button", { name: "Check for updates" }).click();
  await updates.getByText("Checking for updates…").waitFor();
  await page.evaluate("web.fail(new Error('No network'))");
  await updates.getByText("Update failed.").waitFor();
  await page.evaluate("void (web.answer = undefined)");
  await updates.getByRole("button", { name: "Check for updates" }).click();
  await updates.getByText("Up to date").waitFor();

  await page.evaluate("web.install()");
  await updates.getByText("Reload to switch to the latest version.").waitFor();
  await page.keyboard.press("Escape");
  const offer = page.getByRole("button", { name: "Update ready · Click to update" });
  const composer = page.locator("#prompt");
  await composer.fill("Half a sentence");
  await offer.waitFor({ state: "detached" });
  await composer.fill("");
  await offer.click();
  await page.waitForFunction("localStorage.told === 'SKIP_WAITING' && web.checks === 0");
  await offer.waitFor({ state: "detached" });
});
