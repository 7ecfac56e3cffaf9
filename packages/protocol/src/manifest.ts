import * as z from "zod/mini";
import { validRelativeLinkTarget } from "./paths.ts";
import {
  boundedMap,
  boundedText,
  httpsUrlSchema,
  portablePathSchema,
  recordIdSchema,
  safeIntegerSchema,
  sha256HexSchema,
  timestampSchema,
} from "./schemas.ts";

const MiB = 1024 * 1024;
const maxEntries = 100_000;
const maxChunks = 1_000_000;

const count = safeIntegerSchema;
const positive = count.check(z.gt(0));
const mode = count.check(z.lte(0o777));
const commitHash = z.string().check(z.regex(/^[0-9a-f]{40,64}$/));

/** Where the files of a chat live. */
export const StorageMode = z.enum(["cloud", "git", "local"]);
export type StorageMode = z.infer<typeof StorageMode>;

const SyncStatus = z.enum([
  "local",
  "preparing",
  "syncing",
  "complete",
  "paused-quota",
  "disconnected",
  "conflict",
]);
export type SyncStatus = z.infer<typeof SyncStatus>;

/** A piece of a file that is stored in pieces. */
export const ChunkRef = z.strictObject({
  sha256: sha256HexSchema,
  size: positive.check(z.lte(8 * MiB)),
  offset: count,
});
export type ChunkRef = z.infer<typeof ChunkRef>;

const chunks = z.optional(z.array(ChunkRef).check(z.minLength(1), z.maxLength(maxChunks)));

const common = {
  relPath: portablePathSchema,
  mode,
  mtimeMs: z.number().check(z.gte(0)),
};

/** A file whose content is known by its hash; small ones may lie inside a pack. */
const smallFile = z.strictObject({
  ...common,
  tier: z.literal("A"),
  size: count.check(z.lte(4 * MiB)),
  sha256: sha256HexSchema,
  packSha256: z.optional(sha256HexSchema),
  /** Where its bytes begin in the unpacked archive. */
  offset: z.optional(count),
});

/** A large file that is described but not stored. */
const describedFile = z.strictObject({
  ...common,
  tier: z.literal("B"),
  size: count.check(z.gt(4 * MiB), z.lte(512 * MiB)),
  lfsOid: z.optional(sha256HexSchema),
  mimeType: z.optional(boundedText(128)),
});

/** A file stored by its hash, whole or in pieces. */
const storedFile = z.strictObject({
  ...common,
  tier: z.literal("C"),
  size: positive,
  sha256: sha256HexSchema,
  chunks,
});

const emptyFolder = z.strictObject({ ...common, tier: z.literal("D"), size: z.literal(0) });

const encryptedFile = z.strictObject({
  ...common,
  tier: z.literal("E"),
  size: count,
  /** Of the plain content. */
  sha256: sha256HexSchema,
  envelopeId: recordIdSchema,
  /** The path that the encryption is bound to, where it isn't the file's own. */
  aadPath: z.optional(portablePathSchema),
  ciphertextSha256: sha256HexSchema,
  ciphertextSize: count,
  chunks,
});

/** A secret: that it exists is told, its content never leaves the device. */
const heldBackFile = z.strictObject({
  ...common,
  tier: z.literal("S"),
  size: count.check(z.lte(4 * MiB)),
  reason: z.enum(["env_file", "private_key", "secret_pattern", "credential_file"]),
  envKeys: z.optional(
    z.array(z.string().check(z.regex(/^[A-Za-z_][A-Za-z0-9_.-]{0,127}$/))).check(z.maxLength(256)),
  ),
});

const link = z.strictObject({
  ...common,
  tier: z.literal("L"),
  size: z.literal(0),
  target: boundedText(4096, 1),
});

export const ManifestEntry = z.discriminatedUnion("tier", [
  smallFile,
  describedFile,
  storedFile,
  emptyFolder,
  encryptedFile,
  heldBackFile,
  link,
]);
export type ManifestEntry = z.infer<typeof ManifestEntry>;

/** An archive with many small files. */
export const ManifestPack = z.strictObject({
  sha256: sha256HexSchema,
  size: positive.check(z.lte(32 * MiB)),
  /** At least one header and the end mark. */
  decodedSize: count.check(z.gte(1536), z.lte(32 * MiB)),
  codec: z.optional(z.enum(["gzip", "zstd"])),
});
export type ManifestPack = z.infer<typeof ManifestPack>;

const commit = z.strictObject({
  sha: z.string().check(z.regex(/^[0-9a-f]{7,64}$/)),
  subject: boundedText(240),
  author: z.optional(boundedText(120)),
  at: z.optional(boundedText(64)),
});

const baseBlob = z.union([
  sha256HexSchema,
  z.strictObject({ sha256: sha256HexSchema, size: count.check(z.lte(4 * MiB)) }),
]);

const gitBundle = z
  .strictObject({
    sha256: sha256HexSchema,
    size: positive,
    chunks,
    envelopeId: z.optional(recordIdSchema),
    ciphertextSha256: z.optional(sha256HexSchema),
    ciphertextSize: z.optional(positive),
  })
  .check(
    z.refine(({ envelopeId, ciphertextSha256, ciphertextSize }) => {
      const given = [envelopeId, ciphertextSha256, ciphertextSize].filter((value) => value != null);
      return given.length === 0 || given.length === 3;
    }, "An encrypted bundle needs its envelope, hash and size"),
  );

/** What is known of the repository that a folder belongs to. */
export const GitState = z.strictObject({
  repoFingerprint: z.optional(boundedText(200, 4)),
  remoteUrl: z.optional(boundedText(512)),
  branch: z.nullable(boundedText(255, 1)),
  headCommit: z.nullable(commitHash),
  stateSha256: z.optional(sha256HexSchema),
  detached: z.optional(z.boolean()),
  dirtyCount: z.optional(count),
  ahead: z.optional(count),
  behind: z.optional(count),
  recentCommits: z.optional(z.array(commit).check(z.maxLength(30))),
  /** The committed versions of changed files. */
  headBaseBlobs: z.optional(boundedMap(portablePathSchema, baseBlob, maxEntries)),
  bundle: z.optional(gitBundle),
});
export type GitState = z.infer<typeof GitState>;

const conflict = "Conflicting manifest paths or out-of-scope symlink target";

/** Whether all paths can exist beside each other on a system that ignores case. */
function areDistinct(paths: readonly string[]): boolean {
  // With the lowest character between its segments, a folder sorts right before what lies in it.
  const sorted = paths
    .map((path) => path.normalize("NFC").toLowerCase().replaceAll("/", "\0"))
    .toSorted();
  return sorted.every((path, index) => {
    const next = sorted[index + 1];
    return next !== path && !next?.startsWith(`${path}\0`);
  });
}

/** Whether the pieces, in their order, are the whole file. */
function cover(pieces: readonly ChunkRef[] | undefined, size: number): boolean {
  if (!pieces) return true;
  let end = 0;
  for (const piece of pieces) {
    if (piece.offset !== end) return false;
    end += piece.size;
  }
  return end === size;
}

function isSoundEntry(entry: ManifestEntry): boolean {
  if (entry.tier === "L") return validRelativeLinkTarget(entry.relPath, entry.target);
  if (entry.tier === "C") return cover(entry.chunks, entry.size);
  return entry.tier !== "E" || cover(entry.chunks, entry.ciphertextSize);
}

/** The files of a workspace at one moment. */
export const casManifest = z
  .strictObject({
    formatVersion: z.optional(z.literal(3)),
    workspaceId: recordIdSchema,
    /** The revision it was made against; null for the first. */
    baseRevision: z.nullable(recordIdSchema),
    entries: z.array(ManifestEntry).check(z.maxLength(maxEntries)),
    packs: z.optional(z.array(ManifestPack).check(z.maxLength(4096))),
    gitState: z.optional(GitState),
  })
  .check(
    z.refine(({ entries, gitState }) => {
      const bundle = gitState?.bundle;
      return (
        areDistinct(entries.map(({ relPath }) => relPath)) &&
        entries.every(isSoundEntry) &&
        (!bundle || cover(bundle.chunks, bundle.ciphertextSize ?? bundle.size))
      );
    }, conflict),
  );
export type CasManifest = z.infer<typeof casManifest>;

const checkpointFile = z
  .strictObject({
    relativePath: portablePathSchema,
    kind: z.enum(["add", "update", "delete"]),
    beforeHash: z.nullable(sha256HexSchema),
    afterHash: z.nullable(sha256HexSchema),
    /** Where a link led. */
    beforeTarget: z.optional(boundedText(4096)),
    afterTarget: z.optional(boundedText(4096)),
    beforeMode: z.optional(mode),
    afterMode: z.optional(mode),
    reverseDiff: z.optional(boundedText(16 * MiB)),
  })
  .check(
    z.refine(
      ({ kind, beforeHash, afterHash }) =>
        (beforeHash === null) === (kind === "add") && (afterHash === null) === (kind === "delete"),
      "Hashes that don't fit the kind of change",
    ),
  );

const checkpoint = z.strictObject({
  turnId: recordIdSchema,
  createdAt: timestampSchema,
  files: z.array(checkpointFile).check(
    z.maxLength(maxEntries),
    z.refine((files) => areDistinct(files.map(({ relativePath }) => relativePath)), conflict),
  ),
});

/** What the turns of a chat changed, with the files as they are now. */
export const CheckpointBundle = z
  .strictObject({
    workspaceId: recordIdSchema,
    baseRevision: z.nullable(recordIdSchema),
    revision: recordIdSchema,
    checkpoints: z.array(checkpoint).check(z.maxLength(10_000)),
    manifest: casManifest,
  })
  .check(
    z.refine(
      ({ workspaceId, manifest }) => workspaceId === manifest.workspaceId,
      "A manifest of another workspace",
    ),
  );
export type CheckpointBundle = z.infer<typeof CheckpointBundle>;

/** A folder that agents may read beside their own. */
export const ContextAttachmentRecord = z.strictObject({
  id: recordIdSchema,
  chatId: recordIdSchema,
  name: boundedText(255, 1),
  manifest: casManifest.check(
    z.refine(
      ({ entries }) => entries.length <= 5000 && entries.every(({ tier }) => !"ESB".includes(tier)),
      "A reference folder holds at most 5,000 plain files",
    ),
  ),
  readonly: z.literal(true),
  mountPath: z
    .string()
    .check(z.maxLength(4096), z.regex(/^\/context\/(?!\.\.?$)[^/\\]+$/), z.regex(/^[ -\uFFFF]*$/)),
  excludedSecrets: count,
  compressedBytes: count.check(z.lte(100 * MiB)),
});
export type ContextAttachmentRecord = z.infer<typeof ContextAttachmentRecord>;

const upload = z.strictObject({
  sha256: sha256HexSchema,
  url: httpsUrlSchema,
  size: count.check(z.lte(256 * MiB)),
  expiresAt: timestampSchema,
  headers: z.strictObject({
    "content-length": z.string().check(z.regex(/^\d{1,16}$/)),
    "x-amz-checksum-sha256": z.string().check(z.regex(/^[A-Za-z0-9+/]{43}=$/)),
    "if-none-match": z.literal("*"),
  }),
});

/** What the service still lacks of a manifest, and where to send it. */
export const ManifestUploadPlan = z
  .strictObject({
    revision: recordIdSchema,
    manifest: z.optional(casManifest),
    missingHashes: z.array(sha256HexSchema).check(z.maxLength(maxChunks)),
    uploads: z.array(upload).check(z.maxLength(maxChunks)),
  })
  .check(
    z.refine(({ missingHashes, uploads }) => {
      const missing = new Set(missingHashes);
      const isDistinct = missing.size === missingHashes.length;
      const isAsked = uploads.every(({ sha256 }) => missing.delete(sha256));
      return isDistinct && isAsked && missing.size === 0;
    }, "Uploads that don't match the missing files"),
  );
export type ManifestUploadPlan = z.infer<typeof ManifestUploadPlan>;
