import { Readable } from "node:stream";
import { promisify } from "node:util";
import { constants, gunzip, gzipSync } from "node:zlib";
import { tarEntries } from "../../provisioning/tar-entries.ts";

/** Files by their paths in the folder, with "/" between the steps. */
export type PageFileSet = ReadonlyMap<string, Buffer>;

const unzip = promisify(gunzip);

const blockSize = 512;
const mostFiles = 4096;
/** In bytes, all files together. */
const mostUnpacked = 256 * 1024 * 1024;

/** Names that mean the same on every system, and lead nowhere else. */
const fileName = /^(?!\.)[\w@+.-]+(?:\/(?!\.)[\w@+.-]+)*$/;

/**
 * Packs files into a gzip tar archive. Each is compressed by itself, so that a changed file leaves the bytes of all
 * others as they were. The same files always give the same bytes.
 */
export function packPages(files: PageFileSet): Buffer {
  const members = [...files]
    .toSorted(([a], [b]) => (a < b ? -1 : 1))
    .map(([path, content]) => {
      checkName(path);
      const filling = Buffer.alloc((blockSize - (content.length % blockSize)) % blockSize);
      return compress(Buffer.concat([headerOf(path, content.length), content, filling]));
    });
  return Buffer.concat([...members, compress(Buffer.alloc(2 * blockSize))]);
}

const compress = (bytes: Buffer) => gzipSync(bytes, { level: constants.Z_BEST_COMPRESSION });

function checkName(path: string): void {
  if (path.length > 100 || !fileName.test(path)) throw new Error("Invalid UI archive path");
}

function headerOf(path: string, size: number): Buffer {
  const header = Buffer.alloc(blockSize);
  header.write(path, 0);
  header.write("0000644\0", 100);
  header.write("0000000\0", 108);
  header.write("0000000\0", 116);
  header.write(`${size.toString(8).padStart(11, "0")}\0`, 124);
  header.write("00000000000\0", 136);
  header.write("        0", 148);
  header.write("ustar\x0000", 257);
  const sum = header.reduce((total, byte) => total + byte, 0);
  header.write(`${sum.toString(8).padStart(6, "0")}\0 `, 148);
  return header;
}

/** Takes nothing but plain files with harmless names, and not too much of them. */
export async function unpackPages(archive: Buffer): Promise<PageFileSet> {
  const files = new Map<string, Buffer>();
  const names = new Set<string>();
  // In one piece, since each hand-over costs more than its bytes.
  const tar = await unzip(archive, { maxOutputLength: mostUnpacked, chunkSize: 4 * 1024 * 1024 });
  const pieces = Readable.from([tar], { objectMode: true }) as AsyncIterable<Buffer>;
  for await (const { path, kind, content } of tarEntries(pieces, () => {})) {
    checkName(path);
    // Some systems take names for the same that differ in upper and lower case alone.
    const name = path.toLowerCase();
    if (kind !== "file" || names.has(name) || files.size === mostFiles) {
      throw new Error("Invalid UI archive entry");
    }
    names.add(name);
    files.set(path, Buffer.alloc(0));
    for await (const piece of content) files.set(path, piece);
  }
  if (!files.has("index.html")) throw new Error("UI archive without a page");
  return files;
}
