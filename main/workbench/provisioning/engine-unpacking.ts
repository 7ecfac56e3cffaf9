import { createHash } from "node:crypto";
import { createReadStream, createWriteStream } from "node:fs";
import { pipeline } from "node:stream/promises";
import { createBrotliDecompress } from "node:zlib";
import type { EngineArtifact } from "./engine-artifacts.ts";

const pieceSize = 256 * 1024;

const damaged = "The official engine archive failed integrity verification.";

/** Unpacks the engine and proves archive and executable, reading the archive once. */
export async function unpackAndVerify(
  archivePath: string,
  executablePath: string,
  artifact: EngineArtifact,
  signal: AbortSignal,
): Promise<void> {
  const archive = new Measure(["sha256", "sha512"], {
    maximumBytes: artifact.compressedSize,
    tooLong: "The official engine archive exceeds its expected size.",
    signal,
  });
  const executable = new Measure(["sha256"], {
    maximumBytes: artifact.executableSize,
    tooLong: "The extracted engine exceeds its expected size.",
    signal,
  });
  await pipeline(
    createReadStream(archivePath, { highWaterMark: pieceSize }),
    (pieces: AsyncIterable<Buffer>) => archive.pass(pieces),
    createBrotliDecompress({ chunkSize: pieceSize }),
    (pieces: AsyncIterable<Buffer>) => executable.pass(pieces),
    // After a power cut, an engine with lost bytes could never be replaced.
    createWriteStream(executablePath, { flags: "wx", mode: 0o700, flush: true }),
  ).catch((error: NodeJS.ErrnoException) => {
    const isDecompression = /^(?:ERR__|Z_)/.test(error.code ?? "");
    throw isDecompression ? new Error(damaged, { cause: error }) : error;
  });
  const { compressedSize, compressedSha256, archiveSha512 } = artifact;
  if (!archive.is(compressedSize, [compressedSha256, archiveSha512])) throw new Error(damaged);
  if (!executable.is(artifact.executableSize, [artifact.executableSha256])) {
    throw new Error("The extracted engine failed integrity verification.");
  }
}

interface MeasureLimits {
  maximumBytes: number;
  tooLong: string;
  signal: AbortSignal;
}

/** Counts and digests what passes by. */
class Measure {
  readonly #hashes;
  readonly #limits: MeasureLimits;
  #bytes = 0;

  constructor(algorithms: string[], limits: MeasureLimits) {
    this.#hashes = algorithms.map((algorithm) => createHash(algorithm));
    this.#limits = limits;
  }

  async *pass(pieces: AsyncIterable<Buffer>): AsyncGenerator<Buffer> {
    for await (const piece of pieces) {
      this.#limits.signal.throwIfAborted();
      this.#bytes += piece.length;
      if (this.#bytes > this.#limits.maximumBytes) throw new Error(this.#limits.tooLong);
      for (const hash of this.#hashes) hash.update(piece);
      yield piece;
    }
  }

  /** Ends the measure. */
  is(bytes: number, digests: string[]): boolean {
    const found = this.#hashes.map((hash) => hash.digest("hex"));
    return this.#bytes === bytes && found.every((digest, at) => digest === digests[at]);
  }
}
