import {
  normalizeWorkspacePath,
  pathInList,
  previewProjectForPath,
} from "../paths/workspace-paths.ts";
import type { ProjectPreview } from "../paths/workspace-paths.ts";

/** How a file can be shown. */
export type PreviewKind = (typeof kindsByExtension)[number][0] | "json" | "code";

/** The extensions that tell a kind by themselves. */
export const kindsByExtension = [
  ["html", /^x?html?$/],
  ["svg", /^svg$/],
  ["mermaid", /^(?:mermaid|mmd)$/],
  ["markdown", /^(?:md|markdown|mdx)$/],
  ["csv", /^[ct]sv$/],
  ["xlsx", /^xlsx$/],
  ["docx", /^docx$/],
  ["pptx", /^pptx$/],
  ["pdf", /^pdf$/],
  ["audio", /^(?:wav|mp3|ogg|flac|m4a)$/],
  ["video", /^(?:mp4|webm|mov)$/],
  ["image", /^(?:png|jpe?g|gif|webp|bmp|ico|avif)$/],
  ["diff", /^(?:diff|patch)$/],
] as const;

const table = /^\s*(?:\[|\{[^]*"(?:data|rows|items|records|results|series|datasets)"\s*:\s*\[)/;

/** The kind of a file by its extension, and where that doesn't tell by its content. */
export function previewKindForPath(extension: string, content = ""): PreviewKind {
  const name = extension.trim().toLowerCase().replace(/^\./, "");
  const known = kindsByExtension.find(([, pattern]) => pattern.test(name));
  if (known) return known[0];
  if (name === "json") return table.test(content) ? "json" : "code";
  if (name) return "code";
  if (/^\s*(?:<!doctype\s+html|<html[\s>])/i.test(content)) return "html";
  return /^\s*<svg[\s>]/i.test(content) ? "svg" : "code";
}

export type CanvasViewMode = "preview" | "diff" | "code";

/** What of an artifact or tab tells which document it is. */
export interface CanvasTab {
  id: string;
  kind: string;
  filePath?: string | undefined;
  projectRoot?: string | undefined;
  url?: string | undefined;
  subtitle?: string | undefined;
  chatId?: string | undefined;
  /** An earlier state of a file, as opposed to the file itself. */
  history?: string | undefined;
  browserTabId?: string | undefined;
}

const previewedKinds = new Set<string>([
  ...kindsByExtension.map(([kind]) => kind),
  "json",
  "directory",
  "web",
  "project",
]);

export function defaultCanvasViewMode({ kind }: Pick<CanvasTab, "kind">): CanvasViewMode {
  if (kind === "diff") return "diff";
  return previewedKinds.has(kind) ? "preview" : "code";
}

/** The tab that shows the preview of a project. */
export function projectPreviewItem(preview: ProjectPreview, chatId?: string, turnId?: string) {
  return {
    id: `project-preview:${preview.root}`,
    kind: "project" as const,
    title: preview.title,
    projectRoot: preview.root,
    projectEntries: preview.entryPaths,
    ...(chatId && { chatId }),
    ...(turnId && { turnId }),
  };
}

const isSamePath = (one = "", other = "") => pathInList([one], other);

/** Whether two artifacts are one document, so that one tab shows both. */
export function isSameCanvasItem(
  a: CanvasTab | null | undefined,
  b: CanvasTab | null | undefined,
  previews?: readonly ProjectPreview[],
): boolean {
  if (!a || !b) return false;
  if (a.id === b.id) return true;
  if (Boolean(a.history) !== Boolean(b.history)) return false;

  const isCurrent = !a.history && previews;
  return (
    (isCurrent && isSamePath(projectOf(a, previews), projectOf(b, previews))) ||
    isSamePath(filePathOf(a), filePathOf(b)) ||
    (a.kind === "project" && b.kind === "project" && isSamePath(a.projectRoot, b.projectRoot)) ||
    (Boolean(a.url) && a.url === b.url && !isOtherPage(a, b))
  );
}

/** Two tabs may show one address, each with a page of its own. */
const isOtherPage = (a: CanvasTab, b: CanvasTab) =>
  Boolean(a.browserTabId && b.browserTabId && a.browserTabId !== b.browserTabId);

function projectOf(item: CanvasTab, previews: readonly ProjectPreview[]): string | undefined {
  if (item.kind === "project") return item.projectRoot;
  return item.filePath ? previewProjectForPath(previews, item.filePath)?.root : undefined;
}

/** Older tabs of a file carry its path in their id alone: "file:<chat>:<path>:turn:<turn>". */
function filePathOf({ filePath, id }: CanvasTab): string | undefined {
  return filePath || /^file:[^:]*:([^]*?):turn:/.exec(id)?.[1];
}

const maxViewKeyLength = 180;

/** The id of the browser tab in which an artifact is shown. */
export function browserViewKey(item: CanvasTab, chatId?: string | null): string {
  if (item.browserTabId) return item.browserTabId;
  const owner = item.projectRoot
    ? `project:${normalizeWorkspacePath(item.projectRoot)}`
    : `chat:${item.chatId || chatId || "global"}`;
  const webSubtitle = /^https?:\/\//i.test(item.subtitle ?? "") ? item.subtitle : undefined;
  const key = `web:${owner}:${item.url || webSubtitle || item.id}`;
  return key.length > maxViewKeyLength ? `${key.slice(0, 140)}#${hash64(key)}` : key;
}

/** FNV-1a over the character codes, as 16 hexadecimal digits. */
function hash64(text: string): string {
  let hash = 0xcbf29ce484222325n;
  for (let index = 0; index < text.length; index += 1) {
    hash = BigInt.asUintN(64, (hash ^ BigInt(text.charCodeAt(index))) * 0x100000001b3n);
  }
  return hash.toString(16).padStart(16, "0");
}

const maxTabs = 24;

/** The open tabs with `item` among them: in the place of its document, or as the newest. */
export function upsertCanvasTab<Tab extends CanvasTab>(
  tabs: readonly Tab[],
  item: Tab,
  chatId?: string | null,
  previews?: readonly ProjectPreview[],
): Tab[] {
  const scope = item.chatId || chatId;
  const kept = tabs.filter((tab) => !scope || !tab.chatId || tab.chatId === scope);
  const place = kept.findIndex((tab) => isSameCanvasItem(tab, item, previews));
  return place < 0 ? [...kept, item].slice(-maxTabs) : kept.with(place, item);
}
