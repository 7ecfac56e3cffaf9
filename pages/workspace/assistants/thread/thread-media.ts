import { pathBaseName } from "@zundra/protocol/paths";
import type { ChatAttachment } from "@zundra/protocol/records/attachment";
import type { ChatRecord } from "@zundra/protocol/records/chat";
import type { TurnItem, TurnRecord } from "@zundra/protocol/records/turn";
import { isRecord } from "@zundra/protocol/values";
import { mediaResultOf, recordsIn } from "../../chat/activity/media/media-result.ts";
import type { CanvasItem } from "../../facts/artifacts/canvas-item.ts";
import { extractChatArtifacts } from "../../facts/artifacts/chat-artifacts.ts";
import type { IconName } from "../../facts/icons/icon-drawings.ts";
import { firstText } from "../../facts/tools/tool-call.ts";

/** Something that was shared in a thread, by whichever side. */
export interface ThreadMedia {
  key: string;
  turnId: string;
  name: string;
  icon: IconName;
  time: string;
}

type Found = Omit<ThreadMedia, "key" | "turnId" | "time"> & {
  path?: string | undefined;
  key?: string;
  time?: string;
};

const imageTypes = new Set(["imageView", "generatedImage", "imageGeneration"]);
const toolTypes = new Set(["mcpToolCall", "dynamicToolCall"]);
const mediaTools = /image|chart|dashboard|podcast|search_video|search_audio/i;

/** Whether a turn belongs to "Media & files". */
export const turnHasMedia = ({ items }: Pick<TurnRecord, "items">): boolean =>
  items.some(({ type, attachments = [], tool, name = "" }) => {
    if (type === "userMessage") return attachments.length > 0;
    if (toolTypes.has(type)) return mediaTools.test(tool ?? name);
    return type === "fileChange" || imageTypes.has(type);
  });

const isAudio = (path: string) => /\.(?:mp3|wav|m4a|aac|ogg|flac)$/i.test(path);
const isFilm = (path: string) => /\.(?:mp4|mov|webm|mkv)$/i.test(path);
const isImage = (path: string) => /\.(?:png|jpe?g|webp|gif|svg)$/i.test(path);

function iconOf({ kind, name }: Pick<ChatAttachment, "kind" | "name">): IconName {
  if (kind === "image") return "image";
  if (isAudio(name)) return "audio";
  return isFilm(name) ? "film" : "file";
}

const attachedIn = ({ attachments = [] }: TurnItem, turn: TurnRecord): Found[] =>
  attachments.map(({ name, path, kind }) => ({
    name,
    path,
    icon: iconOf({ kind, name }),
    time: turn.startedAt,
  }));

function generatedImage(item: TurnItem): Found {
  const { result } = item;
  const path = firstText([
    item.path,
    "imagePath" in item ? item.imagePath : undefined,
    isRecord(result) ? result.path : undefined,
  ]);
  return { name: item.title || pathBaseName(path), path, icon: "image" };
}

const undone = new Set(["failed", "declined", "interrupted"]);
const charts = new Set<unknown>(["chartjs", "interactive_chart"]);

function madeByTool(item: TurnItem): Found[] {
  const media = undone.has(item.status ?? "") ? undefined : mediaResultOf(item);
  if (!media) return [];
  const images = recordsIn(media.images).map((image): Found => {
    const path = firstText([image.path, image.url]);
    return { name: firstText([image.title]) || pathBaseName(path), path, icon: "image" };
  });
  const { audioPath, videoPath, htmlPath } = media;
  const path = firstText([media.path, media.imagePath, audioPath, videoPath, htmlPath]);
  if (!path) return images;
  const titles = [media, media.spec, media.chartSpec].filter(isRecord).map(({ title }) => title);
  const name = firstText(titles) || pathBaseName(path);
  return [...images, { name, path, icon: madeIcon(media, path) }];
}

function madeIcon(media: Record<string, unknown>, path: string): IconName {
  if (media.imageOperation || isImage(path)) return "image";
  if (media.audioPath || isAudio(path)) return "audio";
  if (media.videoPath || isFilm(path)) return "film";
  return charts.has(media.kind) || media.htmlPath ? "chart" : "file";
}

function foundIn(turn: TurnRecord): Found[] {
  return turn.items.flatMap((item) => {
    if (item.type === "userMessage") return attachedIn(item, turn);
    if (item.type === "generatedImage" || item.type === "imageGeneration") {
      return [generatedImage(item)];
    }
    return toolTypes.has(item.type) ? madeByTool(item) : [];
  });
}

const artifactIcons: Partial<Record<CanvasItem["kind"], IconName>> = {
  image: "image",
  svg: "image",
  audio: "audio",
  video: "film",
};

function artifactIcon({ kind, title, subtitle = "" }: CanvasItem): IconName {
  const isChart = kind === "html" && /chart|dashboard/i.test(`${title} ${subtitle}`);
  return isChart ? "chart" : (artifactIcons[kind] ?? "file");
}

const timeOf = (turn: TurnRecord) => turn.completedAt ?? turn.startedAt;

/** All that was shared in a thread, each thing once; the newest comes first. */
export function threadMedia(
  chat: Pick<ChatRecord, "id" | "cwd" | "turns">,
  /** For what has no name of its own. */
  fileName: string,
): ThreadMedia[] {
  const media = new Map<string, ThreadMedia>();
  const add = (turn: TurnRecord, { path, key, time = timeOf(turn), ...found }: Found) => {
    const name = found.name.trim();
    const known = (path ? `path:${path}` : (key ?? `${turn.id}:${name}`)).toLowerCase();
    if (!name || media.has(known)) return;
    media.set(known, { ...found, key: known, name, turnId: turn.id, time });
  };
  for (const turn of chat.turns) for (const found of foundIn(turn)) add(turn, found);

  const turns = new Map(chat.turns.map((turn) => [turn.id, turn]));
  for (const item of extractChatArtifacts(chat)) {
    const turn = turns.get(item.turnId ?? "");
    if (!turn || item.id.startsWith("snippet:") || item.kind === "web") continue;
    const name = item.title || pathBaseName(item.filePath ?? "") || fileName;
    add(turn, { name, icon: artifactIcon(item), path: item.filePath, key: `canvas:${item.id}` });
  }
  return [...media.values()].toReversed();
}
