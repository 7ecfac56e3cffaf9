import type { Companion } from "./browser/companion.ts";
import type { Images } from "./desktop-shell.ts";

/** The browser reads and writes images, in a process of its own. */
export function createImages(companion: () => Promise<Companion>): Images {
  return {
    async toPng(image) {
      const data = Buffer.from(image.buffer, image.byteOffset, image.byteLength);
      return (await companion()).image("toPng", data.toString("base64"));
    },
  };
}
