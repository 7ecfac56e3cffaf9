import { createHash } from "node:crypto";
import { sha256HexSchema } from "@zundra/protocol/schemas";
import { type BlobOwner, placeOfTurnFile } from "@zundra/protocol/signed-addresses";
import * as z from "zod/mini";
import { readAtMost } from "../network/read-at-most.ts";

const mostBytes = 24 * 1024 * 1024;

const storedFile = z.looseObject({
  url: z.string(),
  name: z.string().check(z.regex(/^[^/\\\p{Cc}]+$/u)),
  size: z.int().check(z.gte(1), z.lte(mostBytes)),
  sha256: sha256HexSchema,
  mimeType: z.string(),
});
type StoredFile = z.infer<typeof storedFile>;

export interface MessageFile {
  name: string;
  mimeType: string;
  bytes: Buffer;
}

/** What is said when something is wrong with a file. */
interface FileFailures {
  unavailable: string;
  damaged: string;
}

export interface FileRules extends FileFailures {
  /** Where the files of a message may lie. */
  place: RegExp;
  unsupported: string;
}

/** Fetches the files that come with a message, one after the other. The first that isn't right ends it. */
export async function fetchMessageFiles(
  files: unknown,
  rules: FileRules,
  owner: BlobOwner,
  signal: AbortSignal,
): Promise<MessageFile[]> {
  const fetched: MessageFile[] = [];
  let left = mostBytes;
  for (const given of Array.isArray(files) ? (files as unknown[]) : []) {
    const { data: file } = storedFile.safeParse(given);
    left -= file?.size ?? 0;
    const place = file && placeOfTurnFile(file.url, owner);
    if (!file || left < 0 || place === undefined || !rules.place.test(place)) {
      throw new Error(rules.unsupported);
    }
    const { name, mimeType } = file;
    fetched.push({ name, mimeType, bytes: await fetchFile(file, rules, signal) });
  }
  return fetched;
}

/** Fetches all of it, or fails. */
export async function fetchFile(
  { url, size, sha256 }: Pick<StoredFile, "url" | "size" | "sha256">,
  { unavailable, damaged }: FileFailures,
  signal: AbortSignal,
): Promise<Buffer> {
  const response = await fetch(url, { redirect: "error", signal });
  if (!response.ok || Number(response.headers.get("content-length")) !== size) {
    await response.body?.cancel();
    throw new Error(unavailable);
  }
  const bytes = await readAtMost(response, size);
  const isWhole =
    bytes?.length === size && createHash("sha256").update(bytes).digest("hex") === sha256;
  if (!bytes || !isWhole) throw new Error(damaged);
  return bytes;
}
