import { createHash, randomUUID } from "node:crypto";
import { constants, type Stats } from "node:fs";
import { link, lstat, open, realpath, rename, rm } from "node:fs/promises";
import { basename, dirname, join } from "node:path";
import { DownloadSource } from "@zundra/protocol/downloads";
import { portablePathSchema, safeIntegerSchema, sha256HexSchema } from "@zundra/protocol/schemas";
import * as z from "zod/mini";
import { askForChat, type CloudChat } from "./cloud-chat.ts";
import { readDownload } from "./download-parts.ts";

const longestInline = 64 * 1024;
const newFile =
  constants.O_CREAT | constants.O_EXCL | constants.O_WRONLY | (constants.O_NOFOLLOW ?? 0);

const descriptorSchema = z
  .looseObject({
    name: portablePathSchema.check(z.regex(/^[^/]*$/)),
    size: safeIntegerSchema,
    sha256: z.optional(z.string()),
  })
  .check(z.refine((found) => "device" in found || sha256HexSchema.safeParse(found.sha256).success));
type Descriptor = z.infer<typeof descriptorSchema>;

export interface SaveOptions {
  /** Where to, for a file of this name; nothing when the user doesn't want it. */
  choose: (name: string) => string | undefined | Promise<string | undefined>;
  /** Shows the saved file. */
  reveal?: (path: string) => void;
  signal?: AbortSignal | undefined;
}

export type Saved = { canceled: true } | { canceled: false; path: string };

const damaged = () => new Error("Download integrity failed");

/** Saves a file of a cloud chat, whole and checked or not at all. */
export async function saveCloudFile(
  chat: CloudChat,
  file: string,
  { choose, reveal, signal }: SaveOptions,
): Promise<Saved> {
  const find = () => askForChat(chat, "/artifacts/download", { path: file, direct: true });
  const { data: found } = descriptorSchema.safeParse(await find());
  if (!found) throw new Error("Invalid download descriptor");
  const chosen = await choose(found.name);
  if (!chosen) return { canceled: true };
  const target = await lookAt(chosen);
  const inline = typeof found.url === "string" && found.url.startsWith("data:") ? found.url : null;
  const source = inline === null ? DownloadSource.parse(found) : undefined;
  await chat.token();

  const temporary = join(target.folder, `.zundra-export-${randomUUID()}.tmp`);
  const partFolder = `${temporary}.chunks`;
  const written = await open(temporary, newFile, 0o600);
  try {
    try {
      const bytes = source
        ? readDownload({
            chat,
            source,
            findAgain: async () => DownloadSource.parse(await find()),
            partFolder,
            signal,
          })
        : [inlineBytes(inline ?? "", found)];
      const hash = createHash("sha256");
      let length = 0;
      for await (const piece of bytes) {
        length += piece.length;
        if (length > found.size) throw damaged();
        hash.update(piece);
        await written.writeFile(piece);
      }
      const isWhole = "device" in found || hash.digest("hex") === found.sha256;
      if (length !== found.size || !isWhole) throw damaged();
      await written.sync();
    } finally {
      await written.close();
    }
    await chat.token();
    await putInPlace(temporary, target);
  } finally {
    await Promise.all([
      rm(temporary, { force: true }),
      rm(partFolder, { recursive: true, force: true }),
    ]);
  }
  reveal?.(target.path);
  return { canceled: false, path: target.path };
}

function inlineBytes(address: string, { size }: Descriptor): Buffer {
  if (size > longestInline) {
    throw new Error("Large downloads require a direct storage descriptor");
  }
  const comma = address.indexOf(",");
  if (comma < 0) throw new Error("Invalid download payload");
  return Buffer.from(address.slice(comma + 1), "base64");
}

interface Target {
  chosenFolder: string;
  /** The real one. */
  folder: string;
  path: string;
  previous: Stats | undefined;
}

const statusOf = (path: string) =>
  lstat(path).catch((error: NodeJS.ErrnoException) => {
    if (error.code === "ENOENT") return undefined;
    throw error;
  });

async function lookAt(chosen: string): Promise<Target> {
  const chosenFolder = dirname(chosen);
  const folder = await realpath(chosenFolder);
  const path = join(folder, basename(chosen));
  const previous = await statusOf(path);
  if (previous && !previous.isFile()) throw new Error("Choose a regular destination file");
  return { chosenFolder, folder, path, previous };
}

/** What somebody else has put there meanwhile stays. */
async function putInPlace(temporary: string, target: Target): Promise<void> {
  const { chosenFolder, folder, path, previous } = target;
  const now = await statusOf(path);
  const isSame =
    now?.dev === previous?.dev &&
    now?.ino === previous?.ino &&
    now?.ctimeMs === previous?.ctimeMs &&
    now?.size === previous?.size;
  if ((await realpath(chosenFolder)) !== folder || !isSame) {
    throw new Error("The export destination changed");
  }
  if (previous) await rename(temporary, path);
  else await placeNew(temporary, path);
}

async function placeNew(temporary: string, path: string): Promise<void> {
  try {
    await link(temporary, path).catch(async (error: NodeJS.ErrnoException) => {
      if (error.code === "EEXIST") throw error;
      // Some disks know no second name for a file. There an empty one holds the place until the whole one takes it.
      await (await open(path, newFile, 0o600)).close();
      await rename(temporary, path);
    });
  } catch (error) {
    if ((error as NodeJS.ErrnoException).code !== "EEXIST") throw error;
    throw new Error("The export destination changed", { cause: error });
  }
}
