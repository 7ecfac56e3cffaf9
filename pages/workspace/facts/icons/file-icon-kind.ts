import type { FileKind } from "./icon-drawings.ts";

const extensions: Readonly<Record<FileKind, string>> = {
  html: "html htm xhtml",
  slides: "pptx ppt key",
  css: "css less",
  scss: "scss sass",
  js: "js mjs cjs",
  ts: "ts mts cts",
  react: "jsx tsx",
  py: "py pyw ipynb",
  json: "json jsonc yaml yml toml env",
  md: "md mdx markdown",
  sheet: "xlsx xls csv tsv",
  doc: "docx doc rtf txt",
  pdf: "pdf",
  svg: "svg mmd mermaid",
  image: "png jpg jpeg webp gif bmp ico avif",
  audio: "mp3 wav ogg flac m4a",
  video: "mp4 webm mov",
  archive: "zip tar gz tgz bz2 xz 7z rar dmg pkg",
  sql: "sql db sqlite",
  sh: "sh zsh bash fish",
  rs: "rs",
  go: "go",
  code: "",
};

const kindByExtension = new Map(
  Object.entries(extensions).flatMap(([kind, list]) =>
    list.split(" ").map((extension) => [extension, kind as FileKind] as const),
  ),
);

/** What a caller may know of a file whose name says nothing. */
const kindByHint = new Map<string, FileKind>([
  ["html", "html"],
  ["svg", "svg"],
  ["mermaid", "svg"],
  ["markdown", "md"],
  ["csv", "sheet"],
  ["xlsx", "sheet"],
  ["json", "json"],
  ["pptx", "slides"],
  ["slides", "slides"],
  ["docx", "doc"],
  ["pdf", "pdf"],
  ["audio", "audio"],
  ["video", "video"],
  ["image", "image"],
]);

/** Names that people give to presentations. */
export const deckName =
  /(?:^|[-_. ])(?:slides?|deck|presentation|pitch[-_]?deck|keynote)(?:$|[-_. ])/i;

/** The kind of a file by its name, and by the hint where the name doesn't tell. */
export function fileIconKind(path: string, hint = ""): FileKind {
  const name = path.trim().split(/[/\\]/).findLast(Boolean) ?? "";
  const dot = name.lastIndexOf(".");
  const extension = dot < 0 ? "" : name.slice(dot + 1).toLowerCase();
  const kind = (extension && kindByExtension.get(extension)) || undefined;
  if (kind !== "html") return kind ?? kindByHint.get(hint) ?? "code";
  const isDeck = hint === "slides" || hint === "pptx" || deckName.test(name.slice(0, dot));
  return isDeck ? "slides" : "html";
}
