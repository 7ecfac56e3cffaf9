import { readDownload, type Download } from "./read-download.ts";
import { makeStagingFolder, writeStaged } from "./staging.ts";

export interface StagedFile {
  file: File;
  /** A `blob:` address. */
  address: string;
  /** May be called more than once. */
  dispose: () => void;
}

/** Downloads that this page shows or plays, on the disk and not in memory. */
export class StagedFiles {
  readonly #all = new Set<StagedFile>();
  #folder: Promise<FileSystemDirectoryHandle> | undefined;

  /** The whole file, or a failure. */
  async stage(download: Omit<Download, "folder">, type: string): Promise<StagedFile> {
    await this.#disposeUnused();
    this.#folder ??= makeStagingFolder();
    const root = await this.#folder.catch((error: unknown) => {
      this.#folder = undefined;
      throw error;
    });
    const id = crypto.randomUUID();
    const [name, parts] = [`zundra-export-${id}`, `zundra-chunks-${id}`];
    const folder = await root.getDirectoryHandle(parts, { create: true });
    try {
      const bytes = readDownload({ ...download, folder });
      const content = await writeStaged(root, name, bytes);
      return this.hold(new File([content], download.source.name, { type }), () => {
        void root.removeEntry(name).catch(() => undefined);
      });
    } finally {
      await root.removeEntry(parts, { recursive: true }).catch(() => undefined);
    }
  }

  hold(file: File, remove?: () => void): StagedFile {
    const staged: StagedFile = {
      file,
      address: URL.createObjectURL(file),
      dispose: () => {
        if (!this.#all.delete(staged)) return;
        URL.revokeObjectURL(staged.address);
        remove?.();
      },
    };
    this.#all.add(staged);
    return staged;
  }

  disposeAll(): void {
    for (const staged of this.#all) staged.dispose();
  }

  /** The page revokes an address that it needs no more, and the file would stay. */
  async #disposeUnused(): Promise<void> {
    for (const staged of this.#all) {
      const isUsed = await fetch(staged.address).then(
        (answer) => answer.body?.cancel().then(() => true) ?? true,
        () => false,
      );
      if (!isUsed) staged.dispose();
    }
  }
}
