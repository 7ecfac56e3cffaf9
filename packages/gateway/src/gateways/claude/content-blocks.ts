import { isRecord } from "@zundra/protocol/values";
import type { GeminiPart } from "../../gemini/content.ts";
import { picturePart } from "../../gemini/pictures.ts";

export type Block = Record<string, unknown>;

/** A message's content as a list of blocks; a plain text is one. */
export function blocksOf(content: unknown): Block[] {
  if (typeof content === "string") return content ? [{ type: "text", text: content }] : [];
  return Array.isArray(content) ? content.filter(isRecord) : [];
}

/** What a user or a tool gives the model to read or look at. */
export function partsOf(blocks: readonly Block[]): GeminiPart[] {
  return blocks.flatMap((block) => partOf(block) ?? []);
}

function partOf(block: Block): GeminiPart | GeminiPart[] | undefined {
  const { type, text, source, title } = block;
  if (type === "text") return typeof text === "string" && text ? { text } : undefined;
  if ((type !== "image" && type !== "document") || !isRecord(source)) {
    return { text: JSON.stringify(block) };
  }
  if (source.type === "base64") return picturePart(source.media_type, source.data);
  if (source.type === "content") return partsOf(blocksOf(source.content));
  const where = typeof source.url === "string" ? source.url : source.data;
  return { text: [title, where].filter((line) => typeof line === "string").join("\n") };
}
