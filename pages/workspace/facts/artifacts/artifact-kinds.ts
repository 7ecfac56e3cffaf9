import { decodeEntities } from "@zundra/protocol/html-entities";
import { textStart } from "@zundra/protocol/values";
import type { IconName } from "../icons/icon-drawings.ts";
import type { ArtifactKind, CanvasItem } from "./canvas-item.ts";
import { kindsByExtension } from "./canvas-items.ts";
import { codeLanguageLabel } from "./languages.ts";

/** How an artifact shows itself, and what is made of it where a chat is summed up. */
interface KindFacts {
  icon: IconName;
  /** Of one that has no name of its own; nothing: its language. */
  title?: (number: number) => string;
  /** The canvas has more to show than its text. */
  isCanvas?: true;
  isPreview?: true;
  isDocument?: true;
}

const shown = { isCanvas: true, isPreview: true } as const;
const document = { ...shown, isDocument: true } as const;

const kinds: Readonly<Record<ArtifactKind, KindFacts>> = {
  html: { icon: "globe", title: (number) => `HTML Preview ${number}`, ...document },
  svg: { icon: "image", title: (number) => `SVG Graphic ${number}`, ...document },
  mermaid: { icon: "chart", title: (number) => `Mermaid Diagram ${number}`, ...shown },
  markdown: { icon: "file", title: (number) => `Document ${number}`, ...shown },
  csv: { icon: "grid", title: (number) => `Data Table ${number}.csv`, ...shown },
  json: { icon: "grid", title: (number) => `Data Grid ${number}.json`, ...shown },
  xlsx: { icon: "grid", ...document },
  docx: { icon: "file", ...document },
  pptx: { icon: "slides", ...document },
  pdf: { icon: "file", ...document },
  audio: { icon: "audio", ...shown },
  video: { icon: "film", ...shown },
  image: { icon: "image", ...shown },
  diff: { icon: "fileDiff", title: (number) => `Patch ${number}.diff` },
  code: { icon: "code" },
  web: { icon: "globe", title: (number) => `Web Page ${number}`, isCanvas: true },
  directory: { icon: "folder", isCanvas: true },
  project: { icon: "window", isCanvas: true },
  "side-question": { icon: "message", isCanvas: true },
  schedule: { icon: "clock", isCanvas: true },
};

export const isCanvasKind = (kind: ArtifactKind): boolean => kinds[kind].isCanvas === true;
export const isPreviewKind = (kind: ArtifactKind): boolean => kinds[kind].isPreview === true;
/** Documents come before the files that belong to them. */
export const previewableArtifactKind = (kind: ArtifactKind): boolean =>
  kinds[kind].isDocument === true;

/** Something that the user may have wanted, as opposed to a file that was needed for it. */
export const isDeliverable = ({ kind }: Pick<CanvasItem, "kind">): boolean =>
  isPreviewKind(kind) || ["project", "web", "side-question", "schedule"].includes(kind);

export const artifactIcon = (kind: ArtifactKind): IconName => kinds[kind].icon;

export function artifactItemIcon({ kind, isSlideDeck, filePath = "" }: CanvasItem): IconName {
  if (isSlideDeck) return "slides";
  const isChangedFile = kind === "diff" && !/\.(?:diff|patch)$/i.test(filePath);
  return artifactIcon(isChangedFile ? "code" : kind);
}

const listOfRows = /"(?:data|rows|items|records|results)"\s*:\s*\[/;

function holdsRows(json: string): boolean {
  if (json.startsWith("{")) return listOfRows.test(json);
  const row = json.startsWith("[") ? json.indexOf("{") : -1;
  return row > 0 && json.includes("}", row);
}

/** The kind of a text by its language or extension, and where that doesn't tell by the text itself. */
export function artifactKindForExtension(extension: string, content = ""): ArtifactKind {
  const name = extension.trim().toLowerCase().replace(/^\./, "");
  const known = kindsByExtension.find(([, pattern]) => pattern.test(name));
  if (known) return known[0];
  const text = content.trim();
  if (name === "json") return holdsRows(text) ? "json" : "code";
  if (name && name !== "xml") return "code";
  if (/^(?:<!doctype\s+html|<html[\s>])/i.test(text)) return "html";
  return /^<svg[\s>]/i.test(text) && /<\/svg>$/i.test(text) ? "svg" : "code";
}

/** A code in an answer that is worth a place of its own. Diagrams are drawn where they stand. */
export function isSnippetArtifact(language: string, content: string): boolean {
  const kind = artifactKindForExtension(language, content);
  return isCanvasKind(kind) && kind !== "mermaid";
}

const maxTitleLength = 48;

/** How a text is called that has no file. */
export function artifactTitle(
  kind: ArtifactKind,
  language: string,
  content: string,
  number = 1,
): string {
  const own = textStart(ownTitle(kind, content), maxTitleLength).trim();
  if (own) return own;
  const usual = kinds[kind].title?.(number);
  return usual ?? `${codeLanguageLabel(language, "Code")} Snippet ${number}`;
}

const titleElement = /<title(?:\s[^<>]*)?>([^<]*)<\/title/i;
const heading = /<h1(?:\s[^<>]*)?>([^<]*)<\/h1/i;

function ownTitle(kind: ArtifactKind, content: string): string {
  const isPage = kind === "html";
  const found = isPage
    ? (titleElement.exec(content) ?? heading.exec(content))
    : kind === "markdown" && /^#[ \t]+(.*)$/m.exec(content);
  return found ? decodeEntities(found[1] ?? "").trim() : "";
}
