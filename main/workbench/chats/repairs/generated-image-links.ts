import { lstatSync, realpathSync } from "node:fs";
import { dirname, extname, isAbsolute, join } from "node:path";
import { toolBillingLabels } from "@zundra/protocol/agents";
import type { TurnItem, TurnRecord } from "@zundra/protocol/records/turn";
import { ownToolServers } from "@zundra/protocol/tool-names";
import { structuredContentOf } from "@zundra/protocol/tool-results";
import { isRecord } from "@zundra/protocol/values";
import { mediaArtifactDirectoryParts } from "../../../files/runtime-paths.ts";
import { rasterTypes } from "../raster-images.ts";
import { type FindTranscript, isRealPath, nativeStepId, succeeded } from "./sdk-transcripts.ts";

interface SavedImage {
  path: string;
  /** Who made it, as the transcript says. */
  billing: string;
}

const googleApi = toolBillingLabels["google-api"];
const savedImage = new RegExp(
  String.raw`^Image saved to (.+)\. Source: (${googleApi}|${toolBillingLabels["codex-account"]})\.` +
    String.raw`(?: Use a native image/file view tool to inspect the saved image\.)?\r?$`,
  "gm",
);

/** Gives calls that made an image their result back, where it is certain which image each of them made. */
export function linkGeneratedImages(
  root: string,
  chatId: string,
  turn: TurnRecord,
  findTranscript: FindTranscript,
): void {
  const images = turn.items.filter((item) => item.type === "generatedImage" && item.path);
  const folder = images.length > 0 ? mediaFolder(root, chatId, turn.id) : undefined;
  if (!folder) return;

  const claimed = new Set(turn.items.flatMap(resultPaths));
  const calls = new Map<string, { item: TurnItem; image: SavedImage; source: string }[]>();
  for (const item of turn.items) {
    const image = isUnlinkedCall(item) ? findSavedImage(item, findTranscript) : undefined;
    if (!image || dirname(image.path) !== folder || claimed.has(image.path)) continue;
    const source = image.billing === googleApi ? "gemini" : "codex";
    const isShown = images.some(
      (shown) =>
        shown.path === image.path && shown.source === source && shown.billing === image.billing,
    );
    if (!isShown) continue;
    calls.set(image.path, [...(calls.get(image.path) ?? []), { item, image, source }]);
  }
  for (const [call, rival] of calls.values()) {
    if (!call || rival) continue;
    const { item, image, source } = call;
    item.mediaResult = {
      tool: item.tool,
      ...image,
      source,
      mimeType: rasterTypes.get(extname(image.path).toLowerCase()),
      ...sizeOf(image.path),
    };
  }
}

function mediaFolder(root: string, chatId: string, turnId: string): string | undefined {
  try {
    return join(realpathSync(root), ...mediaArtifactDirectoryParts(chatId, turnId));
  } catch {
    return undefined;
  }
}

function resultPaths(item: TurnItem): unknown[] {
  return [item.mediaResult, structuredContentOf(item.result)]
    .filter(isRecord)
    .map(({ path }) => path);
}

function isUnlinkedCall(item: TurnItem): boolean {
  return (
    item.type === "dynamicToolCall" &&
    succeeded(item) &&
    !item.mediaResult &&
    !resultPaths(item).some(Boolean) &&
    (item.tool === "generate_image" || item.tool === "edit_image") &&
    ownToolServers.includes(item.server ?? "")
  );
}

/** The one image that the transcript says the call saved. */
function findSavedImage(item: TurnItem, findTranscript: FindTranscript): SavedImage | undefined {
  const id = nativeStepId(item.id);
  const steps = id ? (findTranscript(id.sessionId)?.steps ?? []) : [];
  const found = new Map<string, SavedImage>();
  for (const { type, status, step_index, content } of steps) {
    if (type !== "MCP_TOOL" || status !== "DONE" || step_index !== id?.index) continue;
    if (typeof content !== "string") continue;
    for (const [, path = "", billing = ""] of content.matchAll(savedImage)) {
      if (isAbsolute(path) && rasterTypes.has(extname(path).toLowerCase())) {
        found.set(`${billing}:${path}`, { path, billing });
      }
    }
  }
  const [image, other] = found.values();
  return other ? undefined : image;
}

function sizeOf(path: string): { size?: number } {
  try {
    const status = lstatSync(path);
    return isRealPath(path) && status.isFile() && status.size > 0 ? { size: status.size } : {};
  } catch {
    return {};
  }
}
