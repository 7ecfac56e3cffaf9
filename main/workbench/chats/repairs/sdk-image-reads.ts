import { randomUUID } from "node:crypto";
import { existsSync, mkdirSync, realpathSync } from "node:fs";
import { tmpdir } from "node:os";
import { basename, dirname, extname, join, resolve } from "node:path";
import { fileURLToPath } from "node:url";
import { withoutPrivate } from "@zundra/protocol/paths";
import type { ChatRecord } from "@zundra/protocol/records/chat";
import type { TurnItem } from "@zundra/protocol/records/turn";
import { isRecord } from "@zundra/protocol/values";
import { replaceFile } from "@zundra/system/replace-file";
import { isInside } from "../../../files/inside.ts";
import { type RasterImage, rasterTypes, readRasterImage } from "../raster-images.ts";
import { isRealPath, nativeStepId, readSdkTranscript, succeeded } from "./sdk-transcripts.ts";

const sdkMediaName = /^media_[0-9a-f]+_[0-9a-f]+\.(?:png|jpe?g|gif|webp)$/i;

/** Gives the real path of a file that the chat may read, or throws. */
export type AuthorizeRead = (path: string) => string;

/** Keeps the images that an agent looked at in temporary folders, so that the chat still shows them later. */
export class SdkImageReads {
  readonly #root: string;

  constructor(root: string) {
    this.#root = root;
  }

  /** Keeps a copy of the image that this item read, once. Without one the chat is shown without it. */
  rememberSdkImageRead(chat: ChatRecord, item: TurnItem, authorize: AuthorizeRead): void {
    try {
      const read = describeRead(item);
      if (!read) return;
      const path = localPath(read.path, chat.cwd);
      const real = realpathSync(path);
      if (!isTemporary(real) || authorize(path) !== real) return;
      const copy = this.#copyPath(chat.id, read);
      if (existsSync(copy)) return;
      const image = readRasterImage(real, read.mimeType);
      if (image) keepCopy(copy, image);
    } catch {
      // The image is gone or out of reach.
    }
  }

  sdkImageReadSnapshot(
    chat: ChatRecord,
    requestedPath: string,
    itemId: string,
  ): RasterImage | undefined {
    try {
      const item = chat.turns
        .filter((turn) => turn.transport === "sdk")
        .flatMap((turn) => turn.items)
        .find(({ id }) => id === itemId);
      const read = item && describeRead(item);
      if (!read) return undefined;
      if (comparablePath(requestedPath, chat.cwd) !== comparablePath(read.path, chat.cwd)) {
        return undefined;
      }
      return (
        readRasterImage(this.#copyPath(chat.id, read), read.mimeType) ??
        this.#readSdkMedia(chat.id, read)
      );
    } catch {
      return undefined;
    }
  }

  #copyPath(chatId: string, { itemId, path }: ImageRead): string {
    const name = itemId.replace(":", "-") + extname(path).toLowerCase();
    return join(realpathSync(this.#root), "chats", chatId, "image-reads", name);
  }

  /** The SDK keeps media of its own, as long as the session exists. */
  #readSdkMedia(chatId: string, { itemId }: ImageRead): RasterImage | undefined {
    const id = nativeStepId(itemId);
    const transcript = id && readSdkTranscript(this.#root, chatId, id.sessionId);
    const step = transcript?.steps.find(
      ({ type, source, status, step_index }) =>
        type === "VIEW_FILE" && source === "MODEL" && status === "DONE" && step_index === id?.index,
    );
    const [media, other] = Array.isArray(step?.media) ? (step.media as unknown[]) : [];
    if (!transcript || !isRecord(media) || other !== undefined) return undefined;
    const { uri, mime_type: mimeType } = media;
    if (typeof uri !== "string" || typeof mimeType !== "string") return undefined;
    const isOwn = dirname(uri) === join(transcript.folder, ".tempmediaStorage");
    return isOwn && sdkMediaName.test(basename(uri)) ? readRasterImage(uri, mimeType) : undefined;
  }
}

interface ImageRead {
  itemId: string;
  path: string;
  mimeType: string;
}

/** Which image the item read, if it is a successful look at one. */
function describeRead(item: TurnItem): ImageRead | undefined {
  const isRead = item.type === "dynamicToolCall" && item.tool === "view_file" && !item.server;
  if (!isRead || !succeeded(item) || !nativeStepId(item.id)) return undefined;
  const given = isRecord(item.arguments) ? item.arguments : {};
  const path = [given.file_path, given.AbsolutePath, given.path, given.Path].find(
    (value) => typeof value === "string" && value !== "",
  ) as string | undefined;
  const mimeType = path && rasterTypes.get(extname(path).toLowerCase());
  return path && mimeType ? { itemId: item.id, path, mimeType } : undefined;
}

function keepCopy(copy: string, { bytes }: RasterImage): void {
  const folder = dirname(copy);
  if (!isRealPath(dirname(folder))) return;
  mkdirSync(folder, { recursive: true, mode: 0o700 });
  if (!isRealPath(folder)) return;
  replaceFile(copy, bytes, { onlyNew: true, temporaryPath: join(folder, `.${randomUUID()}.tmp`) });
}

function localPath(path: string, folder = ""): string {
  return resolve(folder, /^file:/i.test(path) ? fileURLToPath(path) : path);
}

function comparablePath(path: string, folder?: string): string {
  return withoutPrivate(localPath(path, folder));
}

function isTemporary(path: string): boolean {
  return [tmpdir(), "/tmp"]
    .filter((folder) => existsSync(folder))
    .some((folder) => isInside(realpathSync(folder), path));
}
