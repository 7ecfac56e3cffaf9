import { expect, test, vi } from "vitest";
import type { UploadInput } from "./interactions.ts";
import { understandMedia } from "./media-understanding.ts";
import type { GoogleClient } from "./research/google-client.ts";
import { readDocument } from "./research/reading-threads.ts";
import type { Research } from "./research/research.ts";

const picture = Buffer.from("89504e470d0a1a0a0000", "hex");
const megabyte = 2 ** 20;

const withUploadedFiles = (
  files: readonly UploadInput[],
  _signal: unknown,
  consume: (addresses: string[]) => Promise<unknown>,
) => consume(files.map((_file, index) => `file ${index}`));

/** Has a model look at files of these sizes in megabytes; gives the parts of the question. */
async function look(tool: string, args: object, start: Buffer, ...sizes: number[]) {
  const generateContent = vi.fn<GoogleClient["generateContent"]>(() =>
    Promise.resolve({ candidates: [{ content: { parts: [{ text: "Birds." }] } }] }),
  );
  const answer = await understandMedia(
    {} as Research,
    tool,
    { paths: sizes.map((size, index) => `/${index}.${size}.mp4`), ...args },
    {
      client: { generateContent, withUploadedFiles } as unknown as GoogleClient,
      model: "model",
      signal: new AbortController().signal,
      readPath: (path) =>
        Promise.resolve({
          bytes: Buffer.concat([start, Buffer.alloc(Number(path.split(".")[1]) * megabyte)]),
        }),
      progress: () => undefined,
      length: 1_000,
      videoMetadata: new Map(),
    },
  );
  expect(answer).toMatchObject({ text: "Birds.", source: "gemini" });
  const [[, body] = []] = generateContent.mock.calls;
  const [question] = (body?.contents ?? []) as { parts: object[] }[];
  return question?.parts ?? [];
}

test("what doesn't fit into the request is sent before it", async () => {
  const parts = await look("inspect_images", {}, picture, 6, 6, 6, 1);
  const files = parts.filter((part) => !("text" in part));
  expect(files.map((part) => Object.keys(part)[0])).toEqual([
    "inlineData",
    "inlineData",
    "fileData",
    "inlineData",
  ]);
  expect(files[2]).toEqual({ fileData: { fileUri: "file 0", mimeType: "image/png" } });
});

test.each([1, 9])("of a video of %i MB only the wanted part is watched", async (size) => {
  const range = { start_seconds: 10, end_seconds: 20 };
  const parts = await look("inspect_video", range, Buffer.alloc(0), size);
  expect(parts[1]).toMatchObject({ videoMetadata: { startOffset: "10s", endOffset: "20s" } });
});

test("of a recording the model is asked for the wanted part alone", async () => {
  const range = { start_seconds: 600, end_seconds: 720 };
  const [heading] = await look("inspect_audio", range, Buffer.alloc(0), 1);
  expect(heading).toEqual({ text: "1. 0.1.mp4, only the part from 10:00 to 12:00:" });
});

test("of each document the agent gets the text, or why there is none", async () => {
  const files = {
    "/a.csv": Buffer.from("Größe;5", "latin1"),
    "/b.xls": Buffer.from("d0cf11e0", "hex"),
  };
  const answer = await understandMedia(
    { readDocument } as Research,
    "read_document",
    { paths: Object.keys(files) },
    {
      client: {} as GoogleClient,
      model: "model",
      signal: new AbortController().signal,
      readPath: (path) => Promise.resolve({ bytes: files[path as keyof typeof files] }),
      progress: () => undefined,
      length: 1_000,
      videoMetadata: new Map(),
    },
  );
  expect(answer).toMatchObject({ partialFailure: true, source: "local" });
  expect(answer.text).toMatch(/^## a\.csv\n\nGröße;5\n\nb\.xls: .+Save it as \.xlsx/);
});
