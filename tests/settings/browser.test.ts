import type { Browser, Page } from "playwright-core";
import { afterAll, afterEach, beforeAll, expect, test } from "vitest";
import { accessibilityProblems } from "../accessibility-problems.ts";
import { openWindow } from "../frame/window.ts";
import { launchBrowser } from "../headless-browser.ts";

let browser: Browser;
beforeAll(async () => {
  browser = await launchBrowser();
});
afterAll(() => browser.close());
afterEach(() => Promise.all(browser.contexts().map((context) => context.close())));

const openSettings = async (page: Page) => {
  await page.keyboard.press("Control+,");
  await page.getByRole("button", { name: /^Browser/ }).click();
};

test("the user sees where the browser is signed in, signs out there, and says when that fails", async () => {
  const { page, main } = await openWindow(browser);
  const account = { email: "ada@example.org" };
  let accounts = [
    { platformId: "github", status: "signed-in" as const, hasSiteData: true, account },
  ];
  let isBroken = true;
  main.answer({
    "browser:sites": () => [{ domain: "radio.example" }],
    "browser:accounts": () => accounts,
    "browser:sign-out-account": () => {
      if (isBroken) throw new Error("The browser is closed.");
      accounts = [];
    },
  });
  await openSettings(page);
  await page.getByRole("button", { name: "Manage GitHub account · ada@example.org" }).hover();
  expect(await accessibilityProblems(page, { within: ".settings-content" })).toEqual([]);
  await page.getByRole("button", { name: "Manage GitHub", exact: true }).click();
  await page.getByRole("menuitem", { name: "Sign out" }).click();
  const signOut = page.getByRole("button", { name: "Sign out", exact: true });
  await signOut.click();
  await page.getByText("The browser setting could not be saved.").waitFor();
  isBroken = false;
  await signOut.click();
  await page.getByRole("button", { name: "Sign in to GitHub" }).waitFor();
});

/** What a client in the user's own browser has in place of a browser. */
const extension = `(() => {
  let status = { installed: true, paired: false, enabled: true, connected: false, tabs: [] };
  const change = (changes) => async () => (status = { ...status, ...changes });
  zundra.browserExtension = {
    peekStatus: () => status,
    status: async () => status,
    onChange: () => () => {},
    pair: change({ paired: true, connected: true, tabs: [{ tabId: 1, title: "Tides", url: "https://tides.example" }] }),
    disconnect: change({ paired: false, connected: false, tabs: [] }),
    focusTab: async () => { throw new Error("gone"); },
  };
})()`;

/** What a client of a cloud workspace knows of the account's other devices. */
const devices = `zundra.devices = { list: async () => [
  { deviceId: "1", deviceName: "Study", platform: "darwin", online: true, capabilities: ["browser-use"] },
  { deviceId: "2", deviceName: "Attic", platform: "linux", online: false, capabilities: ["browser-use"] },
  { deviceId: "3", deviceName: "Phone", platform: "ios", online: true, capabilities: [] },
] }`;

test("in the user's own browser, agents come in by an extension that the user connects", async () => {
  const { page } = await openWindow(browser, {
    missing: ["browser"],
    prepare: (opened) => opened.addInitScript(`if (window === top) { ${extension}; ${devices} }`),
  });
  await openSettings(page);
  await page.getByText("Extension detected").waitFor();
  await page.getByRole("button", { name: "Connect browser" }).click();
  await page.getByText("Extension v0.1.0 · Connected to this browser").waitFor();
  await page.getByRole("group", { name: "Tides" }).getByRole("button", { name: "Focus" }).click();
  await page.getByText("The browser setting could not be saved.").waitFor();
  await page.getByRole("button", { name: "Disconnect" }).click();
  await page.getByText("Extension detected").waitFor();
  expect(await page.getByText("Active automated tabs").count()).toBe(0);
  await page.getByText("Paired desktop browsers").waitFor();
  await page.getByText("Study").waitFor();
  expect(await page.getByText(/Attic|Phone/).count()).toBe(0);
});

test("agents can work in the user's own browser, for which the program has the extension", async () => {
  const { page, main } = await openWindow(browser);
  main.answer({
    "browser:sites": () => [],
    "browser:accounts": () => [],
    "browser:save-extension": () => ({ saved: true, path: "/home/ada/extension.zip" }),
  });
  await openSettings(page);
  await page.getByRole("tab", { name: "Browser extension" }).click();
  await page.getByRole("button", { name: "Default browser: Built-in browser" }).click();
  await page.getByRole("menuitemradio", { name: /^Browser extension/ }).click();
  await page.getByText("Uses your open Chrome or Edge tabs when connected.").waitFor();
  await page.getByRole("button", { name: "Download (.zip)" }).click();
  await page.getByText("Extension saved.").waitFor();
  expect(main.howOften("browser:save-extension")).toBe(1);
});

test("where agents have no browser, the user sees the devices that have one", async () => {
  const { page } = await openWindow(browser, {
    missing: ["browser"],
    prepare: (opened) => opened.addInitScript(`if (window === top) ${devices}`),
  });
  await openSettings(page);
  await page.getByText("Study").waitFor();
  await page.getByText("Open Zundra or Chrome on this device to reconnect.").waitFor();
  expect(await page.getByText("Phone", { exact: true }).count()).toBe(0);
  await page.getByRole("textbox", { name: "Exempt sites" }).fill("https://Bank.example/login");
  await page.getByRole("button", { name: "Add site" }).click();
  await page.getByText("bank.example", { exact: true }).waitFor();
});
