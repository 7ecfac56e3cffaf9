import { randomUUID } from "node:crypto";
import { mkdtemp, realpath, rm, writeFile } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { MediaInputError, type UploadInput } from "@zundra/gateway/interactions";
import { ZUNDRA_INLINE_ATTACHMENT_BYTES } from "@zundra/protocol/attachment-types";
import { extensionForMime, normalizeMime } from "./media-names.ts";

export interface StagedFile {
  name: string;
  sourcePath: string;
  size: number;
}

export const tooLarge = () =>
  new MediaInputError(
    "Google AI subscription attachments support up to 24 MB per request. Connect a Gemini API key or Zundra credits for larger files.",
  );

export const unsupported = (type: string) =>
  new MediaInputError(`Attachment format (${type}) is not supported via Google AI subscription.`);

/** Files that requests name by an address, as if they were uploaded. */
export class StagedFiles {
  readonly #files = new Map<unknown, StagedFile>();

  find(address: unknown): StagedFile | undefined {
    return this.#files.get(address);
  }

  /** Lends `consume` the addresses of the files, in their order. They are gone afterwards. */
  async lend<Result>(
    files: readonly UploadInput[],
    signal: AbortSignal | undefined,
    consume: (addresses: string[]) => Promise<Result>,
  ): Promise<Result> {
    signal?.throwIfAborted();
    const total = files.reduce((sum, { bytes }) => sum + bytes.length, 0);
    if (total > ZUNDRA_INLINE_ATTACHMENT_BYTES) throw tooLarge();
    const upload = randomUUID();
    const folder = await realpath(await mkdtemp(join(tmpdir(), "zundra-subupload-")));
    const addresses: string[] = [];
    try {
      for (const [index, { bytes, mime }] of files.entries()) {
        const type = normalizeMime(mime);
        const extension = extensionForMime(type);
        if (!extension) throw unsupported(type || "unknown");
        const name = `upload-${index}${extension}`;
        const sourcePath = join(folder, name);
        await writeFile(sourcePath, bytes, { mode: 0o600 });
        const address = `zundra-sub-file://${upload}/${index}`;
        this.#files.set(address, { name, sourcePath, size: bytes.length });
        addresses.push(address);
      }
      signal?.throwIfAborted();
      return await consume(addresses);
    } finally {
      for (const address of addresses) this.#files.delete(address);
      await rm(folder, { recursive: true, force: true });
    }
  }
}
