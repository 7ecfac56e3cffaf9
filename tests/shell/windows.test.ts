import { afterAll, beforeAll, beforeEach, describe, expect, test } from "vitest";
import type { LoadFailure, ShellWindow, WindowEvent } from "@zundra/shell/desktop-shell";
import { collectGarbage } from "../doubles/garbage.ts";
import { startShell, until, userOf, type RunningShell } from "./start-shell.ts";

let running: RunningShell;
let window: ShellWindow;

const bounds = { x: 100, y: 80, width: 700, height: 500 };

beforeAll(async () => {
  running = await startShell({
    "page.html": `<!doctype html><title>Page</title><div id="root"><p>Some text</p></div>
      <a href="other.html">Leave</a> <a id="new" href="https://example.com/a" target="_blank">New</a>
      <input value="word"> <button onclick="window.open('https://example.com/b')">Open</button>`,
    "other.html": "<!doctype html><title>Other</title>",
    "frames.html": `<!doctype html><title>Frames</title>
      <iframe sandbox="allow-scripts" srcdoc="<button>In the frame</button>"></iframe>`,
    "folder/deep.html": `<!doctype html><title>Deep</title><script src="../code.js"></script>`,
    "code.js": "globalThis.loaded = true;",
  });
});
afterAll(() => running.stop());
beforeEach(async () => {
  for (const open of running.shell.windows.all()) open.destroy();
  window = await running.open("page.html", { bounds, minimumWidth: 300 });
});

/** Collects the names of events as they come. */
function record(events: readonly WindowEvent[]): WindowEvent[] {
  const seen: WindowEvent[] = [];
  for (const event of events) window.on(event, () => seen.push(event));
  return seen;
}

describe("a window", () => {
  test("stands where it shall, and goes through its states and back", async () => {
    expect(window.getBounds()).toEqual(bounds);
    const seen = record(["minimize", "restore", "enter-full-screen", "leave-full-screen"]);

    window.maximize();
    await until(() => window.isMaximized());
    expect(window.getNormalBounds()).toEqual(bounds);
    window.minimize();
    await until(() => window.isMinimized());
    window.restore();
    await until(() => window.isMaximized());
    window.setFullScreen(true);
    await until(() => window.isFullScreen());
    window.setFullScreen(false);
    await until(() => !window.isFullScreen());
    expect(seen).toEqual(["minimize", "restore", "enter-full-screen", "leave-full-screen"]);

    window.setBounds({ x: 200, width: 100 });
    expect(window.getBounds()).toMatchObject({ x: 200, width: 300 });
    await until(async () => (await window.contents.evaluate("outerWidth")) === 300);
    const moved = record(["move"]);
    window.setBounds({ x: 210 });
    await until(() => moved.length > 0);
  });

  test("has its own ground before its page is there", async () => {
    const { contents } = await running.shell.windows.create({ backgroundColor: "#202225" });
    expect(
      await contents.evaluate("getComputedStyle(document.documentElement).background"),
    ).toContain("rgb(32, 34, 37)");
  });

  test("knows whether it has the focus, and another takes it", async () => {
    await until(() => window.isFocused());
    const other = await running.open("other.html", { bounds: { ...bounds, x: 850 } });
    await until(() => other.isFocused() && !window.isFocused());
    window.focus();
    await until(() => window.isFocused());
    expect(running.shell.windows.focused()).toBe(window);
  });

  test("leaves the memory when it was closed", async () => {
    const left = new WeakRef(await running.open("page.html"));
    left.deref()?.destroy();
    const isLeft = async () => {
      await collectGarbage();
      return left.deref() !== undefined;
    };
    await expect.poll(isLeft).toBe(false);
  });

  test("closes when the user wants it and no listener holds it back", async () => {
    const seen = record(["closed"]);
    let held = 0;
    const release = window.onClose((event) => {
      held += 1;
      event.preventDefault();
    });
    await userOf(window).closeWindow();
    await until(() => held === 1);
    expect(await window.contents.evaluate("document.title")).toBe("Page");
    window.close();
    expect([held, window.isDestroyed()]).toEqual([2, false]);

    release();
    const allClosed = new Promise<void>((resolve) => {
      running.shell.application.onAllWindowsClosed(resolve);
    });
    await userOf(window).closeWindow();
    await allClosed;
    expect([seen, window.isDestroyed(), window.contents.isDestroyed()]).toEqual([
      ["closed"],
      true,
      true,
    ]);
  });
});

describe("a page", () => {
  test("is served with what lies around it, and nothing from elsewhere", async () => {
    await window.contents.loadFile(`${running.folder}/folder/deep.html`, { chat: "ü 1" });
    expect(
      await window.contents.evaluate("[loaded, new URLSearchParams(location.search).get('chat')]"),
    ).toEqual([true, "ü 1"]);
    expect(window.contents.currentFile()).toBe(`${running.folder}/folder/deep.html`);
    const statuses = await window.contents.evaluate(`Promise.all(
      ["/pages/%2e%2e%2fprofile/Local%20State", "/pages/missing.js", "/etc/passwd"].map((path) =>
        fetch(path).then(({ status }) => status)))`);
    expect(statuses).toEqual([404, 404, 404]);
  });

  test("calls itself what it likes, and its window keeps the title that it was given", async () => {
    window.setTitle("Ours");
    await window.contents.evaluate("document.title = 'Theirs'");
    expect(await window.contents.evaluate("document.querySelector('title').text")).toBe("Ours");
  });

  test("that can't be loaded says so, and the next one loads", async () => {
    const failures: LoadFailure[] = [];
    window.contents.onLoadFailed((failure) => failures.push(failure));
    const missing = window.contents.loadFile(`${running.folder}/missing.html`);
    await expect(missing).rejects.toThrow("could not be loaded");
    expect(failures).toMatchObject([{ code: -2, mainFrame: true }]);
    await window.contents.loadFile(`${running.folder}/other.html`);
    expect(failures).toHaveLength(1);

    const pages = ["other.html", "folder/deep.html"].map((page) => `${running.folder}/${page}`);
    await Promise.all(pages.map((page) => window.contents.loadFile(page)));
    expect([window.contents.currentFile(), failures.length]).toEqual([pages[1], 1]);
  });

  test("that crashes is told of and can be loaded again", async () => {
    const gone = new Promise((resolve) => window.contents.onGone(resolve));
    const endless = window.contents.evaluate("new Promise(() => {})");
    void window.contents.loadAddress("chrome://crash").catch(() => {});
    expect(await gone).toBe("crashed");
    await expect(endless).rejects.toThrow("the page has gone");
    await window.contents.loadFile(`${running.folder}/page.html`);
    expect(await window.contents.evaluate("typeof bridge")).toBe("object");
  });

  test("leaves only where nobody minds, may load itself again, and opens no window", async () => {
    const requested: string[] = [];
    const left: string[] = [];
    window.contents.onWindowRequested((address) => requested.push(address));
    const stay = window.contents.onWillNavigate((event) => {
      left.push(event.address);
      event.preventDefault();
    });
    const user = userOf(window);
    await user.click("#new");
    await user.click("a[href='other.html']", "middle");
    await user.click("button");
    await until(() => requested.length === 3);
    expect(requested).toEqual([
      "https://example.com/a",
      "https://app.zundra.invalid/pages/other.html",
      "https://example.com/b",
    ]);
    await user.click("a");
    await until(() => left.length === 1);
    expect(await window.contents.evaluate("document.title")).toBe("Page");
    const loaded = new Promise<void>((resolve) => window.contents.onLoadFinished(resolve));
    await window.contents.evaluate("void setTimeout(() => location.reload())");
    await loaded;
    expect(left).toHaveLength(1);
    stay();
    await user.click("a");
    await until(() => window.contents.currentFile()?.endsWith("other.html"));
    expect(running.shell.windows.all()).toHaveLength(1);
  });

  test("gives the menu the keys of its frames, and nowhere to go back to", async () => {
    const { menus } = running.shell;
    const used = new Promise((resolve) => {
      const click = () => resolve("used");
      menus.setApplicationMenu([{ label: "New Chat", accelerator: "CmdOrCtrl+N", click }]);
    });
    await window.contents.loadFile(`${running.folder}/frames.html`);
    const user = userOf(window);
    await user.click("iframe");
    await until(() => window.contents.evaluate("document.activeElement.localName === 'iframe'"));
    await user.press("n", { ctrl: true });
    expect(await used).toBe("used");
    expect(await window.contents.evaluate("history.length")).toBe(1);
  });

  test("tells what a menu in the place could do", async () => {
    const asked = new Promise((resolve) => window.contents.onContextMenu(resolve));
    await window.contents.evaluate("document.querySelector('input').select()");
    await userOf(window).click("input", "right");
    expect(await asked).toMatchObject({
      editable: true,
      selectedText: "word",
      canCopy: true,
      canPaste: true,
      canUndo: false,
    });
  });
});
