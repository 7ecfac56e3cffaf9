import { createHash, randomUUID } from "node:crypto";
import { lstatSync, realpathSync, type Stats } from "node:fs";
import { mkdir, rename, rm, writeFile } from "node:fs/promises";
import { join } from "node:path";
import { pathToFileURL } from "node:url";
import { ATTACHMENT_MIME } from "@zundra/protocol/attachment-types";
import { UnsafeFileError } from "@zundra/system/read-file";
import { readSteadyFile } from "@zundra/system/read-steady-file";
import { nextStep } from "@zundra/system/steps";
import { KnownStates, stateOf } from "../../../files/known-states.ts";
import type { MediaResource, NativeMedia } from "./records.ts";

/** What the engine's models can look at or hear, with the extension of a stored file. */
const extensions: ReadonlyMap<string, string> = new Map([
  ["audio/wav", "wav"],
  ["audio/mpeg", "mp3"],
  ["audio/mp4", "m4a"],
  ["audio/aiff", "aiff"],
  ["audio/aac", "aac"],
  ["audio/ogg", "ogg"],
  ["audio/flac", "flac"],
  ["video/mp4", "mp4"],
  ["video/webm", "webm"],
  ["video/quicktime", "mov"],
  ["video/x-msvideo", "avi"],
  ["application/pdf", "pdf"],
  ["image/png", "png"],
  ["image/jpeg", "jpg"],
  ["image/webp", "webp"],
  ["image/gif", "gif"],
  ...Object.entries(ATTACHMENT_MIME)
    .filter(([, type]) => /^application\/(?:vnd\.|msword|rtf)/.test(type))
    .map(([extension, type]) => [type, extension.slice(1)] as const),
]);

/** Bytes. */
export const largestAttachment = 24 * 1024 * 1024;
const largestImage = 36 * 1024 * 1024;

const changedBefore = "This attachment changed before it could be read.";
const changedMeanwhile = "This attachment changed while it was being read.";

/** Keeps the file as it is now in the engine's home: what the user does to it later changes no conversation. */
export async function captureZundraMedia(
  path: string,
  mimeType: string,
  displayName: string,
  home: string,
): Promise<NativeMedia> {
  if (!extensions.has(mimeType)) throw new Error("This attachment format is not supported.");
  return save(await readAttachment(path), mimeType, displayName, home);
}

/** The same for an image that a tool has read. */
export async function captureZundraImage(
  bytes: Uint8Array,
  mimeType: string,
  displayName: string,
  home: string,
): Promise<NativeMedia> {
  const isImage = mimeType.startsWith("image/") && extensions.has(mimeType);
  if (!isImage || bytes.length > largestImage) throw new Error("Unsupported image input.");
  return save(bytes, mimeType, displayName, home);
}

function withoutLinks(path: string): string {
  if (realpathSync.native(path) !== path) throw new Error(changedBefore);
  return path;
}

/** No link leads to the file, so that it is the one that was allowed. */
export async function readAttachment(path: string): Promise<Buffer> {
  try {
    return await readSteadyFile(path, {
      maximumBytes: largestAttachment,
      allowed: withoutLinks,
    });
  } catch (error) {
    if (!(error instanceof UnsafeFileError)) throw error;
    const message = error.problem === "changed" ? changedMeanwhile : changedBefore;
    throw new Error(message, { cause: error });
  }
}

const folderName = ".zundra-inputs";
const pathOf = (home: string, mimeType: string, sha256: string) =>
  join(home, folderName, `${sha256}.${extensions.get(mimeType)}`);

async function save(
  bytes: Uint8Array,
  mimeType: string,
  displayName: string,
  home: string,
): Promise<NativeMedia> {
  const folder = join(home, folderName);
  await mkdir(folder, { recursive: true, mode: 0o700 });
  if (!statusOf(folder)?.isDirectory() || realpathSync.native(folder) !== folder) {
    throw new Error("Zundra's attachment folder was redirected.");
  }
  const sha256 = await digestOf(bytes);
  const path = pathOf(home, mimeType, sha256);
  const media = { mimeType, displayName, path, uri: pathToFileURL(path).href, sha256 };
  if (!(await isSoundMedia(media, home))) {
    // Half a file would bear the digest of the whole for ever.
    const unfinished = `${path}.${randomUUID()}.tmp`;
    try {
      await writeFile(unfinished, bytes, { flag: "wx", mode: 0o400, flush: true });
      await rename(unfinished, path);
    } finally {
      await rm(unfinished, { force: true });
    }
  }
  await validateZundraMedia(media, home);
  return media;
}

const statusOf = (path: string) => lstatSync(path, { throwIfNoEntry: false });

const portion = 1024 * 1024;

export async function digestOf(bytes: Uint8Array): Promise<string> {
  const digest = createHash("sha256");
  for (let start = 0; start < bytes.length; start += portion) {
    await nextStep();
    digest.update(bytes.subarray(start, start + portion));
  }
  return digest.digest("hex");
}

/** Every turn asks for the digests of all that the conversation has seen. */
const digests = new KnownStates<string>();

const digestOfFile = (path: string, status: Stats, maximumBytes: number): Promise<string> =>
  digests.find(path, { state: stateOf(status), changedAt: status.ctimeMs }, async () =>
    digestOf(await readSteadyFile(path, { maximumBytes, allowed: withoutLinks })),
  );

export const isSoundMedia = (media: NativeMedia, home: string): Promise<boolean> =>
  validateZundraMedia(media, home).then(
    () => true,
    () => false,
  );

/** Fails when a kept file is no longer the one that the conversation has seen. */
export async function validateZundraMedia(media: NativeMedia, home: string): Promise<void> {
  const { mimeType, displayName, path, uri, sha256 } = media;
  const isKnown =
    extensions.has(mimeType) &&
    typeof displayName === "string" &&
    displayName.length <= 4096 &&
    /^[\da-f]{64}$/.test(sha256) &&
    path === pathOf(home, mimeType, sha256) &&
    uri === pathToFileURL(path).href;
  if (!isKnown) throw new Error("Zundra's saved attachment uses an unknown format.");

  const maximumBytes = mimeType.startsWith("image/") ? largestImage : largestAttachment;
  const status = statusOf(path);
  const isSound =
    status?.isFile() &&
    status.nlink === 1 &&
    status.size <= maximumBytes &&
    realpathSync.native(path) === path &&
    (await digestOfFile(path, status, maximumBytes).catch(() => undefined)) === sha256;
  if (!isSound) {
    throw new Error(
      "A saved Zundra attachment is missing or has changed. Its original reference was preserved.",
    );
  }
}

/** What stands for a file in the prompt, for an engine that can't take the file itself. */
export async function zundraMediaResource(path: string, mimeType: string): Promise<MediaResource> {
  const status = statusOf(path);
  if (status && status.size > largestAttachment) {
    throw new Error("This attachment exceeds the 24 MB inline media limit.");
  }
  const sha256 = await digestOf(await readAttachment(path));
  return { token: `ZUNDRA_ATTACHMENT_${sha256}`, path, mimeType, sha256 };
}
