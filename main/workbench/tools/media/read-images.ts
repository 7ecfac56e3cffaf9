import { MediaInputError } from "@zundra/gateway/interactions";
import { readImagePaths } from "@zundra/gateway/tools/images";
import type { ToolCallResult } from "@zundra/protocol/tool-results";
import { isRecord, textOf } from "@zundra/protocol/values";
import type { ToolCall, ToolHandler } from "../tool-call.ts";
import { readOwnedFile } from "./authorized-media.ts";

/** Puts local pictures before the calling model itself. */
export const readImages: ToolHandler = async (call) => {
  const result = await readLocalImages(call, call.args.paths);
  call.publish(result.structuredContent ?? {});
  return result;
};

/** Reads pictures for the agent, which gets them with the answer unless it took them already. */
export async function readLocalImages(call: ToolCall, paths: unknown): Promise<ToolCallResult> {
  const { lease, signal, options } = call;
  const result = await readImagePaths(paths, {
    signal,
    read: (path) => readOwnedFile(lease.owner, path, signal),
    inputError: (message) => new MediaInputError(message),
    readError: (error) =>
      error instanceof MediaInputError ? error.message : "This image could not be read or decoded.",
  });
  const items = result.structuredContent?.items;
  const labels = (Array.isArray(items) ? items : [])
    .filter((item) => isRecord(item) && item.status === "completed")
    .map((item: Record<string, unknown>) => textOf(item.title));
  const images = result.content
    .filter((part) => part.type === "image")
    .map(({ data, mimeType }, index) => ({ data, mimeType, label: labels[index] ?? "" }));
  const asked = Array.isArray(paths) ? paths.map(textOf) : [];
  const isTaken =
    images.length > 0 && (await options.onReadImages?.(lease.owner, asked, images)) === true;
  if (!isTaken) return result;
  return { ...result, content: result.content.filter(({ type }) => type === "text") };
}
