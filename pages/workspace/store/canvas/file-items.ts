import { mediaKindForPath } from "@zundra/protocol/media-results";
import { isAbsolutePath, isDevicePath, pathBaseName } from "@zundra/protocol/paths";
import type { FilePreview } from "@zundra/protocol/records/files";
import { textOf } from "@zundra/protocol/values";
import type { ArtifactKind, CanvasItem } from "../../facts/artifacts/canvas-item.ts";
import { previewKindForPath } from "../../facts/artifacts/canvas-items.ts";
import { htmlDocumentTitle } from "../../facts/artifacts/document-title.ts";
import { documentFromDiff } from "../../facts/changes/change-diff.ts";
import { type FileChangeResult, fileChangeForPath } from "../../facts/changes/file-changes.ts";
import { isImagePath, parsePathLineRange } from "../../facts/paths/tool-paths.ts";
import { folderOf, normalizeWorkspacePath } from "../../facts/paths/workspace-paths.ts";
import type { OpenChat } from "../snapshot.ts";
import type { OpenFileOptions } from "./open-file-options.ts";

const extensionOf = (name: string) => /\.([^.]*)$/.exec(name)?.[1] ?? "";

/** A file that was asked for, with what the chat knows of it. */
export interface WantedFile {
  path: string;
  /** As the chat names it. */
  asked: string;
  lineRange: CanvasItem["lineRange"];
  change: FileChangeResult | null;
}

/** The file that is meant: agents shorten paths, and add lines to them. */
export function wantedFile(
  given: string,
  chat: OpenChat | undefined,
  { literalPath = false, lineRange }: OpenFileOptions,
): WantedFile {
  const parsed = literalPath ? { path: given } : parsePathLineRange(given);
  const change = fileChangeForPath(chat, parsed.path);
  const isWhole: boolean = isAbsolutePath(parsed.path);
  const isShortened = !isWhole || /(?:^|\/)\.\.\.(?:\/|$)/.test(parsed.path);
  const path =
    (!literalPath && isShortened && change?.path) ||
    (isWhole ? parsed.path : pathIn(chat?.cwd, parsed.path));
  return { path, asked: parsed.path, lineRange: lineRange ?? parsed.lineRange, change };
}

/** Files of the cloud, and what was attached, are known by nothing but their own path. */
function pathIn(cwd: string | null | undefined, path: string): string {
  if (/^zundra-[a-z-]+:/i.test(path)) return path;
  const inside = path.replace(/^(?:\.\/)+/, "");
  return isDevicePath(cwd) ? `${cwd.replace(/\/+$/, "")}/${inside}` : inside;
}

const endOf = (path: string) => normalizeWorkspacePath(path).split("/").slice(-2);

/** Both files, where one of the same name in another folder was opened in place of the one that was asked for. */
export function otherFile(
  asked: string,
  opened: string,
): { asked: string; shown: string } | undefined {
  const [folder, name] = endOf(asked);
  const [wanted, shown] = [endOf(asked).join("/"), endOf(opened).join("/")];
  const isNamed = name !== undefined && !/^\.*$/.test(folder ?? "");
  const isSame = wanted.toLowerCase() === shown.toLowerCase();
  return isNamed && !isSame ? { asked: wanted, shown } : undefined;
}

/** The tab of a file, before anybody has read it. */
export function fileItem(
  { path, lineRange, change }: WantedFile,
  chatId: string,
  options: OpenFileOptions,
  canRead: boolean,
): CanvasItem {
  const { history, title, subtitle, chartType, parentDirectory, imageReadId, turnId } = options;
  const diff = options.diff ?? change?.diff;
  const name = pathBaseName(path) || "Preview";
  const language = (options.language ?? extensionOf(name)).toLowerCase();
  const rebuilt = history === "change" && options.diff ? documentFromDiff(options.diff) : undefined;
  const content = options.content ?? rebuilt ?? "";
  const isOnlyDiff = diff && !content && (history === "change" || !canRead);
  const kind: ArtifactKind = isOnlyDiff
    ? "diff"
    : (mediaKindForPath(path) ?? previewKindForPath(language, content));
  const lines = isImagePath(path) ? undefined : lineRange;
  const place = lines ? `#L${lines.start}-${lines.end ?? ""}` : "";
  const known = { history, subtitle, chartType, parentDirectory, imageReadId, turnId, diff };
  const given = Object.entries(known).filter(([, value]) => value !== undefined);
  return {
    id: `file:${chatId || "local"}:${path}${place}`,
    kind,
    title: title ?? name,
    language,
    content,
    filePath: path,
    ...(chatId && { chatId }),
    ...(lines && { lineRange: lines }),
    ...Object.fromEntries(given),
  };
}

export const mediaKinds: readonly string[] = ["image", "audio", "video"];

/** Whether the item shows a file as it is now: neither as it was, nor what a conversation tells of it. */
export const isFileOfNow = ({ filePath, kind, history, content, size }: CanvasItem): boolean =>
  Boolean(filePath) && !history && !mediaKinds.includes(kind) && (!content || size !== undefined);

/** In characters. What is longer goes with its chat; the rest is there at once when the chat comes back. */
const longestKept = 50_000;

/** The item while another chat is shown. What was read of it may be many megabytes. */
export function withoutLongContent(item: CanvasItem): CanvasItem {
  if (!item.chatId || !isFileOfNow(item)) return item;
  const { content = "", previewContent = "", dataUrl = "", sheets, slides, ...known } = item;
  const length = content.length + previewContent.length + dataUrl.length;
  const isLong = length > longestKept || sheets || slides;
  return { ...(isLong ? known : item), needsReading: true };
}

const ownKinds = ["directory", "xlsx", "docx", "pptx", "pdf", "audio", "video", "image"] as const;

/** The tab with what was read. */
export function readItem(
  item: CanvasItem,
  file: FilePreview,
  chat: OpenChat | undefined,
  { subtitle }: Pick<OpenFileOptions, "subtitle"> = {},
): CanvasItem {
  const { path, name, ext, size, modified } = file;
  const content = "content" in file ? textOf(file.content) : "";
  const kind: ArtifactKind =
    ownKinds.find((own) => own === file.kind) ??
    mediaKindForPath(path) ??
    previewKindForPath(ext || (item.language ?? ""), content);
  const isPage = kind === "html" || kind === "svg";
  const pageTitle = isPage ? htmlDocumentTitle(content, name) : undefined;
  const read: CanvasItem = {
    ...item,
    kind,
    title: pageTitle ?? item.title,
    ...(isPage && { subtitle: subtitle ?? name }),
    language: ext.toLowerCase().replace(/^\./, ""),
    content,
    filePath: path,
    size,
    ...(modified !== undefined && { modified }),
    loading: false,
    ...("truncated" in file && { truncated: file.truncated }),
    ...("previewContent" in file && { previewContent: file.previewContent }),
    ...("dataUrl" in file && { dataUrl: file.dataUrl }),
    ...("sheets" in file && { sheets: file.sheets }),
    ...("slides" in file && { slides: file.slides }),
  };
  return file.kind === "directory" ? folderItem(read, file.entries, chat) : read;
}

function folderItem(
  { diff: _diff, lineRange: _lines, ...item }: CanvasItem,
  entries: CanvasItem["entries"],
  chat: OpenChat | undefined,
): CanvasItem {
  const path = normalizeWorkspacePath(item.filePath ?? "");
  const root = chat?.cwd ? `${normalizeWorkspacePath(chat.cwd)}/` : undefined;
  const above = root && path.startsWith(root) ? folderOf(path).replace(/\/$/, "") : undefined;
  const parentDirectory = item.parentDirectory ?? above;
  return { ...item, entries: entries ?? [], ...(parentDirectory && { parentDirectory }) };
}

/** What is known of a file that can't be read any more. */
export function savedItem(
  item: CanvasItem,
  change: FileChangeResult | null,
  error: string,
): CanvasItem | undefined {
  const { language = "", filePath = "", diff } = item;
  const content = change?.reconstructedContent;
  const saved = { ...item, loading: false, history: "change", error } as const;
  if (content === undefined) return diff ? { ...saved, kind: "diff" } : undefined;
  const kind = previewKindForPath(language, content);
  const name = pathBaseName(filePath);
  const title = kind === "html" || kind === "svg" ? htmlDocumentTitle(content, name) : undefined;
  const isNamed = item.title !== name;
  return { ...saved, kind, content, title: isNamed ? item.title : (title ?? name) };
}
