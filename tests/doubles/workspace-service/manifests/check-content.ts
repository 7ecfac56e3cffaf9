import { createDecipheriv } from "node:crypto";
import type { CasManifest, ChunkRef } from "@zundra/protocol/manifest";
import { settings } from "@zundra/protocol/settings";
import { sha256 } from "../files/blob-store.ts";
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
  bytes: Buffer;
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
  const join = (whole: StoredObject, chunks: readonly ChunkRef[] | undefined): Buffer => {
    const isShort = chunks?.slice(0, -1).some(({ size }) => size < smallestChunk);
    if (isShort) throw new WrongRequest("a file is cut into pieces of at least 4 MiB");
    const bytes = chunks ? Buffer.concat(chunks.map(read)) : read(whole);
    return expectSum(bytes, whole);
  };
  const open = ({ envelopeId, path, bytes }: Sealed): Buffer => {
    const envelope = stored.key(envelopeId);
    if (!envelope) throw new Refusal(409, "file_key_missing");
    const place = [settings.cloud.envelopeLabel, 3, manifest.workspaceId, path, envelopeId];
    return unseal(bytes, envelope, JSON.stringify(place));
  };

  const packs = new Map<string, Map<string, PackMember>>();
  for (const pack of manifest.packs ?? []) packs.set(pack.sha256, readPack(read(pack), pack));
  for (const entry of manifest.entries) {
    if (entry.tier === "C") join(entry, entry.chunks);
    if (entry.tier === "E") {
      const { envelopeId, aadPath: path = entry.relPath, chunks } = entry;
      const bytes = join({ sha256: entry.ciphertextSha256, size: entry.ciphertextSize }, chunks);
      expectSum(open({ envelopeId, path, bytes }), entry);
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
  const bytes = join({ sha256: ciphertextSha256, size: ciphertextSize ?? bundle.size }, chunks);
  const plain = envelopeId ? open({ envelopeId, path: ".git.bundle", bytes }) : bytes;
  expectSum(plain, bundle);
}

function expectSum(bytes: Buffer, { sha256: hash, size }: StoredObject): Buffer {
  if (bytes.length !== size || sha256(bytes) !== hash) {
    throw new WrongRequest("the content has another size or hash");
  }
  return bytes;
}

function unseal(bytes: Buffer, { key, nonce, tag }: FileKey, place: string): Buffer {
  const [secret, start, seal] = [key, nonce, tag].map((text) => Buffer.from(text, "base64"));
  const decipher = createDecipheriv("aes-256-gcm", secret!, start!);
  decipher.setAuthTag(seal!).setAAD(Buffer.from(place));
  try {
    return Buffer.concat([decipher.update(bytes), decipher.final()]);
  } catch {
    throw new WrongRequest("an encrypted file doesn't open with its key in its place");
  }
}
