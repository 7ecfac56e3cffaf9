import { readFileSync } from "node:fs";
import { join } from "node:path";
import { setTimeout as sleep } from "node:timers/promises";
import { describe, expect, it } from "vitest";
import { downloadRuntimeArchive, type ArchiveRequest } from "./archive-download.ts";
import type { Pause } from "./archive-transfer.ts";
import {
  ArchiveHost,
  integrityOf,
  temporaryFolder,
  type Answer,
} from "./testing/package-fixtures.ts";

const mebibyte = 1024 * 1024;
const large = Buffer.alloc(8 * mebibyte, "an archive that is worth several connections ");
const small = large.subarray(1);

function download(archive: Buffer, host: ArchiveHost, more: Partial<ArchiveRequest> = {}) {
  const path = join(temporaryFolder(), "archive");
  const progress: number[] = [];
  const pauses: number[] = [];
  const size = downloadRuntimeArchive({
    url: "https://registry.npmjs.org/agent.tgz",
    path,
    bytes: archive.length,
    integrity: integrityOf(archive),
    signal: new AbortController().signal,
    fetchImpl: host.fetch,
    pause: async (milliseconds) => pauses.push(milliseconds),
    onProgress: (received) => progress.push(received),
    ...more,
  });
  return { size, path, progress, pauses };
}

/** The third connection breaks early. */
function cutOnce(answer: Answer, request: number): Answer {
  return request === 3 ? { ...answer, body: answer.body.subarray(0, 10), breaks: true } : answer;
}

describe("an archive comes", () => {
  const ranges = Array.from(
    { length: 8 },
    (_, at) => `bytes=${at * mebibyte}-${(at + 1) * mebibyte - 1}`,
  );
  const whole = (answer: Answer): Answer => ({ ...answer, status: 200, headers: {}, body: large });

  it.each([
    ["in eight ranges", large, undefined, ranges],
    ["at once when it is small", small, undefined, [undefined]],
    ["at once from a server without ranges", large, whole, [ranges[0]]],
    [
      "whole though a connection breaks",
      large,
      cutOnce,
      [...ranges, `bytes=${2 * mebibyte + 10}-${3 * mebibyte - 1}`],
    ],
  ])("%s", async (_how, archive, change, requests) => {
    const host = new ArchiveHost(archive, change);
    const { size, path, progress, pauses } = download(archive, host);
    expect(await size).toBe(archive.length);
    expect(readFileSync(path).equals(archive)).toBe(true);
    expect(host.requests).toEqual(requests);
    expect(progress.at(-1)).toBe(archive.length);
    expect(pauses).toEqual(change === cutOnce ? [2000] : []);
  });

  it.each([undefined, large.length])(
    "though the first request fails twice, size %s",
    async (bytes) => {
      const host = new ArchiveHost(large, (answer, request) => {
        if (request === 1) throw new TypeError("fetch failed");
        return request === 2 ? { ...answer, status: 503 } : answer;
      });
      const { size, pauses } = download(large, host, { bytes });
      expect(await size).toBe(large.length);
      expect(pauses).toEqual([2000, 4000]);
    },
  );

  it("in ranges, too, when only its server knows its size", async () => {
    const host = new ArchiveHost(large);
    expect(await download(large, host, { bytes: undefined }).size).toBe(large.length);
    expect(host.requests).toEqual(["bytes=0-0", ...ranges]);
  });
});

describe("an archive is refused", () => {
  const unavailable = "The official agent archive could not be downloaded.";
  it.each<[string, Buffer, (answer: Answer) => Partial<Answer>, string]>([
    ["that isn't there", large, () => ({ status: 404 }), unavailable],
    ["from another host", large, () => ({ url: "https://example.org/agent.tgz" }), unavailable],
    [
      "from an insecure address",
      large,
      () => ({ url: "http://registry.npmjs.org/a" }),
      unavailable,
    ],
    [
      "that changes its size meanwhile",
      large,
      () => ({ headers: { "content-range": "bytes 0-1048575/9" } }),
      "The official archive range changed.",
    ],
    [
      "that sends more than was asked for",
      large,
      ({ body }) => ({ body: Buffer.concat([body, Buffer.from("!")]) }),
      "The official archive range exceeds its size.",
    ],
    [
      "that is cut again and again",
      large,
      () => ({ body: Buffer.alloc(0), breaks: true }),
      "The official archive range was interrupted.",
    ],
    [
      "that is cut in one stream",
      small,
      () => ({ breaks: true }),
      "The official archive response was incomplete.",
    ],
    [
      "that ends early",
      small,
      ({ body }) => ({ body: body.subarray(9) }),
      "The agent archive size changed.",
    ],
    [
      "without an end",
      small,
      () => ({ body: Buffer.alloc(256 * mebibyte + 1) }),
      "The agent archive exceeds its download limit.",
    ],
    [
      "with other bytes",
      small,
      ({ body }) => ({ body: Buffer.alloc(body.length) }),
      "The agent archive did not match its pinned integrity.",
    ],
  ])("%s", async (_why, archive, change, message) => {
    const host = new ArchiveHost(archive, (answer) => ({ ...answer, ...change(answer) }));
    await expect(download(archive, host).size).rejects.toThrow(message);
  });
});

it("a range that fails for good is the reason why the others end", async () => {
  const host = new ArchiveHost(large, (answer) => ({ ...answer, breaks: true, body: small }));
  let pauses = 0;
  const pause: Pause = async (_milliseconds, signal) => {
    pauses += 1;
    if (pauses === 1) await sleep(60_000, undefined, { signal });
  };
  await expect(download(large, host, { pause }).size).rejects.toThrow("exceeds its size");
});

it("a withdrawn download ends with the reason of its withdrawal", async () => {
  const controller = new AbortController();
  const host = new ArchiveHost(large, (answer) => {
    controller.abort(new Error("No longer wanted."));
    return answer;
  });
  await expect(download(large, host, { signal: controller.signal }).size).rejects.toThrow(
    "No longer wanted.",
  );
});
