/** A folder of the browser's own file storage, for pages without a browser. */
export class FolderInMemory {
  readonly entries = new Map<string, FolderInMemory | Blob>();

  /** What all its folders share: how many bytes are free. */
  readonly disk: { free: number };

  constructor(disk = { free: Infinity }) {
    this.disk = disk;
  }

  async getDirectoryHandle(name: string): Promise<FolderInMemory> {
    const found = this.entries.get(name) ?? new FolderInMemory(this.disk);
    if (!(found instanceof FolderInMemory)) throw new DOMException("A file", "TypeMismatchError");
    this.entries.set(name, found);
    return found;
  }

  async getFileHandle(name: string) {
    const { entries, disk } = this;
    if (!entries.has(name)) entries.set(name, new Blob([]));
    return {
      createWritable: async () => {
        const parts: Blob[] = [];
        return {
          write: async (part: Uint8Array<ArrayBuffer>) => {
            disk.free -= part.length;
            if (disk.free < 0) throw new DOMException("The disk is full.", "QuotaExceededError");
            parts.push(new Blob([part]));
          },
          close: async () => void entries.set(name, new Blob(parts)),
          abort: async () => undefined,
        };
      },
      getFile: async () => entries.get(name),
    };
  }

  async removeEntry(name: string): Promise<void> {
    if (!this.entries.delete(name)) throw new DOMException("Not there", "NotFoundError");
  }

  async *keys(): AsyncGenerator<string> {
    yield* this.entries.keys();
  }

  /** Of all files, also in folders. */
  get size(): number {
    return [...this.entries.values()].reduce((sum, { size }) => sum + size, 0);
  }
}
