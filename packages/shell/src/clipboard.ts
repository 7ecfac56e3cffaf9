import type { Companion } from "./browser/companion.ts";
import type { Clipboard } from "./desktop-shell.ts";

/** The browser reads and writes the clipboard, whichever window has the focus, or none. */
export function createClipboard(companion: () => Promise<Companion>): Clipboard {
  return {
    readText: async () => (await companion()).page("readText"),
    writeText: async (text) => (await companion()).page("writeText", text),
    readHtml: async () => (await companion()).page("readHtml"),
    readImage: async () => (await companion()).image("readImage"),
    writeImage: async (png) =>
      (await companion()).page("writeImage", Buffer.from(png).toString("base64")),
  };
}
