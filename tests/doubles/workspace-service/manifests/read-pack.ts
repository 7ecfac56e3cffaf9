import { gunzipSync } from "node:zlib";
import type { ManifestPack } from "@zundra/protocol/manifest";
import { Decompress } from "fzstd";
import { sha256 } from "../files/blob-store.ts";
import { WrongRequest } from "../transport/refusal.ts";

export interface PackMember {
  /** Where its bytes begin in the unpacked archive. */
  offset: number;
  size: number;
}

const block = 512;
const wrong = (why: string) => new WrongRequest(`a pack ${why}`);

/** The files in a pack, by their hashes. */
export function readPack(bytes: Buffer, pack: ManifestPack): Map<string, PackMember> {
  if (bytes.length !== pack.size) throw wrong("has another size");
  const tar = unpack(bytes, pack);
  if (tar.length !== pack.decodedSize) throw wrong("is longer or shorter once it is unpacked");
  const members = new Map<string, PackMember>();
  let last = "";
  let at = 0;
  while (tar[at]) {
    const name = tar.toString("latin1", at, tar.indexOf(0, at));
    const size = Number.parseInt(tar.toString("latin1", at + 124, at + 135), 8);
    const offset = at + block;
    if (sha256(tar.subarray(offset, offset + size)) !== name) throw wrong("has a wrong member");
    if (name <= last) throw wrong("isn't in order");
    members.set(name, { offset, size });
    last = name;
    at = offset + Math.ceil(size / block) * block;
  }
  const rest = tar.subarray(at);
  if (rest.length !== 2 * block || rest.some(Boolean)) throw wrong("doesn't end as it should");
  return members;
}

function unpack(bytes: Buffer, { codec = "gzip", decodedSize }: ManifestPack): Buffer {
  try {
    if (codec === "gzip") return gunzipSync(bytes, { maxOutputLength: decodedSize + 1 });
    const parts: Uint8Array[] = [];
    new Decompress((part) => parts.push(part)).push(bytes, true);
    return Buffer.concat(parts);
  } catch {
    throw wrong("can't be unpacked");
  }
}
