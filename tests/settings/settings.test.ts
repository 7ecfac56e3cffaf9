import { EventEmitter, once } from "node:events";
import type { AgentStatus } from "@zundra/protocol/records/agents";
import type { Browser, Page } from "playwright-core";
import { afterAll, afterEach, beforeAll, expect, test } from "vitest";
import { accessibilityProblems } from "../accessibility-problems.ts";
import { launchBrowser } from "../headless-browser.ts";
import { type MainProcess, settingsWith } from "../doubles/main-process.ts";
import { openWindow } from "../frame/window.ts";

let browser: Browser;
beforeAll(async () => {
  browser = await launchBrowser();
});
afterAll(() => browser.close());
afterEach(() => Promise.all(browser.contexts().map((context) => context.close())));

const openSettings = async (page: Page) => {
  await page.keyboard.press("Control+,");
  await page.getByRole("dialog", { name: "Settings" }).waitFor();
};
const openTab = (page: Page, name: string) =>
  page.getByRole("dialog").getByRole("button", { name, exact: true }).click();
const heading = (page: Page) => page.getByRole("dialog").getByRole("heading", { level: 2 }).last();

const agent = (id: AgentStatus["id"], fields: Partial<AgentStatus> = {}): AgentStatus => ({
  id,
  ready: true,
  available: true,
  canPrepare: false,
  installed: true,
  ...fields,
});

test("a new user who has no source finds where to give a key, and succeeds", async () => {
  let hasKey = false;
  const fill = (_program: unknown, main: MainProcess) =>
    main.answer({
      "settings:read": () => ({ ...settingsWith(), agents: [agent("zundra")] }),
      "key:status": () => ({ hasKey, keyLoading: false, keyUnreadable: false }),
      "key:set": (key) => {
        if (key !== "good") return { saved: false, reason: key === "bad" ? "rejected" : "offline" };
        hasKey = true;
        return { saved: true };
      },
      "key:clear": () => {
        hasKey = false;
        return true;
      },
    });
  const { page } = await openWindow(browser, { fill });
  await page.getByRole("button", { name: "Add API key" }).click();
  const field = page.getByLabel("API key", { exact: true });
  await expect.poll(() => field.evaluate((input) => input.matches(":focus"))).toBe(true);

  for (const [key, reason] of [
    ["bad", "Google rejected this key."],
    ["unlucky", "Couldn’t verify the key with Google."],
  ] as const) {
    await field.fill(key);
    await page.keyboard.press("Enter");
    await page.getByRole("alert").getByText(reason).waitFor();
  }
  await field.fill("good");
  await page.keyboard.press("Enter");
  await page.getByText("API key verified and saved.").waitFor();
  await page.getByText("Active", { exact: true }).waitFor();
  expect(await page.getByText("No active Gemini source").count()).toBe(0);

  await page.getByRole("button", { name: "Remove", exact: true }).click();
  await page.keyboard.press("Escape");
  await page.getByRole("button", { name: "Remove", exact: true }).click();
  await page.getByRole("button", { name: "Remove key" }).click();
  await page.getByText("API key removed.").waitFor();
  await page.keyboard.press("Escape");
  await page.getByRole("dialog").waitFor({ state: "detached" });
});

test("a command opens its page, and what the program can't do has none", async () => {
  const { page } = await openWindow(browser, { missing: ["notifications"] });
  await page.locator("#prompt").fill("/quota");
  await page.keyboard.press("Enter");
  await page.getByRole("dialog").getByRole("heading", { name: "Account" }).waitFor();
  const names = await page.locator(".settings-nav-entry").allInnerTexts();
  expect(names).toContain("General");
  expect(names).not.toContain("Notifications");
});

test("Tab goes round in the settings, and knows the tabs of a page as one stop", async () => {
  const { page } = await openWindow(browser);
  await openSettings(page);
  await openTab(page, "Tools & Skills");
  await page.getByRole("tab", { name: "Capabilities" }).focus();
  await page.keyboard.press("Tab");
  expect(await page.locator(":focus").innerText()).toBe("General");
});

test("a page of the settings that can't be drawn leaves the others, and the window", async () => {
  const { page, main } = await openWindow(browser);
  main.answer({ "extensions:list": () => ({}) as never });
  await openSettings(page);
  await openTab(page, "Tools & Skills");
  await page.getByRole("tab", { name: "Skills" }).click();
  await page.getByRole("tabpanel").getByText("Couldn’t complete this request").waitFor();
  await page.getByRole("tab", { name: "Capabilities" }).click();
  await expect.poll(() => page.getByRole("tabpanel").innerText()).toContain("Web search");
});

test("an agent is made ready and signed in to, and says what went wrong", async () => {
  const { page, main } = await openWindow(browser);
  const needed = { ready: false, installed: false, canPrepare: true, downloadBytes: 9e7 };
  let agents = [agent("zundra"), agent("codex", needed), agent("claude", { signedIn: true })];
  const installer = new EventEmitter();
  main.answer({
    "settings:read": () => ({ ...settingsWith(), agents }),
    "agents:prepare": async () => {
      await once(installer, "end");
      return { ready: true, version: null };
    },
    "account:connect": () => Promise.reject(new Error("The browser could not be opened.")),
  });
  await openSettings(page);
  await openTab(page, "Agents");
  const row = page.locator(".settings-row", { hasText: "Codex" });
  await page.locator(".settings-row", { hasText: "Claude Code" }).getByText("Connected").waitFor();
  await row.getByRole("button", { name: "Connect account" }).click();
  await main.tell("workbench:event", {
    type: "runtime-preparation",
    agent: "codex",
    phase: "downloading",
    percent: 42,
  } as never);
  await row.getByText("Preparing · 42%").waitFor();
  expect(await row.getByRole("progressbar").getAttribute("aria-valuenow")).toBe("42");
  agents = [agent("zundra"), agent("codex"), agent("claude")];
  installer.emit("end");
  await row.getByRole("alert").waitFor();
  await row.getByRole("button", { name: "Try again" }).waitFor();
});

test("what is chosen holds at once, and goes back when it can't be kept", async () => {
  const { page, main } = await openWindow(browser);
  const saved: object[] = [];
  let isBroken = false;
  main.answer({
    "settings:update": (patch) => {
      if (isBroken) throw new Error("The disk is full.");
      saved.push(patch);
      return settingsWith(patch).preferences;
    },
  });
  await openSettings(page);
  await page.getByRole("radio", { name: "Dark" }).click({ force: true });
  await expect.poll(() => page.locator("html").getAttribute("data-theme")).toBe("dark");
  isBroken = true;
  await page.getByRole("radio", { name: "Light" }).click({ force: true });
  await expect.poll(() => page.locator("html").getAttribute("data-theme")).toBe("dark");
  isBroken = false;
  await page.locator("#app-language").click();
  await page.getByRole("menuitemradio", { name: "Deutsch" }).click();
  await expect.poll(() => heading(page).innerText()).toBe("Allgemein");
  await expect.poll(() => page.title()).toBe("Neuer Chat — Zundra");
  expect(saved).toEqual([{ appearance: "dark" }, { language: "de" }]);

  // A button that goes with what it did leaves the keyboard in its row.
  await page.locator("[data-settings-tab=models]").click();
  const model = page.getByRole("group", { name: "Gemini 4 Neon" });
  await model.getByRole("button").press("Enter");
  await model.locator("[role=switch]:focus").waitFor();
});

test.each(["light", "dark"] as const)("everybody can use the %s settings", async (colorScheme) => {
  const { page, main } = await openWindow(browser, {
    colorScheme,
    viewport: { width: 700, height: 800 },
  });
  main.answer({ "notifications:status": () => "failed" });
  await openSettings(page);
  for (const tab of await page.locator("[data-settings-tab]").all()) {
    await tab.click();
    expect(await accessibilityProblems(page)).toEqual([]);
  }
});
