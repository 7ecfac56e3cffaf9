import { isRecord } from "@zundra/protocol/values";
import { digestOf, readAttachment } from "./media.ts";
import type { MediaResource } from "./records.ts";

/** Bytes, before they are written as text. */
const largestRequest = 40 * 1024 * 1024;

const unavailable = {
  text: "This previously attached media is unavailable or has changed. Ask the user to attach it again if required.",
};

/**
 * Puts files into a request to the model, where the engine only knows their tokens. The engine repeats the whole
 * conversation in each request, so they come again each time.
 */
export async function injectZundraMedia(
  body: Buffer,
  resources: readonly MediaResource[],
): Promise<Buffer> {
  const named = resources.filter(({ token }) => body.includes(token));
  if (named.length === 0) return body;
  const request: unknown = JSON.parse(body.toString());
  const contents = isRecord(request) && Array.isArray(request.contents) ? request.contents : [];
  const inline = new InlineMedia();
  let hasChanged = false;
  for (const content of contents as unknown[]) {
    if (!isRecord(content) || content.role !== "user" || !Array.isArray(content.parts)) continue;
    const parts: unknown[] = [];
    for (const part of content.parts as unknown[]) {
      const text = isRecord(part) && typeof part.text === "string" ? part.text : "";
      const present = named.filter(({ token }) => text.includes(token));
      if (present.length === 0) {
        parts.push(part);
        continue;
      }
      hasChanged = true;
      const plain = present.reduce(
        (rest, { token }) => rest.replaceAll(token, "[attached media]"),
        text,
      );
      parts.push({ ...(part as object), text: plain });
      for (const resource of present) parts.push(await inline.partFor(resource));
    }
    content.parts = parts;
  }
  return hasChanged ? Buffer.from(JSON.stringify(request)) : body;
}

/** The files of one request. */
class InlineMedia {
  #size = 0;

  async partFor({ path, mimeType, sha256 }: MediaResource): Promise<object> {
    try {
      const bytes = await readAttachment(path);
      const fits = this.#size + bytes.length <= largestRequest;
      if (!fits || (await digestOf(bytes)) !== sha256) return unavailable;
      this.#size += bytes.length;
      return { inlineData: { mimeType, data: bytes.toString("base64") } };
    } catch {
      return unavailable;
    }
  }
}
