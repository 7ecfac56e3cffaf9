import { readCheckedFile } from "@zundra/system/read-file";
import { rasterMime } from "../../files/raster-mime.ts";
import { isRealPath } from "./repairs/sdk-transcripts.ts";

const maximumBytes = 25 * 1024 * 1024;

/** Types of images by the ending of their files. */
export const rasterTypes: ReadonlyMap<string, string> = new Map([
  [".png", "image/png"],
  [".jpg", "image/jpeg"],
  [".jpeg", "image/jpeg"],
  [".gif", "image/gif"],
  [".webp", "image/webp"],
]);

export interface RasterImage {
  bytes: Buffer;
  mimeType: string;
}

/** An image that really is one of its type, in a file that no link leads to; else nothing. */
export function readRasterImage(path: string, mimeType: string): RasterImage | undefined {
  try {
    if (!isRealPath(path)) return undefined;
    const { bytes } = readCheckedFile(path, { maximumBytes, singleLink: true });
    return rasterMime(bytes) === mimeType ? { bytes, mimeType } : undefined;
  } catch {
    return undefined;
  }
}
