import type { AttachmentItem } from "@zundra/protocol/records/attachment";
import { isRecord } from "@zundra/protocol/values";
import type { DesktopShell } from "@zundra/shell/desktop-shell";
import { readAtMost } from "../network/read-at-most.ts";
import type { GivenData, GivenItem } from "../workbench/files/attachments.ts";

const shownTypes = ["image/png", "image/jpeg", "image/jpg", "image/gif", "image/webp"];
const fetchMs = 8000;
const largestImage = 25 * 1024 * 1024;
const imageInHtml = /<img\b[^>]{0,4000}?\ssrc\s*=\s*(?:"([^"]*)"|'([^']*)'|([^\s"'>]+))/i;

interface Surroundings extends Pick<DesktopShell, "clipboard" | "images"> {
  /** Reads what the page keeps under a `blob:` address. */
  readBlob: (address: string) => Promise<Uint8Array>;
}

/** What a page wants to attach, with pictures in a form that agents and pages can show. */
export async function withReadableImages(
  items: readonly AttachmentItem[],
  shell: Surroundings,
): Promise<GivenItem[]> {
  const readable: GivenItem[] = [];
  for (const item of items) {
    const found = await readableItem(item, shell);
    if (found !== undefined) readable.push(found);
  }
  return readable;
}

async function readableItem(
  item: AttachmentItem,
  shell: Surroundings,
): Promise<GivenItem | undefined> {
  if (typeof item === "string") return item;
  if (!isRecord(item)) return undefined;
  const { path, name, mimeType, dataBase64, blobUrl, fromClipboard, html } = item;
  if (dataBase64 || blobUrl) {
    const bytes = blobUrl ? await shell.readBlob(blobUrl) : bytesOf(dataBase64 ?? "");
    return asPngIfNeeded({ bytes, ...(name && { name }), ...(mimeType && { mimeType }) }, shell);
  }
  if (fromClipboard || html) {
    return copiedImage({ fromClipboard, html }, shell).catch(() => undefined);
  }
  return path ? item : undefined;
}

async function asPngIfNeeded(item: GivenData, { images }: Surroundings): Promise<GivenData> {
  const type = item.mimeType?.toLowerCase() ?? "";
  if (!type.startsWith("image/") || shownTypes.includes(type)) return item;
  const png = await images.toPng(item.bytes).catch(() => undefined);
  if (!png?.length) return item;
  const name = (item.name ?? "pasted-image.png").replace(/\.[a-z\d]+$/i, "");
  return pngItem(png, `${name}.png`);
}

/** What was dropped has nothing to do with the clipboard, where something secret may lie. */
async function copiedImage(
  { fromClipboard, html: given }: { fromClipboard?: boolean; html?: string },
  shell: Surroundings,
): Promise<GivenData | undefined> {
  const image = fromClipboard ? await shell.clipboard.readImage() : undefined;
  if (image?.length) return pngItem(image);
  const html = given ?? (await shell.clipboard.readHtml());
  const found = imageInHtml.exec(html);
  const source = (found?.[1] ?? found?.[2] ?? found?.[3] ?? "").replace(/&amp;/gi, "&").trim();
  if (/^data:image\//i.test(source)) return fromDataAddress(source, shell);
  return /^https?:\/\//i.test(source) ? fromWeb(source, shell) : undefined;
}

async function fromDataAddress(
  source: string,
  { images }: Surroundings,
): Promise<GivenData | undefined> {
  const [, type = "", data = ""] = /^data:(image\/[\w.+-]+);base64,(.*)$/is.exec(source) ?? [];
  if (!data) return undefined;
  const bytes = bytesOf(data);
  const png = await images.toPng(bytes).catch(() => undefined);
  if (png && png.length > 0) return pngItem(png);
  return { name: "pasted-image.png", mimeType: type.toLowerCase(), bytes };
}

async function fromWeb(address: string, { images }: Surroundings): Promise<GivenData | undefined> {
  const response = await fetch(address, { signal: AbortSignal.timeout(fetchMs) });
  const bytes = response.ok ? await readAtMost(response, largestImage) : undefined;
  if (!bytes?.length) return undefined;
  const type = response.headers.get("content-type")?.split(";")[0]?.trim().toLowerCase() ?? "";
  if (shownTypes.includes(type)) {
    return { name: "pasted-image", mimeType: type, bytes };
  }
  const png = await images.toPng(bytes);
  return png?.length ? pngItem(png) : undefined;
}

const bytesOf = (data: string) => Buffer.from(data.replace(/^data:[^,]*,/i, ""), "base64");

const pngItem = (bytes: Uint8Array, name = "pasted-image.png"): GivenData => ({
  name,
  mimeType: "image/png",
  bytes,
});
