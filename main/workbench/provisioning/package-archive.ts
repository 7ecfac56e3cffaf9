import { createReadStream } from "node:fs";
import { mkdir, open } from "node:fs/promises";
import { dirname, join } from "node:path";
import { pipeline } from "node:stream/promises";
import { createGunzip } from "node:zlib";
import { writeAt } from "./archive-transfer.ts";
import { tarEntries, type TarEntry } from "./tar-entries.ts";

const pieceSize = 1024 * 1024;
/** What an archive may hold besides the content of its entries: their headers, and filling. */
const maximumRest = 16 * 1024 * 1024;

const tooLarge = () => new Error("The extracted agent exceeds its size limit.");

export interface UnpackOptions {
  /** The most that all entries together may hold. */
  maximumBytes: number;
  signal: AbortSignal;
}

/**
 * Unpacks an npm package into an existing empty folder, without the "package" that all its paths
 * begin with. Nothing but files and folders inside it is ever made.
 */
export async function unpackPackage(
  archive: string,
  folder: string,
  { maximumBytes, signal }: UnpackOptions,
): Promise<void> {
  let total = 0;
  let unzippedBytes = 0;
  const check = (piece: Buffer) => {
    signal.throwIfAborted();
    unzippedBytes += piece.length;
    if (unzippedBytes > maximumBytes + maximumRest) throw tooLarge();
  };
  const source = createReadStream(archive, { highWaterMark: pieceSize });
  await pipeline(source, createGunzip({ chunkSize: pieceSize }), async (unzipped) => {
    for await (const entry of tarEntries(unzipped as AsyncIterable<Buffer>, check)) {
      if (!isSafe(entry)) throw new Error("The agent archive contains an unsafe entry.");
      total += entry.size;
      if (total > maximumBytes) throw tooLarge();
      const path = join(folder, ...entry.path.split("/").slice(1));
      await unpack(entry, path, signal).catch(refuseContradiction);
    }
  });
}

/** The folder was empty, so that only the archive itself can stand in its own way. */
const contradictions = new Set(["EEXIST", "ENOTDIR", "ENAMETOOLONG"]);

function refuseContradiction(error: NodeJS.ErrnoException): never {
  const isContradiction = contradictions.has(error.code ?? "");
  throw isContradiction ? new Error("The agent archive is damaged.", { cause: error }) : error;
}

function isSafe({ path, kind }: TarEntry): boolean {
  const parts = path.split("/");
  return (
    kind !== "other" &&
    !path.includes("\\") &&
    parts[0] === "package" &&
    !parts.some((part) => part === "." || part === "..")
  );
}

async function unpack(entry: TarEntry, path: string, signal: AbortSignal): Promise<void> {
  const folder = entry.kind === "folder" ? path : dirname(path);
  await mkdir(folder, { recursive: true, mode: 0o700 });
  if (entry.kind === "folder") return;
  const file = await open(path, "wx", entry.executable ? 0o700 : 0o600);
  try {
    let position = 0;
    for await (const piece of entry.content) {
      await writeAt(file, piece, position, signal);
      position += piece.length;
    }
    // A power cut must not leave an installed agent with empty files.
    await file.sync();
  } finally {
    await file.close();
  }
}
