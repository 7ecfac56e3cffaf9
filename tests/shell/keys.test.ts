import { execFileSync } from "node:child_process";
import { setTimeout as delay } from "node:timers/promises";
import { afterAll, beforeAll, expect, test } from "vitest";
import type { ShellWindow } from "@zundra/shell/desktop-shell";
import { startShell, until, type RunningShell } from "./start-shell.ts";

/** As previews have it, the field is in a frame of a frame. */
const inFrame = (text: string) =>
  `<iframe sandbox="allow-scripts" srcdoc="${text.replaceAll("&", "&amp;").replaceAll('"', "&quot;")}"></iframe>`;

const frames = inFrame(
  inFrame(`<style>* { margin: 0 }</style><textarea autofocus></textarea><script>
    onkeydown = ({ key }) => top.postMessage(key, "*");
    oninput = ({ target }) => top.postMessage(target.value, "*");
  </script>`),
);

let running: RunningShell;
let window: ShellWindow;

const evaluate = (expression: string) => window.contents.evaluate(expression);

/** Uses mouse and keyboard from outside the browser, which then acts on keys as it does for a user. */
const xdotool = (...args: string[]) => execFileSync("xdotool", args, { encoding: "utf8" });

const openWindows = () => xdotool("search", "--onlyvisible", "--name", "").split("\n").length;

beforeAll(async () => {
  running = await startShell({
    "page.html": `<!doctype html><title>Page</title><style>body { margin: 0 }</style>
      <textarea style="height: 100px">word</textarea><br>
      ${frames}<script>
        globalThis.pressed = [];
        onkeydown = ({ key }) => pressed.push(key);
        onmessage = ({ data }) => pressed.push(data);
      </script>`,
  });
  window = await running.open("page.html", { bounds: { x: 100, y: 80, width: 700, height: 500 } });
  await until(() => window.isFocused());
});
afterAll(() => running.stop());

async function click(selector: string): Promise<void> {
  const place =
    await evaluate(`(({ x, y }) => [screenX + x, screenY + outerHeight - innerHeight + y])(
    document.querySelector("${selector}").getBoundingClientRect())`);
  const [x, y] = (place as [number, number]).map((side) => String(Math.round(side) + 20));
  xdotool("mousemove", x!, y!, "click", "1");
  await until(() => evaluate(`document.activeElement.localName === "${selector}"`));
}

test.each(["textarea", "iframe"])(
  "keys with which a browser opens its tools are the page's alone: %s",
  async (place) => {
    await click(place);
    const before = openWindows();
    const chords = {
      "shift+Escape": "Escape",
      "ctrl+shift+Delete": "Delete",
      "ctrl+shift+c": "C",
      "ctrl+t": "t",
      "alt+shift+r": "R",
      XF86Reload: "BrowserRefresh",
    };
    for (const [chord, key] of Object.entries(chords)) {
      xdotool("key", chord);
      await until(() => evaluate(`pressed.includes("${key}")`));
    }
    // None of them comes at once.
    await delay(500);
    expect(openWindows()).toBe(before);
    const isSame = "document.hasFocus() && innerWidth === 700 && pressed.length > 0";
    expect(await evaluate(isSame)).toBe(true);
    await evaluate("pressed.length = 0");
  },
);

test.each(["us", "ru", "gr"])("text is copied and pasted on any keyboard: %s", async (layout) => {
  await click("textarea");
  await evaluate("document.querySelector('textarea').value = 'word'");
  execFileSync("setxkbmap", [layout]);
  try {
    // The keys of A, C and V, whatever they write.
    const [a, c, v] = ["38", "54", "55"];
    xdotool("key", `ctrl+${a}`, `ctrl+${c}`, "Right", `ctrl+${v}`);
    const value = "document.querySelector('textarea').value";
    await until(async () => (await evaluate(value)) !== "word");
    expect(await evaluate(value)).toBe("wordword");
  } finally {
    execFileSync("setxkbmap", ["us"]);
  }
});

const menuIsOpen = () => evaluate("document.activeElement.localName === 'zundra-layer'");

test("menus act on the field of a frame that had the focus, and give it back", async () => {
  const { clipboard, menus } = running.shell;
  const { contents } = window;
  contents.onContextMenu((at) => {
    void menus.popUp(window, [{ label: "Paste", click: () => contents.paste() }], at);
  });
  menus.setApplicationMenu([{ label: "Edit", submenu: [{ role: "cut" }] }]);
  await clipboard.writeText("leaf");
  await click("iframe");
  xdotool("click", "3");
  await until(menuIsOpen);
  xdotool("key", "Down", "Return");
  await until(() => evaluate("pressed.includes('leaf')"));
  xdotool("key", "y");
  await until(() => evaluate("pressed.includes('leafy')"));
  xdotool("key", "ctrl+a", "F10");
  await until(menuIsOpen);
  xdotool("key", "Down", "Return");
  await expect.poll(() => clipboard.readText()).toBe("leafy");
});
