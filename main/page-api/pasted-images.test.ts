import type { DesktopShell } from "@zundra/shell/desktop-shell";
import { expect, test } from "vitest";
import { withReadableImages } from "./pasted-images.ts";

const shell = {
  images: { toPng: async (bytes: Uint8Array) => Buffer.concat([Buffer.from("png of "), bytes]) },
  clipboard: {
    readImage: async () => undefined,
    readHtml: async () => '<p><img alt="" src="data:image/bmp;base64,Yml0cw=="></p>',
  },
  readBlob: async (address: string) => Buffer.from(address),
} as unknown as DesktopShell & { readBlob: (address: string) => Promise<Uint8Array> };

test.each([
  [
    "a picture that pages can't show becomes one that they can",
    { name: "Scan.tiff", mimeType: "image/tiff", blobUrl: "blob:scan" },
    ["Scan.png", "image/png", "png of blob:scan"],
  ],
  [
    "any other stays as it is",
    { name: "Photo.jpg", mimeType: "image/jpeg", dataBase64: "cGhvdG8=" },
    ["Photo.jpg", "image/jpeg", "photo"],
  ],
  [
    "a copied piece of a page gives its picture",
    { fromClipboard: true },
    ["pasted-image.png", "image/png", "png of bits"],
  ],
])("%s", async (_name, item, expected) => {
  const [given] = await withReadableImages([item], shell);
  const { name, mimeType, bytes } = given as { name: string; mimeType: string; bytes: Uint8Array };
  expect([name, mimeType, Buffer.from(bytes).toString()]).toEqual(expected);
});
