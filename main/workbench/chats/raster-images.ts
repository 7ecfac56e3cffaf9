import { readCheckedFile } from "@zundra/system/read-file";
import { isRealPath } from "./sdk-transcripts.ts";

const maximumBytes = 25 * 1024 * 1024;

/** Types of images by the ending of their files. */
export const rasterTypes: ReadonlyMap<string, string> = new Map([
  [".png", "image/png"],
  [".jpg", "image/jpeg"],
  [".jpeg", "image/jpeg"],
  [".gif", "image/gif"],
  [".webp", "image/webp"],
]);

/** What the content of each type begins with, in hexadecimal digits. */
const signatures: Record<string, RegExp> = {
  "image/png": /^89504e470d0a1a0a/,
  "image/jpeg": /^ffd8ff/,
  "image/gif": /^474946383[79]61/,
  "image/webp": /^52494646.{8}57454250/,
};

export interface RasterImage {
  bytes: Buffer;
  mimeType: string;
}

/** An image that really is one of its type, in a file that no link leads to; else nothing. */
export function readRasterImage(path: string, mimeType: string): RasterImage | undefined {
  try {
    if (!isRealPath(path)) return undefined;
    const { bytes } = readCheckedFile(path, { maximumBytes, singleLink: true });
    return signatures[mimeType]?.test(bytes.toString("hex", 0, 12))
      ? { bytes, mimeType }
      : undefined;
  } catch {
    return undefined;
  }
}
