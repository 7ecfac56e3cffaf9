import { isAbsolute } from "node:path";
import { MediaInputError } from "@zundra/gateway/interactions";
import { UnsafeFileError } from "@zundra/system/read-file";
import { readSteadyFile } from "@zundra/system/read-steady-file";
import type { ToolLeaseOwner } from "../service/service-options.ts";

/** Bytes. */
const largestFile = 64 * 1024 * 1024;

/** What an agent is told of a file that it doesn't get. */
export interface RefusalWords {
  outside: string;
  /** No file at all, or more than may be read. */
  unfit: string;
  /** Another file has taken its place on the way to it. */
  exchanged: string;
  changed: string;
}

const mediaWords: RefusalWords = {
  outside: "Supply a file from this conversation or its authorized folders.",
  unfit: "This file exceeds the 64 MB reading limit.",
  exchanged: "The file changed while its access was being checked.",
  changed: "The file changed while it was being read.",
};

/** The bytes of a file that the chat may read. Fails with a sentence for the agent. */
function readAuthorizedMedia(
  path: string,
  validate: ToolLeaseOwner["validateReference"],
  signal?: AbortSignal,
): Promise<Buffer> {
  return readAuthorized(path, validate, { signal, maximumBytes: largestFile, words: mediaWords });
}

export interface AuthorizedReading {
  signal?: AbortSignal | undefined;
  maximumBytes: number;
  words: RefusalWords;
}

export async function readAuthorized(
  path: string,
  validate: ToolLeaseOwner["validateReference"],
  { signal, maximumBytes, words }: AuthorizedReading,
): Promise<Buffer> {
  signal?.throwIfAborted();
  if (!isAbsolute(path) || !validate) throw new MediaInputError(words.outside);
  let first: string | undefined;
  const allowed = (asked: string) => {
    const real = validate(asked);
    first ??= real;
    if (real !== first) throw new MediaInputError(words.exchanged);
    return real;
  };
  try {
    return await readSteadyFile(path, { maximumBytes, allowed, signal });
  } catch (error) {
    signal?.throwIfAborted();
    if (error instanceof MediaInputError) throw error;
    throw new MediaInputError(wordsFor(error, words), { cause: error });
  }
}

function wordsFor(error: unknown, { outside, unfit, exchanged, changed }: RefusalWords): string {
  if (error instanceof UnsafeFileError) return error.problem === "changed" ? changed : unfit;
  const { code } = error as NodeJS.ErrnoException;
  if (code === "ENOENT") return "There is no such file.";
  return code === "ELOOP" ? exchanged : outside;
}

/** The same, wherever the owner's files lie. */
export async function readOwnedFile(
  { readPath, validateReference }: ToolLeaseOwner,
  path: string,
  signal: AbortSignal,
): Promise<Uint8Array> {
  if (readPath) return (await readPath(path, signal)).bytes;
  return readAuthorizedMedia(path, validateReference, signal);
}
