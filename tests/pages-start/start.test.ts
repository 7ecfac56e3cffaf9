import { readdirSync, readFileSync } from "node:fs";
import type { Browser, Page } from "playwright-core";
import { afterAll, afterEach, beforeAll, expect, test } from "vitest";
import { accessibilityProblems } from "../accessibility-problems.ts";
import { launchBrowser } from "../headless-browser.ts";
import { ada, MainProcess, settingsWith, signedIn, signedOut } from "../doubles/main-process.ts";
import { openWorkspacePage } from "../doubles/workspace-page.ts";

let browser: Browser;
beforeAll(async () => {
  browser = await launchBrowser();
});
afterAll(() => browser.close());
afterEach(() => Promise.all(browser.contexts().map((context) => context.close())));

const configured = { configured: true };
const signingIn = { status: "signing-in", user: null, ...configured } as const;
const program = { appearance: "system", appVersion: "1.0.0", ...configured } as const;

/** A program in which Ada is signed in. */
const programOfAda = () =>
  new MainProcess({ "identity:status": () => ({ ...program, ...signedIn() }) });

const never = () => new Promise<never>(() => {});
const welcome = (page: Page) => page.getByRole("heading", { name: "Welcome to Zundra" }).waitFor();
/** Whoever is signed in stands below their chats. */
const workspace = (page: Page) =>
  page.locator("#accountBtn", { hasText: ada.displayName }).waitFor();
const focusedText = (page: Page) => page.locator(":focus").innerText();

test("somebody signs in with the keyboard alone", async () => {
  const main = new MainProcess({
    "identity:sign-in": async () => {
      await main.tell("identity:changed", signingIn);
      return signingIn;
    },
    "identity:cancel": async () => {
      await main.tell("identity:changed", { ...signedOut, ...configured });
      return signedOut;
    },
  });
  const page = await openWorkspacePage(browser, main);
  await welcome(page);
  expect(main.howOften("app:ready")).toBe(1);

  await page.keyboard.press("Tab");
  await page.keyboard.press("Enter");
  await page.getByRole("button", { name: "Complete sign-in in your browser" }).waitFor();
  await page.keyboard.press("Tab");
  expect(await focusedText(page)).toBe("Cancel sign-in");
  await page.keyboard.press("Enter");
  await page.getByText("Continue with Apple").waitFor();
  expect(await focusedText(page)).toBe("Continue with Google");

  await main.tell("identity:changed", { ...signedIn(), ...configured });
  await workspace(page);
  expect(main.howOften("app:ready")).toBe(2);
  await main.tell("identity:changed", { ...signedOut, ...configured });
  await welcome(page);
  expect(await focusedText(page)).toBe("Welcome to Zundra");
  expect(main.asked.filter(({ channel }) => channel.startsWith("identity:"))).toEqual([
    { channel: "identity:status", args: [] },
    { channel: "identity:sign-in", args: ["google"] },
    { channel: "identity:cancel", args: [] },
  ]);
});

test.each([
  ["dark", "index.html", "dark"],
  ['"dark"', "assistant.html", "dark"],
  ["blue", "index.html", "light"],
  ["dark", "index.html?theme=light", "light"],
])("stored as %s, %s is %s before more than its entry has loaded", async (stored, path, theme) => {
  const page = await openWorkspacePage(browser, new MainProcess(), {
    colorScheme: "light",
    path,
    stored: { "zundra.ui.appearance": stored },
    prepare: (page) => page.route("**/workspace-root-*.js", never),
  });
  expect(await page.locator("html").getAttribute("data-theme")).toBe(theme);
  await page.locator(".spinner").waitFor();
});

test("no picture of the page is in another theme, however late its script comes", async () => {
  const page = await openWorkspacePage(browser, new MainProcess(), {
    colorScheme: "light",
    stored: { "zundra.ui.appearance": "dark" },
    prepare: async (page) => {
      await page.addInitScript(`
        window.themes = new Set();
        (function look() {
          if (document.body) themes.add(document.documentElement.dataset.theme);
          requestAnimationFrame(look);
        })();`);
      await page.route("**/entry-*.js", async (route) => {
        await new Promise((resolve) => setTimeout(resolve, 200));
        await route.fallback();
      });
    },
  });
  await welcome(page);
  expect(await page.evaluate("[...themes]")).toEqual(["dark"]);
});

test("the theme follows the preference, and the system where that leaves it to it", async () => {
  const main = programOfAda();
  const page = await openWorkspacePage(browser, main, { colorScheme: "light" });
  await workspace(page);
  const theme = () => page.locator("html:not([data-theme-switching])").getAttribute("data-theme");
  const prefer = (appearance: "system" | "dark") =>
    main.tell("app:preferences", {
      preferences: settingsWith({ appearance }).preferences,
      models: [],
    });
  await prefer("dark");
  expect(await theme()).toBe("dark");
  await prefer("system");
  expect(await theme()).toBe("light");
  await page.emulateMedia({ colorScheme: "dark" });
  await expect.poll(theme).toBe("dark");
});

test("a page that can't get its parts says so", async () => {
  const page = await openWorkspacePage(browser, new MainProcess(), {
    prepare: (page) => page.route("**/workspace-root-*.js", (route) => route.abort()),
  });
  const alert = page.getByRole("alert");
  expect(await alert.innerText()).toBe(
    "Zundra workspace could not be initialized. Reload to try again.",
  );
});

test("trying again gets a part that could not be had the first time", async () => {
  let isThere = false;
  const page = await openWorkspacePage(browser, programOfAda(), {
    prepare: (page) =>
      page.route("**/desktop-workspace-shell-*.js", (route) =>
        isThere ? route.fallback() : route.abort(),
      ),
  });
  const tryAgain = page.getByRole("button", { name: "Try again" });
  await tryAgain.waitFor();
  isThere = true;
  await tryAgain.click();
  await workspace(page);
  expect(await tryAgain.count()).toBe(0);
});

test("pages get React as it is made for users", () => {
  const assets = new URL("../../dist/renderer-dist/assets/", import.meta.url);
  const react = readdirSync(assets).find((name) => /^react-.*\.js$/.test(name)) ?? "";
  expect(readFileSync(new URL(react, assets), "utf8")).toContain("Minified React error");
});

test("nothing on the sign-in page moves away from under the pointer", async () => {
  const main = new MainProcess();
  const page = await openWorkspacePage(browser, main);
  const places = new Set<number | undefined>();
  for (const identity of [
    { ...signedOut, ...configured, local: true },
    { ...signingIn, local: true },
    { ...signedOut, ...configured, local: true, error: "It failed for a long reason. ".repeat(9) },
    { ...signedOut, ...configured },
    signingIn,
  ]) {
    await main.tell("identity:changed", identity);
    places.add((await page.locator(".button.primary").boundingBox())?.y);
  }
  expect([...places]).toHaveLength(1);
});

test("what can't be drawn leaves a way back", async () => {
  const main = programOfAda();
  const page = await openWorkspacePage(browser, main);
  const name = { unexpected: true } as unknown as string;
  const tell = (displayName: string) =>
    main.tell("identity:changed", { ...signedIn({ ...ada, displayName }), ...configured });
  await workspace(page);
  await tell(name);
  const heading = page.getByRole("heading");
  await expect.poll(() => heading.innerText()).toBe("Unable to display the workspace");
  await tell("Ada");
  await page.getByRole("button", { name: "Try again" }).click();
  await page.locator("#accountBtn", { hasText: "Ada" }).waitFor();
});

/** The page has a workspace of last time, and time stands still. */
const withCache = async (page: Page) => {
  await page.clock.install({ time: 0 });
  await page.clock.pauseAt(1000);
  await page.addInitScript("zundra.cachedWorkspace = async () => {}");
};

test("a workspace of last time is waited for a moment, and then no longer", async () => {
  const signedOutProgram = { ...program, ...signedOut };
  let answer = (_identity: typeof signedOutProgram) => {};
  const slow = new MainProcess({
    "identity:status": () => new Promise((resolve) => (answer = resolve)),
  });
  await welcome(await openWorkspacePage(browser, new MainProcess(), { prepare: withCache }));

  const page = await openWorkspacePage(browser, slow, { prepare: withCache });
  await expect.poll(() => slow.howOften("identity:status")).toBe(1);
  expect(await page.getByRole("main").count()).toBe(0);
  await page.clock.runFor(32);
  expect(await page.getByRole("main").getAttribute("aria-busy")).toBe("true");
  answer(signedOutProgram);
  await welcome(page);
});

test.each([
  ["success", 3],
  ["cancelled", 2],
])(
  "whoever comes back from paying (%s) has their settings read %d times",
  async (billing, reads) => {
    const main = programOfAda();
    const page = await openWorkspacePage(browser, main, { path: `index.html?billing=${billing}` });
    await workspace(page);
    await main.tell("identity:changed", { ...signedIn(), ...configured });
    expect(main.howOften("settings:read")).toBe(reads);
  },
);

const screens: Readonly<Record<string, (main: MainProcess, page: Page) => Promise<unknown>>> = {
  "signed out": (_main, page) => page.getByText("Continue with Google").waitFor(),
  "signing in": async (main, page) => {
    await main.tell("identity:changed", signingIn);
    await page.getByText("Cancel sign-in").waitFor();
  },
  "not configured": async (main, page) => {
    await main.tell("identity:changed", { ...signedOut, configured: false });
    await page.getByText("Account sign-in is not configured").waitFor();
  },
  "with an error": async (main, page) => {
    await main.tell("identity:changed", { ...signedOut, ...configured, error: "Sign-in ended." });
    await page.getByRole("alert").waitFor();
  },
  "starting up": async (main, page) => {
    main.answer({ "settings:read": never });
    await main.tell("identity:changed", { ...signedIn(), ...configured });
    await page.getByRole("main", { name: "Opening workspace" }).waitFor();
  },
  "signed in": async (main, page) => {
    await main.tell("identity:changed", { ...signedOut, ...configured });
    main.answer({ "settings:read": () => settingsWith() });
    await main.tell("identity:changed", { ...signedIn(), ...configured });
    await workspace(page);
  },
};

test.each(["light", "dark"] as const)("everybody can use the screens (%s)", async (colorScheme) => {
  const main = new MainProcess();
  const page = await openWorkspacePage(browser, main, { colorScheme });
  const found: unknown[] = [];
  for (const [screen, reach] of Object.entries(screens)) {
    await reach(main, page);
    for (const problem of await accessibilityProblems(page)) found.push([screen, ...problem]);
  }
  expect(found).toEqual([]);
});
