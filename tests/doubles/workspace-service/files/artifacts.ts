import { posix } from "node:path";
import { recordIdSchema } from "@zundra/protocol/schemas";
import * as z from "zod/mini";
import type { Account } from "../accounts/account.ts";
import type { Chat } from "../chats/chat.ts";
import { makePack } from "../manifests/make-pack.ts";
import { Refusal } from "../transport/refusal.ts";
import { route } from "../transport/route.ts";
import { sha256 } from "./blob-store.ts";

const KiB = 1024;
const MiB = KiB * KiB;
const longestData = 64 * KiB;
const chunkSize = 8 * MiB;
const textStart = MiB;

const endings: Record<string, string> = {
  image: ".png .jpg .webp .gif",
  audio: ".mp3 .wav",
  video: ".mp4 .webm",
  pdf: ".pdf",
};
const offices = new Set([".docx", ".xlsx", ".pptx"]);
const kindOf = (ext: string) =>
  Object.keys(endings).find((kind) => endings[kind]!.split(" ").includes(ext)) ?? "text";

/** A file of a chat: its bytes, or the device that has them. */
async function find(account: Account, chat: Chat, path: string) {
  const name = posix.basename(path);
  const attachment = /^zundra-attachment:(.+)$/.exec(path)?.[1];
  if (attachment) {
    const { name: given } = account.attachments.committed(chat.id, attachment);
    return { bytes: account.attachments.read(chat.id, attachment), name: given };
  }
  const bytes = chat.files.get(path);
  if (bytes) return { bytes, name };
  if (chat.summary.storageMode !== "local") throw new Refusal(404, "file_not_found");
  const { size, version } = (await readRange(account, chat, { path, offset: 0, length: 1 })) as {
    size: number;
    version: string;
  };
  return { name, size, device: { chatId: chat.id, path, version } };
}

/** Where the bytes can be had. Asked again, it is the same content at new addresses. */
function locate({ files }: Account, bytes: Buffer, codec?: "gzip" | "zstd"): object {
  const hash = sha256(bytes);
  if (codec) {
    const { bytes: archive, pack, offsets } = makePack([bytes], codec);
    files.writeObject(pack.sha256, archive);
    const url = files.downloadObject(pack.sha256);
    return { pack: { ref: pack, url, offset: offsets.get(hash) } };
  }
  if (bytes.length <= chunkSize) {
    files.writeObject(hash, bytes);
    return { url: files.downloadObject(hash) };
  }
  const offsets = Array.from(
    { length: Math.ceil(bytes.length / chunkSize) },
    (_, i) => i * chunkSize,
  );
  const chunks = offsets.map((offset) => {
    const piece = bytes.subarray(offset, offset + chunkSize);
    files.writeObject(sha256(piece), piece);
    const url = files.downloadObject(sha256(piece));
    return { sha256: sha256(piece), size: piece.length, offset, url };
  });
  return { chunks };
}

const readRange = (account: Account, chat: Chat, range: Record<string, unknown>) =>
  account.bridges.get(chat.summary.targetDeviceId ?? "").request("bridge.fs.read-range", range, {
    chatId: chat.id,
    workspaceId: chat.summary.workspaceId,
  });

async function download(account: Account, chat: Chat, path: string, mayBeData: boolean) {
  const { name, bytes, ...device } = { bytes: undefined, ...(await find(account, chat, path)) };
  if (!bytes) return { name, ...device };
  const facts = { name, size: bytes.length, sha256: sha256(bytes) };
  const codec = chat.packed.get(path);
  if (!mayBeData || codec || bytes.length > longestData) {
    return { ...facts, ...locate(account, bytes, codec) };
  }
  return { ...facts, url: `data:application/octet-stream;base64,${bytes.toString("base64")}` };
}

async function preview(account: Account, chat: Chat, path: string, metadataOnly: boolean) {
  const source = await download(account, chat, path, false);
  const ext = posix.extname(source.name).toLowerCase();
  const facts = { path, name: source.name, ext, size: source.size };
  const kind = kindOf(ext);
  if (metadataOnly) return { kind: kind === "text" ? "binary" : kind, ...facts };
  const bytes = chat.files.get(path);
  if (kind !== "text" || !bytes) return { kind, ...facts, download: source };
  if (offices.has(ext)) return { kind: ext.slice(1), ...facts, download: source };
  if (bytes.includes(0)) return { kind: "binary", ...facts };
  const content = bytes.toString("utf8", 0, textStart);
  return { kind, ...facts, content, truncated: bytes.length > textStart };
}

const path = z.string().check(z.minLength(1));
const place = "/v1/sessions/:chat";
export const artifactRoutes = [
  route(
    `POST ${place}/artifacts/preview`,
    { body: z.strictObject({ path, metadataOnly: z.optional(z.boolean()) }) },
    ({ account, ids, body }) =>
      preview(account, account.chats.get(ids.chat), body.path, body.metadataOnly ?? false),
  ),
  route(
    `POST ${place}/artifacts/download`,
    { body: z.strictObject({ path, direct: z.literal(true) }) },
    ({ account, ids, body }) => download(account, account.chats.get(ids.chat), body.path, true),
  ),
  route(
    `POST ${place}/artifacts/image`,
    { body: z.strictObject({ path }) },
    async ({ account, ids, body }) => {
      const { bytes } = {
        bytes: undefined,
        ...(await find(account, account.chats.get(ids.chat), body.path)),
      };
      if (!bytes) throw new Refusal(409, "device_offline");
      const type = posix.extname(body.path).slice(1) || "png";
      return `data:image/${type};base64,${bytes.toString("base64")}`;
    },
  ),
  route(
    `POST ${place}/device-file-range`,
    {
      body: z.strictObject({
        path,
        version: recordIdSchema,
        offset: z.int().check(z.gte(0)),
        length: z.int().check(z.gte(1), z.lte(MiB)),
      }),
    },
    ({ account, ids, body }) => readRange(account, account.chats.get(ids.chat), body),
  ),
];
