import { type BlobOwner, isDownloadAddress } from "@zundra/protocol/signed-addresses";
import { piecesOf } from "../bytes.ts";

/** Whose files are fetched, and until when. */
export interface StoreAccess extends BlobOwner {
  signal: AbortSignal;
}

interface StoredObject {
  size: number;
  /** Where it is; with `isNew`, at an address that wasn't used yet. */
  locate: (isNew: boolean) => Promise<string>;
}

/** In milliseconds: after so many, the next attempt begins. */
const pauses = [0, 2000, 5000];

export const damaged = (): Error => new Error("Download integrity failed");

/**
 * The bytes of an object of the blob store, as they arrive. After a break it goes on where it was. What they are is
 * the reader's to check; here they only have the right number.
 */
export async function* readObject(
  access: StoreAccess,
  { size, locate }: StoredObject,
): AsyncGenerator<Uint8Array, void, void> {
  let passed = 0;
  for (let failures = 0; ;) {
    const before = passed;
    try {
      const address = await locate(failures > 0);
      for await (const bytes of fetchObject(access, address, size, passed)) {
        passed += bytes.length;
        yield bytes;
      }
      return;
    } catch (error) {
      access.signal.throwIfAborted();
      if (passed > before) failures = 0;
      const pause = pauses[failures];
      // A broken line is told in no other way.
      if (!(error instanceof TypeError) || pause === undefined) throw error;
      failures += 1;
      await new Promise((resolve) => setTimeout(resolve, pause));
      access.signal.throwIfAborted();
    }
  }
}

async function* fetchObject(
  { signal, ...owner }: StoreAccess,
  address: string,
  size: number,
  skipped: number,
): AsyncGenerator<Uint8Array, void, void> {
  if (!isDownloadAddress(address, owner)) throw new Error("Invalid download source");
  const answer = await fetch(address, { credentials: "omit", redirect: "error", signal });
  const told = Number(answer.headers.get("content-length"));
  if (!answer.ok || !answer.body || told !== size) {
    await answer.body?.cancel();
    throw new Error("Download unavailable");
  }
  let start = 0;
  for await (const bytes of piecesOf(answer.body)) {
    const fresh = bytes.subarray(Math.max(0, skipped - start));
    start += bytes.length;
    if (start > size) throw damaged();
    if (fresh.length > 0) yield fresh;
  }
  if (start !== size) throw damaged();
}
