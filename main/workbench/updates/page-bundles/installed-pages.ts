import { constants, existsSync, lstatSync, realpathSync } from "node:fs";
import { mkdir, mkdtemp, open, rename, rm } from "node:fs/promises";
import { dirname, join } from "node:path";
import {
  checkUiVersion,
  MAX_UI_ARCHIVE,
  type OtaManifest,
  supportsBridge,
} from "@zundra/protocol/ui-bundle";
import { askThread } from "@zundra/system/ask-thread";
import { readCheckedFile } from "@zundra/system/read-file";
import { sha256 } from "@zundra/system/sha256";
import type { PageBundle } from "../../../windows/page-loader.ts";
import { unpackPages } from "./archive.ts";
import script from "./digest-thread.ts?script";
import { digestOfPages } from "./pages-digest.ts";
import { type ReleaseSource, verifyManifest } from "./release.ts";

export const longestManifest = 16 * 1024;

/** The folders with fetched pages: one for each version, which never changes once it is there. */
export class InstalledPages {
  readonly #root: string;
  readonly #source: ReleaseSource;

  constructor(root: string, source: ReleaseSource) {
    this.#root = root;
    this.#source = source;
  }

  /** Where the pages of a version lie. */
  folderOf(version: string): string {
    return join(this.#root, checkUiVersion(version), "renderer");
  }

  /** Gives pages that are to the last byte what our key has signed. Fails for all others. */
  async checked(version: string): Promise<PageBundle> {
    const manifest = this.#manifestOf(version);
    const pages = this.folderOf(version);
    // The start of the program waits for it, so the archive stays packed, and a thread looks at the files
    // while the main one makes the services.
    if ((await askThread<string>(script, pages)) !== manifest.filesSha256) {
      throw new Error("Installed UI files differ from the signed release");
    }
    const assistantPath = join(pages, "assistant.html");
    return {
      path: join(pages, "index.html"),
      version,
      ...(existsSync(assistantPath) && { assistantPath }),
    };
  }

  /** Gives the archive that a version came in. */
  archiveOf(version: string): Buffer {
    const archive = this.#read(version, "bundle.tar.gz", MAX_UI_ARCHIVE);
    if (isArchiveOf(this.#manifestOf(version), archive)) return archive;
    throw new Error("Installed UI integrity failed");
  }

  async #goodArchive(version: string): Promise<Buffer | undefined> {
    try {
      await this.checked(version);
      return this.archiveOf(version);
    } catch {
      return undefined;
    }
  }

  #manifestOf(version: string): OtaManifest {
    const text = this.#read(version, "manifest.json", longestManifest).toString();
    const manifest = verifyManifest(JSON.parse(text), this.#source);
    if (manifest.bundleVersion !== version || !supportsBridge(manifest)) {
      throw new Error("Incompatible installed UI");
    }
    return manifest;
  }

  #read(version: string, name: string, maximumBytes: number): Buffer {
    const folder = join(this.#root, checkUiVersion(version));
    if (!lstatSync(folder).isDirectory() || realpathSync(folder) !== folder) {
      throw new Error("Invalid installed UI bundle");
    }
    return readCheckedFile(join(folder, name), { maximumBytes, ownerOnly: true }).bytes;
  }

  /** Puts a version in place in one step. It is on the disk for good when this settles. */
  async install(manifest: OtaManifest, archive: Buffer): Promise<void> {
    const files = await unpackPages(archive);
    if (digestOfPages(files) !== manifest.filesSha256) {
      throw new Error("UI archive integrity rejected");
    }
    const staging = await mkdtemp(join(this.#root, ".stage-"));
    try {
      const pages = join(staging, "renderer");
      const folders = new Set([staging, pages]);
      for (const path of files.keys()) {
        for (let folder = dirname(join(pages, path)); folder !== pages; folder = dirname(folder)) {
          folders.add(folder);
        }
      }
      for (const folder of [...folders].toSorted()) {
        await mkdir(folder, { mode: 0o700, recursive: true });
      }
      for (const [path, content] of files) await writeNew(join(pages, path), content);
      await writeNew(join(staging, "manifest.json"), JSON.stringify(manifest));
      await writeNew(join(staging, "bundle.tar.gz"), archive);
      for (const folder of folders) await syncFolder(folder);
      const { bundleVersion } = manifest;
      const place = join(this.#root, bundleVersion);
      const earlier = existsSync(place) && (await this.#goodArchive(bundleVersion));
      if (earlier && !isArchiveOf(manifest, earlier)) {
        throw new Error("Conflicting UI release version");
      }
      if (!earlier) {
        // What a program left that was ended before it could tell of them may be damaged by now.
        await rm(place, { recursive: true, force: true });
        await rename(staging, place);
        await syncFolder(this.#root);
      }
    } finally {
      await rm(staging, { recursive: true, force: true });
    }
  }
}

export const isArchiveOf = (manifest: OtaManifest, archive: Buffer): boolean =>
  archive.length === manifest.archiveSize && sha256(archive) === manifest.archiveSha256;

async function writeNew(path: string, content: string | Buffer): Promise<void> {
  const file = await open(path, "wx", 0o600);
  try {
    await file.writeFile(content);
    await file.sync();
  } finally {
    await file.close();
  }
}

/** Without it, a power cut may forget names though their files are written. Windows knows no such order. */
async function syncFolder(path: string): Promise<void> {
  if (process.platform === "win32") return;
  const folder = await open(path, constants.O_RDONLY);
  try {
    await folder.sync();
  } finally {
    await folder.close();
  }
}
