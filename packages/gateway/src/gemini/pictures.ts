import type { GeminiPart } from "./content.ts";

const readable = /^(?:image\/(?:png|jpeg|webp|heic|heif)|application\/pdf)$/;

/** A picture or document, or a note that it can't be read: a request with an unknown type is refused. */
export function picturePart(mimeType: unknown, data: unknown): GeminiPart {
  const type = typeof mimeType === "string" ? mimeType.toLowerCase() : "unknown";
  const known = type === "image/jpg" ? "image/jpeg" : type;
  if (readable.test(known) && typeof data === "string")
    return { inlineData: { mimeType: known, data } };
  return { text: `[A file of the type ${type}, which this model can't read.]` };
}
