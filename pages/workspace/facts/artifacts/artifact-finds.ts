import { parseAddress } from "@zundra/protocol/addresses";
import { isInFlightStatus } from "@zundra/protocol/item-status";
import { mediaKindForPath } from "@zundra/protocol/media-results";
import { isAbsolutePath, pathBaseName } from "@zundra/protocol/paths";
import type { TurnItem } from "@zundra/protocol/records/turn";
import { structuredContentOf } from "@zundra/protocol/tool-results";
import { isRecord, trimmedText } from "@zundra/protocol/values";
import { changeDiffText, changeKind } from "../changes/change-diff.ts";
import { classifyHref } from "../links/link-safety.ts";
import { sourceHostName } from "../links/source-labels.ts";
import { markdownLinks } from "../markdown/markdown-links.ts";
import { isQaPath, resolveChatPath } from "../paths/workspace-paths.ts";
import { parseToolCall } from "../tools/tool-call.ts";
import {
  artifactKindForExtension,
  isSnippetArtifact,
  previewableArtifactKind,
} from "./artifact-kinds.ts";
import type { ArtifactKind, CanvasItem } from "./canvas-item.ts";
import { htmlTitleFromDiff } from "./document-title.ts";
import { codeLanguageLabel } from "./languages.ts";
import { deckTitle, isDeckFileName, isSlideDeckHtml } from "./slide-decks.ts";

/** Something in a turn that may be an artifact; what came before it decides. */
export interface ArtifactFind {
  item: CanvasItem;
  /** Adds to what is known of the same file, in place of being only a mention of it. */
  merges: boolean;
}

/** Where a turn's items were made. */
export interface ArtifactPlace {
  chatId: string;
  turnId: string;
  cwd: string | undefined;
  scope: string | undefined;
}

const nothing: readonly ArtifactFind[] = [];

/** What one item of a turn brought. */
export function artifactFinds(item: TurnItem, place: ArtifactPlace): readonly ArtifactFind[] {
  switch (item.type) {
    case "agentMessage":
      return messageFinds(item, place);
    case "fileChange":
      return isDone(item) ? changeFinds(item, place) : nothing;
    case "generatedImage":
    case "imageGeneration":
      return isDone(item) ? imageFinds(item, place) : nothing;
    case "dynamicToolCall":
    case "mcpToolCall":
      return toolFinds(item, place);
    default:
      return nothing;
  }
}

const isDone = ({ status }: TurnItem) => status === undefined || status === "completed";

const extensionOf = (name: string) => /\.([^.]*)$/.exec(name)?.[1]?.toLowerCase();

const kindOf = (path: string, extension: string): ArtifactKind =>
  mediaKindForPath(path) ?? artifactKindForExtension(extension);

function fileItem(
  path: string,
  { chatId, turnId, cwd }: ArtifactPlace,
  fields: Pick<CanvasItem, "kind"> & Partial<CanvasItem>,
): CanvasItem {
  const name = pathBaseName(path);
  return {
    id: `file:${chatId}:${path}`,
    title: name,
    language: extensionOf(name) ?? "",
    content: "",
    filePath: isAbsolutePath(path) ? path : resolveChatPath(path, cwd),
    chatId,
    turnId,
    ...fields,
  };
}

/** The path to a file that a reader may open. */
function fileTarget(value: unknown): string | undefined {
  const target = typeof value === "string" ? classifyHref(value) : undefined;
  return target?.kind === "file" && !isQaPath(target.value) ? target.value : undefined;
}

const fence = /```([\w+#.-]*)[ \t]*\r?\n([^]*?)(?:```|$)/g;

/**
 * What a text must hold for one of its links to count: to read thousands of answers for their links takes longer
 * than anybody waits.
 */
const worthReading = new RegExp(
  String.raw`\b(?:localhost|127\.0\.0\.1|0\.0\.0\.0)\b|\[::1\]|\.(?:x?html?|svg|mermaid|mmd|md|markdown|mdx|` +
    String.raw`[ct]sv|xlsx|docx|pptx|pdf|wav|mp3|ogg|flac|m4a|mp4|webm|mov|png|jpe?g|gif|webp|bmp|ico|avif)\b`,
  "i",
);

function messageFinds(item: TurnItem, place: ArtifactPlace): readonly ArtifactFind[] {
  const { text = "", phase, status } = item;
  if (phase === "commentary" || !text) return nothing;
  const snippets = text.includes("```") ? snippetFinds(text, item, place) : nothing;
  // While it grows, a text would have to be read anew with each word.
  const hasLinks =
    !isInFlightStatus(status) && /\]\(|\]\[|http/.test(text) && worthReading.test(text);
  const links = hasLinks ? linkFinds(text, place) : nothing;
  return snippets.length + links.length > 0 ? [...snippets, ...links] : nothing;
}

function snippetFinds(text: string, { id }: TurnItem, place: ArtifactPlace): ArtifactFind[] {
  const { chatId, turnId } = place;
  const codes = [...text.matchAll(fence)].map(([, language = "", body = ""]) => ({
    language,
    content: body.replace(/\r?\n$/, ""),
  }));
  return codes
    .filter(({ language, content }) => content.trim() && isSnippetArtifact(language, content))
    .map(({ language, content }, number) => {
      const kind = artifactKindForExtension(language, content);
      const item: CanvasItem = {
        id: `snippet:${chatId}:${id || turnId}:${number + 1}`,
        kind,
        // Named when it is known how many there are in the chat.
        title: "",
        subtitle: codeLanguageLabel(language, kind.toUpperCase()),
        language: language.toLowerCase(),
        content,
        chatId,
        turnId,
      };
      return { item, merges: false };
    });
}

function linkFinds(text: string, place: ArtifactPlace): ArtifactFind[] {
  const links = new Map(markdownLinks(text).map((link) => [link.href, link]));
  return [...links.values()].flatMap(({ href, isImage }) => {
    const target = classifyHref(href);
    if (target.kind === "file") return linkedFile(target.value, place);
    const isLocal = target.kind === "external" && isLoopbackWebAddress(target.value);
    return isLocal && !isImage ? [{ item: webItem(target.value, place), merges: true }] : [];
  });
}

/** An address of this computer, where an agent may have started a server. */
export function isLoopbackWebAddress(address: string): boolean {
  const url = parseAddress(address);
  if (!url || !/^https?:$/.test(url.protocol)) return false;
  const isLocal = ["localhost", "127.0.0.1", "0.0.0.0", "[::1]"].includes(url.hostname);
  return isLocal && !url.pathname.startsWith("/__zundra_read_url__");
}

const webItem = (
  url: string,
  { chatId, turnId }: Pick<ArtifactPlace, "chatId" | "turnId">,
): CanvasItem => ({
  id: `web:${chatId}:${url}`,
  kind: "web",
  title: sourceHostName(url),
  subtitle: url,
  language: "url",
  content: "",
  url,
  chatId,
  turnId,
});

const listedKinds: readonly ArtifactKind[] = ["csv", "audio", "video", "image", "mermaid"];

function linkedFile(target: string, place: ArtifactPlace): ArtifactFind[] {
  const { cwd, scope } = place;
  const isWhole: boolean = isAbsolutePath(target);
  const path =
    !isWhole && cwd ? `${cwd.replace(/\/+$/, "")}/${target.replace(/^(?:\.\/)+/, "")}` : target;
  const extension = extensionOf(pathBaseName(path));
  if (!extension || isQaPath(path) || /(?:^|\/)\.\.\.(?:\/|$)/.test(path)) return [];
  const kind = kindOf(path, extension);
  const isDocument = kind === "markdown" && scope === "scratch";
  if (!previewableArtifactKind(kind) && !listedKinds.includes(kind) && !isDocument) return [];
  const isSlideDeck = kind === "html" && isDeckFileName(path);
  const deck = isSlideDeck && { isSlideDeck, title: deckTitle(pathBaseName(path), path) };
  return [{ item: fileItem(path, place, { kind, ...deck }), merges: false }];
}

function changeFinds(item: TurnItem, place: ArtifactPlace): readonly ArtifactFind[] {
  return (item.changes ?? []).flatMap((change) => {
    const path = trimmedText(change.path);
    const name = pathBaseName(path);
    const extension = extensionOf(name) ?? "";
    const kind = kindOf(path, extension);
    const isMedia = kind === "audio" || kind === "video";
    const isSkipped =
      !path ||
      path.endsWith(".url.json") ||
      isQaPath(path) ||
      kind === "image" ||
      kind === "mermaid" ||
      (isMedia && changeKind(change) === "delete");
    if (isSkipped) return [];

    const diff = changeDiffText(change, item);
    const isPage = kind === "html" || kind === "svg";
    const pageTitle = isPage ? htmlTitleFromDiff(diff, name) : undefined;
    const isSlideDeck = kind === "html" && isSlideDeckHtml(diff, path);
    const title = isSlideDeck ? deckTitle(pageTitle ?? name, name) : (pageTitle ?? name);
    const fields = {
      kind: kind === "code" && diff ? ("diff" as const) : kind,
      title,
      ...(isSlideDeck && { isSlideDeck }),
      ...((pageTitle || isSlideDeck) && { subtitle: name }),
      ...(diff && { diff }),
    };
    return [{ item: fileItem(path, place, fields), merges: true }];
  });
}

function imageFinds(item: TurnItem, place: ArtifactPlace): readonly ArtifactFind[] {
  const { path, result } = item;
  const { imagePath } = item as { imagePath?: unknown };
  const target = fileTarget(path ?? imagePath ?? (isRecord(result) ? result.path : undefined));
  const isImage = target && artifactKindForExtension(extensionOf(target) ?? "") === "image";
  return isImage ? [{ item: fileItem(target, place, { kind: "image" }), merges: false }] : nothing;
}

const speechTool = /(?:^|[.:/_-])(?:generate_podcast|generate_speech|text_to_speech)$/i;
const chartTool = /(?:^|[.:/_-])(?:render_chart|render_dashboard)$/i;

function toolFinds(item: TurnItem, place: ArtifactPlace): readonly ArtifactFind[] {
  const result = isRecord(item.mediaResult) ? item.mediaResult : structuredContentOf(item.result);
  const { status = "" } = item;
  if (!result || status === "failed" || status === "declined") return nothing;
  const tool = item.tool ?? item.name ?? "";
  const speech = speechTool.test(tool) && status !== "inProgress" && speechItem(result, place);
  const chart = status !== "interrupted" && chartItem(item, tool, result, place);
  return [speech, chart].flatMap((found) => (found ? [{ item: found, merges: true }] : []));
}

type Fields = Readonly<Record<string, unknown>>;

function speechItem(result: Fields, place: ArtifactPlace): CanvasItem | undefined {
  const path = fileTarget(result.audioPath ?? result.path);
  if (!path || mediaKindForPath(path) !== "audio") return undefined;
  const title = trimmedText(result.title);
  return fileItem(path, place, {
    kind: "audio",
    ...(title && { title, subtitle: pathBaseName(path) }),
  });
}

/** What draws a chart; the canvas knows charts by these texts, too. */
export const chartSubtitles = {
  echarts: "Tailwind CSS · ECharts",
  chartjs: "Tailwind CSS · Chart.js",
  other: "Tailwind CSS · Interactive HTML",
} as const;

function chartSubtitle(html: string): string {
  if (/\becharts\b/i.test(html)) return chartSubtitles.echarts;
  return /\bchart\b|zundra-chart-spec/i.test(html) ? chartSubtitles.chartjs : chartSubtitles.other;
}

function chartItem(
  item: TurnItem,
  tool: string,
  result: Fields,
  place: ArtifactPlace,
): CanvasItem | undefined {
  const specs = [result.spec, result.chartSpec].filter(isRecord);
  const isChart =
    result.kind === "chartjs" ||
    result.kind === "interactive_chart" ||
    chartTool.test(tool) ||
    specs.some(({ datasets }) => Array.isArray(datasets));
  const path = trimmedText(result.htmlPath);
  const content = typeof result.html === "string" ? result.html : "";
  if (!isChart || (!path && !content)) return undefined;

  const titles = [...specs, parseToolCall(item).args].map(({ title }) => trimmedText(title));
  const fields = {
    kind: "html" as const,
    title: titles.find(Boolean) ?? "Interactive Chart Dashboard",
    subtitle: chartSubtitle(content),
    language: "html",
    content,
  };
  const { chatId, turnId } = place;
  if (path) return fileItem(path, place, fields);
  return { id: `chart:${chatId}:${item.id || turnId}`, ...fields, chatId, turnId };
}
