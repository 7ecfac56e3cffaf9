import type { PublicWeb } from "@zundra/gateway/research/public-web";
import { UserError } from "@zundra/protocol/user-error";
import { rasterMime } from "@zundra/system/raster-mime";
import type { FileData } from "../workbench/files/previews.ts";

const largestImage = 25 * 1024 * 1024;

export const isWebImage = (path: string): boolean => /^https:\/\//i.test(path);

/** A picture of the web, for a page that can show it but not read it, or that waits for it in vain. */
export async function readWebImage({ read }: PublicWeb, address: string): Promise<FileData> {
  const { bytes, type } = await read(address, {
    maximumBytes: largestImage,
    accept: "image/png,image/jpeg,image/webp,image/gif,image/avif",
  }).catch((cause: unknown) => {
    throw new UserError("error.imageUnavailable", {}, { cause });
  });
  const isAvif = bytes.subarray(4, 12).toString("latin1") === "ftypavif";
  const found = rasterMime(bytes) ?? (isAvif && /^image\/avif\b/i.test(type) && "image/avif");
  if (!found) throw new UserError("error.imageUnavailable");
  return { bytes, type: found };
}
