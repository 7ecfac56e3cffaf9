import type { ReferenceImage } from "@zundra/gateway/generation/image-answer";
import { MediaInputError } from "@zundra/gateway/interactions";
import { GEMINI_IMAGE_MAX_REFERENCES } from "@zundra/gateway/tools/making-tools";
import { rasterMime } from "@zundra/system/raster-mime";
import { isAbsolute } from "node:path";
import type { ToolCall } from "../tool-call.ts";
import { readAuthorized } from "./authorized-media.ts";

/** Bytes. */
const largestReference = 24 * 1024 * 1024;

const words = {
  outside: "Supply reference images from this conversation or its authorized folders.",
  unfit: "Reference images must be regular raster files within the local size limit.",
  exchanged: "The reference changed while validating its scope.",
  changed: "The reference changed while it was being read.",
};

/** Local pictures to work from, in their order. Fails with a sentence for the agent. */
export async function readReferences(
  { lease, signal }: ToolCall,
  given: unknown,
): Promise<ReferenceImage[]> {
  if (given === undefined) return [];
  const { readPath, validateReference } = lease.owner;
  const paths: unknown[] = Array.isArray(given) ? given : [undefined];
  const isUsable = (path: unknown): path is string =>
    typeof path === "string" && path !== "" && (Boolean(readPath) || isAbsolute(path));
  if (paths.length > GEMINI_IMAGE_MAX_REFERENCES || !paths.every(isUsable)) {
    throw new MediaInputError(
      `References must be at most ${GEMINI_IMAGE_MAX_REFERENCES} authorized raster paths.`,
    );
  }
  const images: ReferenceImage[] = [];
  for (const path of paths) {
    const bytes = readPath
      ? (await readPath(path, signal)).bytes
      : await readAuthorized(path, validateReference, {
          signal,
          maximumBytes: largestReference,
          words,
        });
    const type = bytes.length <= largestReference ? rasterMime(bytes) : undefined;
    if (!type) {
      throw new MediaInputError(
        "Reference files must contain supported PNG, JPEG, GIF or WebP raster bytes.",
      );
    }
    const data = Buffer.from(bytes).toString("base64");
    images.push({ type: "image", mime_type: type, data });
  }
  return images;
}
