import { existsSync, mkdirSync, mkdtempSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { dirname, join } from "node:path";
import { createChromiumShell, type ShellOptions } from "@zundra/shell/chromium-shell";
import type { DesktopShell, ShellWindow, WindowOptions } from "@zundra/shell/desktop-shell";
import { englishWords } from "@zundra/shell/in-page/overlay/labels";
import { pageOf } from "@zundra/shell/windows/shown";
import { copyHostProfile } from "./host-profile.ts";

/** Gives pages the transport itself, as `bridge`, so that a test can use all of it. */
const openBridge = `transport.publish("bridge", transport);`;

export interface RunningShell {
  shell: DesktopShell;
  /** Where the pages are. */
  folder: string;
  /** Opens a window with the page and shows it. */
  open: (page: string, options?: WindowOptions) => Promise<ShellWindow>;
  /** Quits and removes all files. */
  stop: () => Promise<void>;
}

/**
 * Whether tests that don't care use windows that can hold pages of the web: all must pass in both kinds.
 */
export const inHostWindows = process.env.ZUNDRA_TEST_WINDOWS === "host";

/** Starts a shell with these pages, and a profile of its own, on the screen of the test. */
export async function startShell(
  pages: Record<string, string>,
  { profileFolder, ...options }: Partial<ShellOptions> & { profileFolder?: string } = {},
): Promise<RunningShell> {
  const home = mkdtempSync(join(tmpdir(), "zundra-shell-"));
  const folder = join(home, "pages");
  for (const [name, text] of Object.entries(pages)) {
    mkdirSync(dirname(join(folder, name)), { recursive: true });
    writeFileSync(join(folder, name), text);
  }
  let ended: () => void;
  const end = new Promise<void>((resolve) => (ended = resolve));
  const shell = createChromiumShell({
    name: "Zundra Test",
    version: "1.0.0",
    packaged: false,
    resourcesFolder: home,
    command: [process.execPath],
    pageFolders: { pages: folder },
    bridgeScript: openBridge,
    words: () => englishWords,
    webPages: inHostWindows,
    exit: () => ended(),
    ...options,
  });
  const removeFiles = () => {
    try {
      rmSync(home, { recursive: true, force: true, maxRetries: 5 });
    } catch {
      // What is left of a browser that has crashed may still write. Its files go with the run.
    }
  };
  try {
    const folder = profileFolder ?? join(home, "profile");
    if ((options.webPages ?? inHostWindows) && !existsSync(folder)) {
      await prepareHostProfile(folder);
    }
    await shell.application.start({ profileFolder: folder });
  } catch (error) {
    removeFiles();
    throw error;
  }
  return {
    shell,
    folder,
    async open(page, windowOptions = {}) {
      const window = await shell.windows.create(windowOptions);
      await window.contents.loadFile(join(folder, page));
      window.show();
      return window;
    },
    async stop() {
      shell.application.quit();
      await end;
      removeFiles();
    },
  };
}

/** Makes a profile that has windows that can hold pages of the web from its first start on. */
export const prepareHostProfile = (folder: string): Promise<void> =>
  copyHostProfile(folder, (profileFolder) => startShell({}, { profileFolder, webPages: true }));

/** Resolves when the condition holds. A test that waits in vain ends at its own limit. */
export async function until(condition: () => unknown): Promise<void> {
  while (!(await condition())) await new Promise((resolve) => setTimeout(resolve, 10));
}

/** What someone in front of the screen does in a window. */
export function userOf(window: ShellWindow) {
  const { session } = pageOf(window) ?? {};
  if (!session) throw new Error("The window has no page.");
  const mouse = (type: string, x: number, y: number, button: string) =>
    session.send("Input.dispatchMouseEvent", { type, x, y, button, clickCount: 1 });
  return {
    async click(selector: string, button = "left"): Promise<void> {
      const [x, y] = (await window.contents.evaluate(
        `(({ x, y, width, height }) => [x + width / 2, y + height / 2])(
          document.querySelector(${JSON.stringify(selector)}).getBoundingClientRect())`,
      )) as [number, number];
      await mouse("mousePressed", x, y, button);
      await mouse("mouseReleased", x, y, button);
    },
    /** A key without text, such as "Enter" or "Escape". */
    async press(key: string, modifiers: { ctrl?: boolean; shift?: boolean } = {}): Promise<void> {
      const held = (modifiers.ctrl ? 2 : 0) + (modifiers.shift ? 8 : 0);
      await session.send("Input.dispatchKeyEvent", { type: "rawKeyDown", key, modifiers: held });
      await session.send("Input.dispatchKeyEvent", { type: "keyUp", key, modifiers: held });
    },
    type: (text: string) => session.send("Input.insertText", { text }),
    /** The button in the window's frame. */
    closeWindow: () => session.send("Page.close"),
    async takePicture(file: string): Promise<void> {
      const { data } = await session.send<{ data: string }>("Page.captureScreenshot");
      writeFileSync(file, data, "base64");
    },
  };
}
