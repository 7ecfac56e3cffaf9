import { readFileSync } from "node:fs";
import { join } from "node:path";
import { expect, it } from "vitest";
import { downloadEngineArchive } from "./engine-download.ts";
import { ArchiveHost, temporaryFolder, type Answer } from "./testing/package-fixtures.ts";

const archive = Buffer.from("0123456789".repeat(10));
const ranges = ["0-12", "13-25", "26-38", "39-51", "52-64", "65-77", "78-90", "91-99"].map(
  (range) => `bytes=${range}`,
);
const whole = (answer: Answer): Answer => ({ ...answer, status: 200, headers: {}, body: archive });
const cut = (answer: Answer, length: number): Answer => ({
  ...answer,
  body: answer.body.subarray(0, length),
  breaks: true,
});

async function download(change?: (answer: Answer, request: number) => Answer) {
  const host = new ArchiveHost(archive, change);
  const path = join(temporaryFolder(), "archive");
  const percentages: number[] = [];
  const pauses: number[] = [];
  const done = downloadEngineArchive({
    url: "https://releases.zundra.test/agy.br",
    totalBytes: archive.length,
    path,
    signal: new AbortController().signal,
    fetchImpl: host.fetch,
    onProgress: (percent) => percentages.push(percent),
    pause: async (milliseconds) => void pauses.push(milliseconds),
  });
  const error = await done.then(
    () => undefined,
    (error: Error) => error.message,
  );
  return { error, bytes: readFileSync(path), requests: host.requests, percentages, pauses };
}

it("comes in eight ranges, and only the missing rest of one is asked for again", async () => {
  const { bytes, requests, percentages, pauses } = await download((answer, request) =>
    request === 2 ? cut(answer, 3) : answer,
  );
  expect(bytes).toEqual(archive);
  expect(requests).toEqual([...ranges, "bytes=16-25"]);
  expect(percentages).toEqual(percentages.toSorted((a, b) => a - b));
  expect(percentages.at(-1)).toBe(100);
  expect(pauses).toEqual([250]);
});

it("comes as one stream from a server without ranges, from the start again after a cut", async () => {
  const { bytes, requests } = await download((answer, request) =>
    request === 1 ? cut(whole(answer), 50) : whole(answer),
  );
  expect(bytes).toEqual(archive);
  expect(requests).toEqual([...ranges, undefined]);
});

it.each<[string, (answer: Answer) => Partial<Answer>, string]>([
  [
    "that isn't there",
    () => ({ status: 404 }),
    "The official Zundra engine could not be downloaded.",
  ],
  [
    "that ends early",
    ({ body }) => ({ body: body.subarray(0, 0) }),
    "Incomplete range response while downloading the Zundra runtime.",
  ],
  [
    "with too long answers",
    () => ({ body: archive }),
    "The official engine archive slice exceeded its requested byte range.",
  ],
])("an archive %s fails after three attempts", async (_why, change, message) => {
  const spoilFirst = (answer: Answer) =>
    answer.headers["content-range"]?.startsWith("bytes 0-")
      ? { ...answer, ...change(answer) }
      : answer;
  const { error, requests, pauses } = await download(spoilFirst);
  expect(error).toBe(message);
  expect(requests.filter((range) => range === ranges[0])).toHaveLength(3);
  expect(pauses).toEqual([250, 500]);
});
