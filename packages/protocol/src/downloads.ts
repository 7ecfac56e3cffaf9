import * as z from "zod/mini";
import { ManifestPack } from "./manifest.ts";
import {
  httpsUrlSchema,
  portablePathSchema,
  recordIdSchema,
  safeIntegerSchema,
  sha256HexSchema,
} from "./schemas.ts";

const count = safeIntegerSchema;
const name = portablePathSchema.check(z.regex(/^[^/]*$/));
const whole = { name, size: count, sha256: sha256HexSchema };
const MiB = 1024 * 1024;

/** A file that only the device has on which its chat lives. */
const onDevice = z.object({
  name,
  size: count,
  sha256: z.optional(z.string()),
  device: z.object({
    chatId: recordIdSchema,
    path: portablePathSchema,
    version: sha256HexSchema,
  }),
});

const oneObject = z.object({ ...whole, url: httpsUrlSchema });

const chunk = z.object({
  sha256: sha256HexSchema,
  size: count.check(z.gt(0)),
  offset: count,
  url: httpsUrlSchema,
});

const inChunks = z.object({ ...whole, chunks: z.array(chunk).check(z.minLength(1)) }).check(
  z.refine(({ chunks }) => {
    let end = 0;
    return chunks.every(({ offset, size }) => offset === end && (end += size) > 0);
  }, "Noncontiguous download"),
  z.refine(
    ({ chunks, size }) => chunks.reduce((sum, chunk) => sum + chunk.size, 0) === size,
    "Download size mismatch",
  ),
);

/** A small file among others in one archive. */
const inPack = z
  .object({
    ...whole,
    size: count.check(z.lt(2 * MiB)),
    pack: z.object({
      ref: ManifestPack,
      url: httpsUrlSchema,
      offset: count.check(z.gte(512), z.multipleOf(512)),
    }),
  })
  .check(
    z.refine(
      ({ size, pack }) => pack.offset + size <= pack.ref.decodedSize - 1024,
      "Invalid download member",
    ),
  );

/** Where a file of a cloud chat can be had. */
export const DownloadSource = z.union([onDevice, oneObject, inChunks, inPack]);
export type DownloadSource = z.infer<typeof DownloadSource>;

/** Whether both lead to the same content, maybe at other addresses. */
export function sameDownloadSource(a: DownloadSource, b: DownloadSource): boolean {
  return JSON.stringify(contentOf(a)) === JSON.stringify(contentOf(b));
}

function contentOf(source: DownloadSource): unknown[] {
  const { size, sha256 } = source;
  if ("device" in source) {
    const { chatId, path, version } = source.device;
    return ["device", size, chatId, path, version];
  }
  if ("chunks" in source) {
    return ["chunks", size, sha256, source.chunks.map((one) => [one.sha256, one.size, one.offset])];
  }
  if ("pack" in source) {
    const { ref, offset } = source.pack;
    return ["pack", size, sha256, offset, ref.sha256, ref.size, ref.decodedSize, ref.codec];
  }
  return ["object", size, sha256];
}
