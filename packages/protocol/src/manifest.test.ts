import { describe, expect, it } from "vitest";
import { workTime } from "../../../tests/work-time.ts";
import {
  casManifest,
  CheckpointBundle,
  ContextAttachmentRecord,
  ManifestPack,
  ManifestUploadPlan,
} from "./manifest.ts";

const sha256 = "a1".repeat(32);
const MiB = 1024 * 1024;
const common = { mode: 0o644, mtimeMs: 1.5 };
const file = (relPath: string, more = {}) => ({
  ...common,
  relPath,
  tier: "A",
  size: 1,
  sha256,
  ...more,
});
const folder = (relPath: string) => ({ ...common, relPath, tier: "D", size: 0 });
const link = (relPath: string, target: string) => ({
  ...common,
  relPath,
  tier: "L",
  size: 0,
  target,
});
const chunked = (size: number, ...pieces: [offset: number, size: number][]) =>
  file("c", {
    tier: "C",
    size,
    chunks: pieces.map(([offset, size]) => ({ sha256, offset, size })),
  });
const manifest = (entries: unknown[], more = {}) => ({
  workspaceId: "ws",
  baseRevision: null,
  entries,
  ...more,
});

describe("a manifest", () => {
  it.each([
    ["files, folders and links", [file("a/b"), folder("c"), link("d/l", "../a/b")]],
    ["names that only begin alike", [file("a"), file("a-b/c"), file("ab")]],
    ["a large file in pieces", [chunked(10, [0, 4], [4, 6])]],
    [
      "a large file that is not stored",
      [{ ...common, relPath: "v", tier: "B", size: 4 * MiB + 1 }],
    ],
  ])("holds %s", (_name, entries) => {
    expect(casManifest.safeParse(manifest(entries)).error).toBeUndefined();
  });

  it.each([
    ["two names that differ in case", [file("a/b"), file("A/B")]],
    ["two spellings of one name", [file("é"), file("e\u0301")]],
    ["a folder and a file in it", [folder("docs"), file("docs-2"), file("docs/x")]],
    ["a link out of the workspace", [link("sub/l", "../../x")]],
    ["a gap between pieces", [chunked(10, [0, 4], [5, 5])]],
    ["a missing piece", [chunked(10, [0, 4], [4, 5])]],
  ])("refuses %s", (_name, entries) => {
    const { error } = casManifest.safeParse(manifest(entries));
    expect(error?.issues.map(({ message }) => message)).toEqual([
      "Conflicting manifest paths or out-of-scope symlink target",
    ]);
  });

  it.each([
    ["a small file that is too large", file("a", { size: 4 * MiB + 1 })],
    ["a file of an unknown kind", file("a", { tier: "X" })],
    ["a field that it doesn't know", file("a", { owner: "me" })],
    ["a path out of the workspace", file("../a")],
  ])("refuses %s", (_name, entry) => {
    expect(casManifest.safeParse(manifest([entry])).success).toBe(false);
  });

  it("needs all or nothing of a bundle's encryption", () => {
    const state = (bundle: object) =>
      manifest([], {
        gitState: { branch: null, headCommit: null, bundle: { sha256, size: 9, ...bundle } },
      });
    const encryption = { envelopeId: "e", ciphertextSha256: sha256, ciphertextSize: 10 };
    expect(casManifest.safeParse(state(encryption)).success).toBe(true);
    expect(casManifest.safeParse(state({ envelopeId: "e" })).success).toBe(false);
  });

  it("is checked in no time, however long its paths are", () => {
    const deep = "a/".repeat(2040);
    const entries = Array.from({ length: 300 }, (_, index) => file(`${deep}${index}`));
    const started = workTime();
    expect(casManifest.safeParse(manifest(entries)).success).toBe(true);
    expect(workTime() - started).toBeLessThan(4000);
  });
});

it("needs room in a pack for one header and the end", () => {
  const pack = { sha256, size: 1, decodedSize: 1536 };
  expect(ManifestPack.safeParse(pack).success).toBe(true);
  expect(ManifestPack.safeParse({ ...pack, decodedSize: 1535 }).success).toBe(false);
});

const checkpointOf = (change: object) => ({
  workspaceId: "ws",
  baseRevision: null,
  revision: "r",
  checkpoints: [
    { turnId: "t", createdAt: "2026-01-01T00:00:00Z", files: [{ relativePath: "a", ...change }] },
  ],
  manifest: manifest([]),
});

it("lets a checkpoint's hashes fit the kind of change", () => {
  const added = { kind: "add", beforeHash: null, afterHash: sha256 };
  expect(CheckpointBundle.safeParse(checkpointOf(added)).success).toBe(true);
  expect(CheckpointBundle.safeParse(checkpointOf({ ...added, kind: "update" })).success).toBe(
    false,
  );
  const foreign = { ...checkpointOf(added), workspaceId: "other" };
  expect(CheckpointBundle.safeParse(foreign).success).toBe(false);
});

const referenceFolder = (entries: unknown[]) => ({
  id: "a",
  chatId: "c",
  name: "docs",
  manifest: manifest(entries),
  readonly: true,
  mountPath: "/context/docs",
  excludedSecrets: 0,
  compressedBytes: 1,
});

it("keeps secrets, stored ciphers and huge folders out of reference folders", () => {
  const secret = { ...common, relPath: ".env", tier: "S", size: 1, reason: "env_file" };
  const many = Array.from({ length: 5001 }, (_, index) => file(`f${index}`));
  expect(ContextAttachmentRecord.safeParse(referenceFolder(many.slice(1))).success).toBe(true);
  expect(ContextAttachmentRecord.safeParse(referenceFolder(many)).success).toBe(false);
  expect(ContextAttachmentRecord.safeParse(referenceFolder([secret])).success).toBe(false);
});

it("mounts a reference folder nowhere but in its own place", () => {
  const accepted = ["/context/..docs", "/context/..", "/context/.", "/context/a/b"].map(
    (mountPath) => ContextAttachmentRecord.safeParse({ ...referenceFolder([]), mountPath }).success,
  );
  expect(accepted).toEqual([true, false, false, false]);
});

const upload = (sha256: string) => ({
  sha256,
  url: "https://files.example/x?signature=1",
  size: 1,
  expiresAt: "2026-01-01T00:00:00+01:00",
  headers: {
    "content-length": "1",
    "x-amz-checksum-sha256": `${"A".repeat(43)}=`,
    "if-none-match": "*",
  },
});

const isPlan = (missingHashes: string[], ...uploads: object[]) =>
  ManifestUploadPlan.safeParse({ revision: "r", missingHashes, uploads }).success;

it("plans exactly one upload for every missing file", () => {
  const other = "b2".repeat(32);
  expect(isPlan([sha256, other], upload(other), upload(sha256))).toBe(true);
  expect(isPlan([sha256, other], upload(sha256), upload(sha256))).toBe(false);
  expect(isPlan([sha256, sha256], upload(sha256), upload(sha256))).toBe(false);
  expect(isPlan([sha256])).toBe(false);
});
