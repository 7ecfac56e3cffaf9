import type { BrowserTabState, MadePage } from "@zundra/protocol/records/browser";
import type { Browser, Page } from "playwright-core";
import { afterAll, afterEach, beforeAll, expect, test } from "vitest";
import { accessibilityProblems } from "../accessibility-problems.ts";
import { type MainProcess, settingsWith } from "../doubles/main-process.ts";
import type { ProgramDouble } from "../doubles/program-double.ts";
import { openWindow } from "../frame/window.ts";
import { launchBrowser } from "../headless-browser.ts";

let browser: Browser;
beforeAll(async () => {
  browser = await launchBrowser();
});
afterAll(() => browser.close());
afterEach(() => Promise.all(browser.contexts().map((context) => context.close())));

const link = "https://tides.example/today";

/** A chat whose agent names a page. */
const fill = ({ chats }: ProgramDouble) => {
  const text = `The tide turns at nine: [tide table](${link}), as on [my page](tides.html).`;
  const items = [{ id: "answer", type: "agentMessage", text }];
  const turn = {
    id: "turn",
    status: "completed" as const,
    startedAt: "2026-01-01T00:00:00Z",
    items,
  };
  return chats.add({ id: "chat", turns: [turn] });
};

/** Pages of the web as the main process would have them: they are where one sends them. */
class Pages {
  readonly #main: MainProcess;
  readonly tabs = new Map<string, BrowserTabState>();

  constructor(main: MainProcess) {
    this.#main = main;
    main.answer({
      "browser:open-made": (id) => this.#keep(id, { url: "https://made.invalid/" }),
      "browser:open": (id, url) => this.tabs.get(id) ?? this.#keep(id, { url }),
      "browser:command": async (id, action, argument) => {
        if (action === "navigate") await this.tell(id, { url: String(argument), canGoBack: true });
        return undefined;
      },
      "browser:snapshot": () => null,
      "browser:layout": () => undefined,
      "browser:close": (id) => void this.tabs.delete(id),
    });
  }

  /** The arguments of the last call of its kind, but for the id of the tab. */
  last(channel: string): readonly unknown[] {
    return this.#main.asked.findLast((asked) => asked.channel === channel)?.args.slice(1) ?? [];
  }

  #keep(id: string, changes: Partial<BrowserTabState>): BrowserTabState {
    const tab = {
      id,
      url: "",
      title: "Tides",
      automation: false,
      loading: false,
      hasDocument: true,
      canGoBack: false,
      canGoForward: false,
      audible: false,
      muted: false,
      zoomFactor: 1,
      ...this.tabs.get(id),
      ...changes,
    };
    this.tabs.set(id, tab);
    return tab;
  }

  async tell(id: string, changes: Partial<BrowserTabState>): Promise<void> {
    await this.#main.tell("browser:state", this.#keep(id, changes));
  }
}

async function openPage(): Promise<{ page: Page; main: MainProcess; pages: Pages; id: string }> {
  const { page, main } = await openWindow(browser, { fill, path: "index.html?chat=chat" });
  const pages = new Pages(main);
  await page.getByRole("link", { name: "tide table" }).click();
  await page.getByRole("textbox", { name: "Web address" }).waitFor();
  const id = [...pages.tabs.keys()][0] ?? "";
  return { page, main, pages, id };
}

test("a link opens beside the chat, and its page is used as in a browser", async () => {
  const { page, pages, id } = await openPage();
  const address = page.getByRole("textbox", { name: "Web address" });
  const command = () => pages.last("browser:command");
  expect(await address.inputValue()).toBe(link);
  await expect.poll(command).toEqual(["focus"]);
  await address.fill("moon.example");
  await page.keyboard.press("Enter");
  await expect.poll(() => pages.tabs.get(id)?.url).toBe("moon.example");
  // What is typed next, perhaps a password, is meant for the page and not for the chat.
  await expect.poll(command).toEqual(["focus"]);
  await pages.tell(id, { url: link });
  await expect.poll(() => address.inputValue()).toBe(link);
  await page.getByRole("button", { name: "Back" }).click();
  await expect.poll(command).toEqual(["back"]);

  await address.fill("half an addr");
  await pages.tell(id, { url: "https://moon.example/next" });
  expect(await address.inputValue()).toBe("half an addr");
  await page.keyboard.press("Escape");
  expect(await address.inputValue()).toBe("https://moon.example/next");

  await page.keyboard.press("Control+f");
  await page.keyboard.type("tide");
  await expect.poll(command).toEqual(["find", "tide"]);
  const find = { active: true, query: "tide", activeMatchOrdinal: 1, matches: 4 };
  await pages.tell(id, { find });
  await page.getByText("1/4").waitFor();
  expect(await accessibilityProblems(page, { within: ".canvas-panel" })).toEqual([]);
  await page.keyboard.press("Shift+Enter");
  await expect.poll(command).toEqual(["find-prev", "tide"]);
  await page.keyboard.press("Escape");
  await expect.poll(command).toEqual(["find-stop"]);

  await pages.tell(id, { error: "The webpage stopped responding." });
  await page.getByText("The webpage stopped responding.").waitFor();
  await expect.poll(() => pages.last("browser:layout")[1]).toBe(false);
  await page.getByRole("button", { name: "Reload" }).last().click();
  await expect.poll(command).toEqual(["reload"]);

  await page.locator("#canvasCloseBtn").click();
  await expect.poll(command).toEqual(["pause-media"]);
  expect(pages.tabs.size).toBe(1);

  await page.getByRole("link", { name: "tide table" }).click();
  await address.press("Control+w");
  await expect.poll(() => pages.tabs.size).toBe(0);
});

test("what lies above a page keeps its place, and a site can be let through the shield", async () => {
  const { page, main, pages } = await openPage();
  const saved: object[] = [];
  main.answer({
    "settings:update": (patch) => {
      saved.push(patch);
      return settingsWith(patch).preferences;
    },
  });
  const covered = () => pages.last("browser:layout")[2] as object[] | undefined;
  await expect.poll(covered).toEqual([]);
  await page.getByRole("button", { name: "Content blocker" }).click();
  const menu = page.getByRole("menu");
  const { x = 0, y = 0 } = (await menu.boundingBox()) ?? {};
  await expect.poll(covered).toEqual([expect.objectContaining({ x: x - 1, y: y - 1 })]);
  await menu.getByText("Protect tides.example").click();
  await expect.poll(() => pages.last("browser:command")).toEqual(["reload"]);
  expect(saved).toEqual([{ browserShieldExemptHosts: ["tides.example"] }]);

  // A dialog leaves nothing of the page in reach.
  await page.keyboard.press("Control+,");
  const {
    x: left,
    y: top,
    width,
    height,
  } = pages.last("browser:layout")[0] as Record<string, number>;
  await expect.poll(covered).toMatchObject([{ x: left, y: top, width, height }]);
  await page.keyboard.press("Escape");
  await expect.poll(covered).toEqual([]);
});

test("an agent's page has no network until its user gives it one, and leads to other files", async () => {
  const { page, main } = await openWindow(browser, { fill, path: "index.html?chat=chat" });
  const pages = new Pages(main);
  const content = `<h1>Tides</h1><img src="${link}"><script src="https://unpkg.com/lucide"></script>`;
  const path = "/home/ada/tides.html";
  const facts = { path, name: "tides.html", ext: ".html", size: 99, truncated: false };
  const file = { ...facts, kind: "text" as const, content };
  main.answer({ "chats:read-file": () => file });
  await page.getByRole("link", { name: "my page" }).click();
  const shown = () => pages.last("browser:open-made")[0] as MadePage;
  await expect.poll(shown).toMatchObject({ name: "tides.html", hasNetwork: false });
  expect(shown().html).toContain(`<img src="${link}">`);
  await page.getByRole("button", { name: "Allow network" }).click();
  await expect.poll(() => shown().hasNetwork).toBe(true);
  await expect.poll(() => pages.tabs.size).toBe(1);

  const [id = ""] = pages.tabs.keys();
  await pages.tell(id, { scriptFailed: true });
  await page.getByText("Preview could not be rendered.").waitFor();
  main.answer({ "chats:read-html-preview-link": () => ({ ...file, fragment: "" }) });
  await main.tell("browser:file-link", { id, href: "moon.html" });
  const asked = () => main.asked.findLast(({ channel }) => channel.endsWith("preview-link"))?.args;
  await expect.poll(asked).toEqual(["chat", path, "moon.html"]);
});
