import { setTimeout as delay } from "node:timers/promises";
import { isRecord } from "@zundra/protocol/values";
import type { GeminiClient } from "./client.ts";
import { InteractionsError, readFailure } from "./failure.ts";

export interface UploadInput {
  bytes: Uint8Array<ArrayBuffer>;
  mime: string;
}

interface StoredFile {
  /** "files/…" */
  name: string;
  uri: string;
  state?: string;
}

/** Between two looks at a file that the service still reads. */
const lookEveryMs = 1_000;
const readableWithinMs = 120_000;
const unreadable = "The Gemini API's answer can't be read.";

/** Uploads files for as long as `consume` works, and deletes them afterwards, whatever happened. */
export async function withUploads<Result>(
  client: GeminiClient,
  files: readonly UploadInput[],
  signal: AbortSignal | undefined,
  consume: (addresses: string[]) => Promise<Result>,
): Promise<Result> {
  const stored: StoredFile[] = [];
  try {
    for (const file of files) stored.push(await upload(client, file, signal));
    for (const file of stored) await untilReadable(client, file, signal);
    return await consume(stored.map(({ uri }) => uri));
  } finally {
    // They would vanish by themselves after two days.
    const gone = stored.map(({ name }) => client.ask(name, { method: "DELETE" }));
    await Promise.allSettled(gone);
  }
}

async function upload(
  client: GeminiClient,
  { bytes, mime }: UploadInput,
  signal: AbortSignal | undefined,
): Promise<StoredFile> {
  const begun = await client.ask("files", {
    isUpload: true,
    body: "{}",
    headers: {
      "x-goog-upload-protocol": "resumable",
      "x-goog-upload-command": "start",
      "x-goog-upload-header-content-length": String(bytes.length),
      "x-goog-upload-header-content-type": mime,
    },
    signal,
  });
  await begun.body?.cancel();
  const address = begun.headers.get("x-goog-upload-url");
  if (!address) throw new InteractionsError(502, unreadable);
  const response = await client.send(address, {
    body: bytes,
    headers: {
      "content-type": mime,
      "x-goog-upload-offset": "0",
      "x-goog-upload-command": "upload, finalize",
    },
    signal,
  });
  if (!response.ok) throw await readFailure(response, "");
  const answer: unknown = await response.json();
  return storedFile(isRecord(answer) ? answer.file : undefined);
}

async function untilReadable(
  client: GeminiClient,
  file: StoredFile,
  signal: AbortSignal | undefined,
): Promise<void> {
  const giveUpAt = performance.now() + readableWithinMs;
  for (let { state } = file; state === "PROCESSING";) {
    if (performance.now() > giveUpAt)
      throw new InteractionsError(504, "The file is still being read.");
    await delay(lookEveryMs, undefined, signal && { signal });
    const response = await client.ask(file.name, { method: "GET", signal });
    ({ state } = storedFile(await response.json()));
    if (state === "FAILED") throw new InteractionsError(400, "The file can't be read.");
  }
}

function storedFile(value: unknown): StoredFile {
  if (isRecord(value) && typeof value.name === "string" && typeof value.uri === "string") {
    return value as unknown as StoredFile;
  }
  throw new InteractionsError(502, unreadable);
}
