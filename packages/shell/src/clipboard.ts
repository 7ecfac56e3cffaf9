import type { Companion } from "./browser/companion.ts";
import type { Clipboard } from "./desktop-shell.ts";

/** The browser reads and writes the clipboard, whichever window has the focus, or none. */
export function createClipboard(companion: () => Promise<Companion>): Clipboard {
  return {
    readText: async () => (await companion()).page("readText"),
    writeText: async (text) => (await companion()).page("writeText", text),
    readHtml: async () => (await companion()).page("readHtml"),
    async readImage() {
      const png = await (await companion()).page("readImage");
      return png ? Buffer.from(png, "base64") : undefined;
    },
    writeImage: async (png) =>
      (await companion()).page("writeImage", Buffer.from(png).toString("base64")),
  };
}
