import { createDecipheriv, createHash } from "node:crypto";
import type { CasManifest, ChunkRef } from "@zundra/protocol/manifest";
import { settings } from "@zundra/protocol/settings";
import { Refusal, WrongRequest } from "../transport/refusal.ts";
import type { StoredObject } from "../files/manifest-objects.ts";
import { readPack, type PackMember } from "./read-pack.ts";

/** With which an encrypted file opens, in base64. */
export interface FileKey {
  key: string;
  nonce: string;
  tag: string;
}

interface Stored {
  read: (hash: string) => Buffer | undefined;
  key: (envelopeId: string) => FileKey | undefined;
}

interface Sealed {
  envelopeId: string;
  path: string;
  pieces: readonly Buffer[];
}

const smallestChunk = 4 * 1024 * 1024;

/** Opens and compares everything that a manifest names, as the device on the other side will. */
export function checkContent(manifest: CasManifest, stored: Stored): void {
  const read = ({ sha256: hash, size }: StoredObject): Buffer => {
    const bytes = stored.read(hash);
    if (!bytes) throw new Refusal(409, "manifest_incomplete");
    if (bytes.length !== size) throw new WrongRequest("the content has another size");
    return bytes;
  };
  const piecesOf = (whole: StoredObject, chunks: readonly ChunkRef[] = []): Buffer[] => {
    const isShort = chunks.slice(0, -1).some(({ size }) => size < smallestChunk);
    if (isShort) throw new WrongRequest("a file is cut into pieces of at least 4 MiB");
    const pieces = chunks.length > 0 ? chunks.map(read) : [read(whole)];
    expectSum(pieces, whole);
    return pieces;
  };
  const open = ({ envelopeId, path, pieces }: Sealed): Iterable<Buffer> => {
    const envelope = stored.key(envelopeId);
    if (!envelope) throw new Refusal(409, "file_key_missing");
    const place = [settings.cloud.envelopeLabel, 3, manifest.workspaceId, path, envelopeId];
    return unseal(pieces, envelope, JSON.stringify(place));
  };

  const packs = new Map<string, Map<string, PackMember>>();
  for (const pack of manifest.packs ?? []) packs.set(pack.sha256, readPack(read(pack), pack));
  for (const entry of manifest.entries) {
    if (entry.tier === "C") piecesOf(entry, entry.chunks);
    if (entry.tier === "E") {
      const { envelopeId, aadPath: path = entry.relPath, chunks } = entry;
      const sealed = { sha256: entry.ciphertextSha256, size: entry.ciphertextSize };
      expectSum(open({ envelopeId, path, pieces: piecesOf(sealed, chunks) }), entry);
    }
    if (entry.tier !== "A") continue;
    const member = entry.packSha256 && packs.get(entry.packSha256)?.get(entry.sha256);
    if (!entry.packSha256) read(entry);
    else if (!member) throw new WrongRequest(`the pack lacks ${entry.relPath}`);
    else if (member.size !== entry.size || member.offset !== (entry.offset ?? member.offset)) {
      throw new WrongRequest(`${entry.relPath} lies elsewhere in its pack`);
    }
  }
  const bundle = manifest.gitState?.bundle;
  if (!bundle) return;
  const { envelopeId, ciphertextSha256 = bundle.sha256, ciphertextSize, chunks } = bundle;
  const sealed = { sha256: ciphertextSha256, size: ciphertextSize ?? bundle.size };
  const pieces = piecesOf(sealed, chunks);
  const plain = envelopeId ? open({ envelopeId, path: ".git.bundle", pieces }) : pieces;
  expectSum(plain, bundle);
}

function expectSum(pieces: Iterable<Buffer>, expected: StoredObject): void {
  const hash = createHash("sha256");
  let size = 0;
  for (const piece of pieces) {
    hash.update(piece);
    size += piece.length;
  }
  if (size !== expected.size || hash.digest("hex") !== expected.sha256) {
    throw new WrongRequest("the content has another size or hash");
  }
}

function* unseal(
  pieces: readonly Buffer[],
  { key, nonce, tag }: FileKey,
  place: string,
): Generator<Buffer> {
  const [secret, start, seal] = [key, nonce, tag].map((text) => Buffer.from(text, "base64"));
  const decipher = createDecipheriv("aes-256-gcm", secret!, start!);
  decipher.setAuthTag(seal!).setAAD(Buffer.from(place));
  for (const piece of pieces) yield decipher.update(piece);
  try {
    yield decipher.final();
  } catch {
    throw new WrongRequest("an encrypted file doesn't open with its key in its place");
  }
}
