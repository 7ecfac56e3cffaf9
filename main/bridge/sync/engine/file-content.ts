import { createHash } from "node:crypto";
import { readSync, type Stats } from "node:fs";
import { ChunkCutter } from "@zundra/protocol/chunks";
import type { ChunkRef } from "@zundra/protocol/manifest";
import { credentialScanner, secretStarts } from "@zundra/protocol/secrets";
import { BridgeError } from "../../context.ts";
import { withSteadyFile } from "../../worker/file-reads.ts";

const pieceBytes = 1024 * 1024;
/** A secret may begin in one piece and end in the next. */
const carriedBytes = 2048;

export interface FileContent {
  sha256: string;
  size: number;
  /** Of a file that is stored in several pieces. */
  chunks?: ChunkRef[];
}

/** Does something with one piece after the other of a file of the folder in which this process stands. */
export function readInPieces(
  name: string,
  status: Stats,
  take: (bytes: Buffer) => void,
  part: { offset: number; length: number } = { offset: 0, length: status.size },
): void {
  const { offset, length } = part;
  withSteadyFile(name, status, (file) => {
    // One buffer serves all.
    const buffer = Buffer.allocUnsafe(Math.min(pieceBytes, length));
    const end = offset + length;
    for (let at = offset; at < end;) {
      const read = readSync(file, buffer, 0, Math.min(buffer.length, end - at), at);
      if (read === 0) throw new BridgeError("conflict");
      take(buffer.subarray(0, read));
      at += read;
    }
  });
}

/** Learns a file's hash and those of its pieces while its bytes go by. */
export class ContentMeter {
  readonly #whole = createHash("sha256");
  readonly #cutter = new ChunkCutter();
  readonly #chunks: ChunkRef[] = [];
  #chunk = createHash("sha256");
  #start = 0;
  #size = 0;

  add(bytes: Uint8Array): void {
    this.#whole.update(bytes);
    let start = 0;
    for (let end = this.#cutter.findEnd(bytes); end; end = this.#cutter.findEnd(bytes, start)) {
      this.#addToChunk(bytes.subarray(start, end));
      this.#endChunk();
      start = end;
    }
    this.#addToChunk(bytes.subarray(start));
  }

  finish(): FileContent {
    const sha256 = this.#whole.digest("hex");
    if (this.#chunks.length === 0) return { sha256, size: this.#size };
    if (this.#size > this.#start) this.#endChunk();
    const chunks = this.#chunks;
    return { sha256, size: this.#size, ...(chunks.length > 1 && { chunks }) };
  }

  #addToChunk(bytes: Uint8Array): void {
    this.#chunk.update(bytes);
    this.#size += bytes.length;
  }

  #endChunk(): void {
    const [offset, size] = [this.#start, this.#size - this.#start];
    this.#chunks.push({ sha256: this.#chunk.digest("hex"), size, offset });
    this.#chunk = createHash("sha256");
    this.#start = this.#size;
  }
}

/** Finds keys and tokens in a file while its bytes go by. Most files hold nothing that even begins like one. */
export class SecretFinder {
  #end = Buffer.alloc(0);
  found = false;

  add(bytes: Buffer): void {
    if (this.found) return;
    const window = this.#end.length > 0 ? Buffer.concat([this.#end, bytes]) : bytes;
    this.found =
      secretStarts.some((start) => window.includes(start, 0, "latin1")) &&
      credentialScanner().push(window);
    this.#end = Buffer.from(window.subarray(-carriedBytes));
  }
}
