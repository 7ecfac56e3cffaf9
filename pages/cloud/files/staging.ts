const prefix = "zundra-files-";

/** A folder of the page's own for files that are too large for memory. The next page removes what an ended one has left. */
export async function makeStagingFolder(): Promise<FileSystemDirectoryHandle> {
  const { storage, locks } = navigator;
  const name = prefix + crypto.randomUUID();
  // The browser ends it with the page, however that ends.
  await new Promise<void>((resolve, reject) => {
    const untilTheEnd = () => {
      resolve();
      return new Promise(() => undefined);
    };
    locks.request(name, {}, untilTheEnd).catch(reject);
  });
  const root = await storage.getDirectory();
  const { held = [] } = await locks.query();
  const inUse = new Set(held.map((lock) => lock.name));
  for await (const found of namesIn(root)) {
    if (!found.startsWith(prefix) || inUse.has(found)) continue;
    // Another page may be clearing up as well.
    await root.removeEntry(found, { recursive: true }).catch(() => undefined);
  }
  return root.getDirectoryHandle(name, { create: true });
}

/** The library that comes with the compiler doesn't know it yet. */
const namesIn = (folder: FileSystemDirectoryHandle) =>
  (folder as unknown as { keys: () => AsyncIterable<string> }).keys();

/** Writes all of it, or leaves no file. */
export async function writeStaged(
  folder: FileSystemDirectoryHandle,
  name: string,
  bytes: AsyncIterable<Uint8Array>,
): Promise<File> {
  const handle = await folder.getFileHandle(name, { create: true });
  try {
    const writing = await handle.createWritable();
    try {
      for await (const piece of bytes) await writing.write(piece as Uint8Array<ArrayBuffer>);
      await writing.close();
    } catch (error) {
      await writing.abort().catch(() => undefined);
      throw error;
    }
    return await handle.getFile();
  } catch (error) {
    await folder.removeEntry(name).catch(() => undefined);
    throw error;
  }
}
