import { existsSync } from "node:fs";
import { dirname } from "node:path";
import { pathToFileURL } from "node:url";
import type { Companion } from "../browser/companion.ts";
import type { SystemServices } from "../desktop-shell.ts";
import { runTool } from "./run.ts";

interface Tool {
  file: string;
  args: (target: string) => string[];
}

/** What opens an address or a path as the user has set it up. */
const openers: Partial<Record<NodeJS.Platform, Tool>> = {
  darwin: { file: "open", args: (target) => [target] },
  win32: { file: "rundll32.exe", args: (target) => ["url.dll,FileProtocolHandler", target] },
};
const linuxOpener: Tool = { file: "xdg-open", args: (target) => [target] };

async function reveal(path: string, platform: NodeJS.Platform): Promise<void> {
  if (platform === "darwin") await runTool("open", ["-R", path]);
  else if (platform === "win32") {
    await runTool("explorer.exe", [`/select,"${path}"`], { isQuoted: true });
  } else {
    const address = pathToFileURL(path).href;
    const fileManager = "org.freedesktop.FileManager1";
    await runTool("dbus-send", [
      "--session",
      "--print-reply",
      `--dest=${fileManager}`,
      "/org/freedesktop/FileManager1",
      `${fileManager}.ShowItems`,
      `array:string:${address}`,
      "string:",
    ]).catch(() => runTool(linuxOpener.file, linuxOpener.args(dirname(path))));
  }
}

/**
 * Opens an address in an installed browser as the user's own, with their profile. The system's way
 * fails where no browser is set up, and for root, whom Chromium serves only without its sandbox.
 */
export const openInBrowser = (browser: string, address: string) =>
  runTool(browser, process.getuid?.() === 0 ? ["--no-sandbox", address] : [address]);

export function createSystemServices(
  companion: () => Promise<Companion>,
  browser: () => string,
  platform = process.platform,
): SystemServices {
  const opener = openers[platform] ?? linuxOpener;
  const open = (target: string) => runTool(opener.file, opener.args(target));
  const notOpened = "No program on this computer could open it.";
  let holders = 0;
  const keepAwake = async (awake: boolean) => (await companion()).worker("keepAwake", awake);

  return {
    async openAddress(address) {
      // Only an address with a scheme can't be taken for an option or a path.
      const { href, protocol } = new URL(address);
      try {
        if (/^https?:$/.test(protocol))
          await open(href).catch(() => openInBrowser(browser(), href));
        else await open(href);
      } catch (error) {
        throw new Error(notOpened, { cause: error });
      }
    },
    async openPath(path) {
      if (!existsSync(path)) return `${path} doesn't exist.`;
      return open(path).then(
        () => "",
        () => notOpened,
      );
    },
    revealFile: (path) => void reveal(path, platform).catch(() => {}),
    async holdAwake() {
      await keepAwake(true);
      holders += 1;
      let isHeld = true;
      return () => {
        if (!isHeld) return;
        isHeld = false;
        holders -= 1;
        // A browser that has ended holds nothing.
        if (holders === 0) keepAwake(false).catch(() => {});
      };
    },
    // No window of a browser has an icon of its own in the dock.
    setDockIcon: () => {},
  };
}
