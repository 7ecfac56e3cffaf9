import type { Companion } from "./browser/companion.ts";
import type { Images } from "./desktop-shell.ts";

/** The browser reads and writes images, in a process of its own. */
export function createImages(companion: () => Promise<Companion>): Images {
  return {
    async toPng(image) {
      const data = Buffer.from(image.buffer, image.byteOffset, image.byteLength);
      const png = await (await companion()).page("toPng", data.toString("base64"));
      return png ? Buffer.from(png, "base64") : undefined;
    },
  };
}
