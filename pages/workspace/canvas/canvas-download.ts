import type { OfficeSheet } from "@zundra/gateway/office-preview/office-preview";
import { pathBaseName } from "@zundra/protocol/paths";
import type { ArtifactKind, CanvasItem } from "../facts/artifacts/canvas-item.ts";

const extensions: Readonly<Partial<Record<ArtifactKind, string>>> = {
  html: "html",
  svg: "svg",
  mermaid: "mmd",
  markdown: "md",
  web: "md",
  "side-question": "md",
  csv: "csv",
  json: "json",
  pdf: "pdf",
  audio: "mp3",
  video: "mp4",
  diff: "diff",
  image: "png",
};

/** "Quarterly report (v2)" of a document becomes "Quarterly-report-v2.md". */
export function downloadName({ kind, title, language, filePath }: CanvasItem): string {
  if ((kind === "audio" || kind === "video") && filePath) return pathBaseName(filePath);
  const name = title.replace(/[^\p{L}\p{N}_.-]+/gu, "-").replace(/^-+|-+$/g, "") || "canvas-item";
  const extension = extensions[kind] ?? (kind === "code" && language ? language : "txt");
  return /\.[a-z]\w{0,7}$/i.test(name) ? name : `${name}.${extension}`;
}

/** Of these the page knows only what it shows, and not the file. */
const previewedOnly: ReadonlySet<ArtifactKind> = new Set(["xlsx", "docx", "pptx"]);

/** Of a workbook the text holds one sheet, and of that so many rows. */
const mostSheetRows = 500;

/** Whether the item's text is all that there is of it. */
export function isTextWhole({ kind, truncated, sheets = [] }: CanvasItem): boolean {
  if (kind !== "xlsx") return !truncated;
  const [sheet, ...others] = sheets as readonly OfficeSheet[];
  return others.length === 0 && !sheet?.truncated && (sheet?.rows.length ?? 0) <= mostSheetRows;
}

/** Whether all of the item is here to be saved: half a file would pass for the whole. */
export function canDownload(item: CanvasItem, canReadMedia: boolean): boolean {
  const { kind, content, dataUrl, filePath, truncated } = item;
  if (kind === "image" || truncated || previewedOnly.has(kind)) return false;
  const isMedia = kind === "audio" || kind === "video";
  return Boolean(content || dataUrl || (isMedia && filePath && canReadMedia));
}

function save(address: string, name: string): void {
  const link = document.createElement("a");
  link.href = address;
  link.download = name;
  link.click();
}

/** `readMedia` fetches sound and films, of which only the player knows otherwise. */
export async function downloadCanvasItem(
  item: CanvasItem,
  readMedia: ((path: string) => Promise<string>) | undefined,
): Promise<void> {
  const { kind, content, previewContent, dataUrl, filePath } = item;
  const text = (kind === "html" && previewContent) || content;
  const name = downloadName(item);
  if (text) {
    const file = new Blob([text], { type: "text/plain;charset=utf-8" });
    const address = URL.createObjectURL(file);
    save(address, name);
    setTimeout(() => URL.revokeObjectURL(address), 1000);
    return;
  }
  const address = dataUrl ?? (filePath && (await readMedia?.(filePath)));
  if (address) save(address, name);
}
