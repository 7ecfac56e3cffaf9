import { type Dirent, readdirSync, readFileSync, statSync } from "node:fs";
import { join } from "node:path";
import { rasterMime } from "@zundra/system/raster-mime";
import { engineFolders } from "../engine/home/private-files.ts";

export interface MadeImage {
  bytes: Buffer;
  mime: string;
}

const imageName = /\.(?:png|jpe?g|webp|gif)$/i;

/** The newest picture that an engine has made in this home; nothing where there is none. */
export function newestImage(home: string, conversationId?: string): MadeImage | undefined {
  const results = join(home, engineFolders.results);
  const conversations = entriesOf(results).flatMap((entry) =>
    entry.isDirectory() && !entry.name.startsWith(".") ? [entry.name] : [],
  );
  const folders = [...new Set([...(conversationId ? [conversationId] : []), ...conversations])];
  const files = folders
    .flatMap((folder) =>
      // The engine's own folders lie there too, and a file is never one of the user's: those lie in them.
      entriesOf(join(results, folder)).flatMap((entry) =>
        entry.isFile() && imageName.test(entry.name) ? [join(results, folder, entry.name)] : [],
      ),
    )
    .flatMap((path) => {
      const image = readImage(path);
      return image ? [image] : [];
    });
  return files.reduce<ReturnType<typeof readImage>>(
    (newest, file) => (newest && newest.changedAt >= file.changedAt ? newest : file),
    undefined,
  );
}

function entriesOf(folder: string): Dirent[] {
  try {
    return readdirSync(folder, { withFileTypes: true });
  } catch {
    return [];
  }
}

function readImage(path: string): (MadeImage & { changedAt: number }) | undefined {
  try {
    const { mtimeMs: changedAt } = statSync(path);
    const bytes = readFileSync(path);
    const mime = rasterMime(bytes);
    return mime && { bytes, mime, changedAt };
  } catch {
    return undefined;
  }
}
