import { createHash, randomUUID } from "node:crypto";
import { constants, type Stats } from "node:fs";
import { type FileHandle, lstat, open, realpath } from "node:fs/promises";
import { basename, extname } from "node:path";
import { Readable } from "node:stream";
import { ATTACHMENT_MIME } from "@zundra/protocol/attachment-types";
import { AttachmentFileSpec } from "@zundra/protocol/attachments";
import { portableName } from "@zundra/protocol/paths";
import { type ChatAttachment, chatAttachmentSchema } from "@zundra/protocol/records/attachment";
import { isAttachmentAddress } from "@zundra/protocol/signed-addresses";
import { isRecord } from "@zundra/protocol/values";
import { askForChat, type CloudChat, readPlace } from "./cloud-chat.ts";
import { putObject } from "./put-object.ts";
import { type OpenContent, relayAttachmentInput } from "./relay-attachment.ts";

const MiB = 1024 * 1024;
const largestFile = 512 * MiB;
/** In characters of Base64. */
const longestContent = 64 * MiB;
const uploadMs = 300_000;
// Without O_NONBLOCK, opening a pipe that took the file's place would wait for a writer for ever.
const flags = constants.O_RDONLY | (constants.O_NOFOLLOW ?? 0) | (constants.O_NONBLOCK ?? 0);

/** What was pasted or dropped, and is no file yet. */
export interface PastedFile {
  name: string;
  mimeType?: string | undefined;
  dataBase64: string;
}

/** Stores a file that the user has picked with a cloud chat. It is never in memory as a whole. */
export async function uploadChosenAttachment(
  chat: CloudChat,
  path: string,
): Promise<ChatAttachment> {
  if ((await lstat(path)).isSymbolicLink()) throw new Error("Choose a regular file");
  const real = await realpath(path);
  const file = await open(real, flags);
  try {
    const before = await file.stat();
    if (!before.isFile() || before.size < 1 || before.size > largestFile) {
      throw new Error("The attachment must be a file of up to 512 MiB");
    }
    const hash = createHash("sha256");
    for await (const bytes of contentOf(file)) hash.update(bytes);
    if (!isSame(before, await file.stat())) throw new Error("The selected file changed");
    const about = { size: before.size, sha256: hash.digest("hex") };
    return await upload(chat, specOf(basename(real), about), () => contentOf(file));
  } finally {
    await file.close();
  }
}

export async function uploadClipboardAttachment(
  chat: CloudChat,
  { name, mimeType, dataBase64 }: PastedFile,
): Promise<ChatAttachment> {
  if (typeof dataBase64 !== "string" || dataBase64.length > longestContent) {
    throw new Error("Choose a file for large attachments");
  }
  const bytes = Buffer.from(dataBase64, "base64");
  if (bytes.length === 0 || bytes.toString("base64") !== dataBase64) {
    throw new Error("Invalid attachment contents");
  }
  const sha256 = createHash("sha256").update(bytes).digest("hex");
  const file = specOf(name, { size: bytes.length, sha256 }, mimeType);
  return upload(chat, file, () => bytes);
}

const contentOf = (file: FileHandle) =>
  file.createReadStream({ start: 0, autoClose: false }) as AsyncIterable<Buffer>;

const specOf = (name: string, about: { size: number; sha256: string }, mimeType?: string) =>
  AttachmentFileSpec.parse({
    id: randomUUID(),
    name: portableName(name, "file"),
    mimeType:
      mimeType || (ATTACHMENT_MIME[extname(name).toLowerCase()] ?? "application/octet-stream"),
    ...about,
  });

const isSame = (a: Stats, b: Stats) =>
  a.ino === b.ino &&
  a.dev === b.dev &&
  a.size === b.size &&
  a.mtimeMs === b.mtimeMs &&
  a.ctimeMs === b.ctimeMs;

async function upload(
  chat: CloudChat,
  file: AttachmentFileSpec,
  openContent: OpenContent,
): Promise<ChatAttachment> {
  const ask = (body: object) => askForChat(chat, "/attachments", body);
  const { storageMode } = await readPlace(chat);
  if (storageMode === "local") {
    return relayAttachmentInput(ask, { file, open: openContent });
  }
  const plan = await ask({ action: "plan", file });
  if (!isRecord(plan) || plan.id !== file.id) throw new Error("Attachment binding changed");
  if (plan.ready !== true) await send(chat, { plan: plan.upload, file, content: openContent });
  return chatAttachmentSchema.parse(await ask({ action: "commit", id: file.id }));
}

interface Sending {
  plan: unknown;
  file: AttachmentFileSpec;
  content: OpenContent;
}

/** The address allows only these very bytes: the store compares their sum. */
async function send(chat: CloudChat, { plan, file, content }: Sending): Promise<void> {
  const { url, headers } = isRecord(plan) ? plan : {};
  const expected: Record<string, string> = {
    "content-length": String(file.size),
    "x-amz-checksum-sha256": Buffer.from(file.sha256, "hex").toString("base64"),
    "if-none-match": "*",
  };
  const isExpected =
    isRecord(headers) &&
    Object.keys(headers).length === Object.keys(expected).length &&
    Object.entries(expected).every(([name, value]) => headers[name] === value);
  if (!isExpected) throw new Error("Invalid signed attachment upload");
  if (!isAttachmentAddress(url, "upload", { ...file, ...chat })) {
    throw new Error("Invalid scoped attachment location");
  }
  await chat.token();
  const isTaken = await putObject({
    url: url as string,
    headers: expected,
    body: () => bodyOf(content),
    timeoutMs: uploadMs,
  });
  if (!isTaken) throw new Error("Attachment upload failed");
}

function bodyOf(content: OpenContent): NonNullable<RequestInit["body"]> {
  const bytes = content();
  if (bytes instanceof Uint8Array) return bytes as Uint8Array<ArrayBuffer>;
  // Node tells the types of its streams twice.
  return Readable.toWeb(Readable.from(bytes)) as ReadableStream;
}
