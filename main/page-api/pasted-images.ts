import type { AttachmentItem } from "@zundra/protocol/records/attachment";
import { isRecord } from "@zundra/protocol/values";
import type { DesktopShell } from "@zundra/shell/desktop-shell";

const shownTypes = ["image/png", "image/jpeg", "image/jpg", "image/gif", "image/webp"];
const fetchMs = 8000;
const largestImage = 25 * 1024 * 1024;
const imageInHtml = /<img\b[^>]{0,4000}?\ssrc\s*=\s*(?:"([^"]*)"|'([^']*)'|([^\s"'>]+))/i;

type Shell = Pick<DesktopShell, "clipboard" | "images">;
type Data = Exclude<AttachmentItem, string>;

/** What a page wants to attach, with pictures in a form that agents and pages can show. */
export async function withReadableImages(
  items: readonly AttachmentItem[],
  shell: Shell,
): Promise<AttachmentItem[]> {
  const readable: AttachmentItem[] = [];
  for (const item of items) {
    const found = await readableItem(item, shell).catch(() => undefined);
    if (found !== undefined) readable.push(found);
  }
  return readable;
}

async function readableItem(
  item: AttachmentItem,
  shell: Shell,
): Promise<AttachmentItem | undefined> {
  if (typeof item === "string") return item;
  if (!isRecord(item)) return undefined;
  const { path, dataBase64, fromClipboard, html } = item;
  if (dataBase64) return asPngIfNeeded(item, dataBase64, shell);
  if (fromClipboard) return fromCopied(html, shell);
  return path ? item : undefined;
}

async function asPngIfNeeded(item: Data, data: string, { images }: Shell): Promise<Data> {
  const type = item.mimeType?.toLowerCase() ?? "";
  if (!type.startsWith("image/") || shownTypes.includes(type)) return item;
  const png = await images.toPng(bytesOf(data)).catch(() => undefined);
  if (!png?.length) return item;
  const name = (item.name ?? "pasted-image.png").replace(/\.[a-z\d]+$/i, "");
  return pngItem(png, `${name}.png`);
}

async function fromCopied(given: string | undefined, shell: Shell): Promise<Data | undefined> {
  const image = await shell.clipboard.readImage();
  if (image?.length) return pngItem(image);
  const html = given ?? (await shell.clipboard.readHtml());
  const found = imageInHtml.exec(html);
  const source = (found?.[1] ?? found?.[2] ?? found?.[3] ?? "").replace(/&amp;/gi, "&").trim();
  if (/^data:image\//i.test(source)) return fromDataAddress(source, shell);
  return /^https?:\/\//i.test(source) ? fromWeb(source, shell) : undefined;
}

async function fromDataAddress(source: string, { images }: Shell): Promise<Data | undefined> {
  const [, type = "", data = ""] = /^data:(image\/[\w.+-]+);base64,(.*)$/is.exec(source) ?? [];
  const png = data && (await images.toPng(bytesOf(data)).catch(() => undefined));
  if (png && png.length > 0) return pngItem(png);
  if (!data) return undefined;
  return { name: "pasted-image.png", mimeType: type.toLowerCase(), dataBase64: data };
}

async function fromWeb(address: string, { images }: Shell): Promise<Data | undefined> {
  const response = await fetch(address, { signal: AbortSignal.timeout(fetchMs) });
  const bytes = response.ok ? await readAtMost(response, largestImage) : undefined;
  if (!bytes?.length) return undefined;
  const type = response.headers.get("content-type")?.split(";")[0]?.trim().toLowerCase() ?? "";
  if (shownTypes.includes(type)) {
    return { name: "pasted-image", mimeType: type, dataBase64: base64(bytes) };
  }
  const png = await images.toPng(bytes);
  return png?.length ? pngItem(png) : undefined;
}

async function readAtMost(response: Response, maximum: number): Promise<Uint8Array | undefined> {
  const parts: Uint8Array[] = [];
  let size = 0;
  for await (const part of response.body ?? []) {
    size += part.length;
    if (size > maximum) return undefined;
    parts.push(part);
  }
  return Buffer.concat(parts);
}

const bytesOf = (data: string) => Buffer.from(data.replace(/^data:[^,]*,/i, ""), "base64");
const base64 = (bytes: Uint8Array) => Buffer.from(bytes).toString("base64");

const pngItem = (png: Uint8Array, name = "pasted-image.png"): Data => ({
  name,
  mimeType: "image/png",
  dataBase64: base64(png),
});
