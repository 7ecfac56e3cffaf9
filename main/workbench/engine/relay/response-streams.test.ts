import { Readable } from "node:stream";
import { text } from "node:stream/consumers";
import { expect, test } from "vitest";
import { ZundraAcpEventStream } from "./event-stream.ts";
import { type ModelUsage, ZundraAcpUsageStream } from "./usage-stream.ts";

test.each([
  [
    "other line ends and fields",
    ': hi\r\nevent: x\r\ndata: {"a": 1}\r\n\r\n',
    'data: {"a": 1}\n\n',
  ],
  ["an event on two lines", 'data: {"a":\rdata: 1}\r\r', 'data: {"a":1}\n\n'],
  ["an end that is missing", "data:1\n\ndata: 2", "data: 1\n\ndata: 2\n\n"],
  ["events without content", "data\n\ndata: \n\n\n\n: ping\n\n", ""],
  ["letters of several bytes", "data: ☃\n\n", "data: ☃\n\n"],
])("an event becomes one line: %s", async (_name, sent, expected) => {
  // However the bytes arrive.
  for (const size of [1, 7, 1000]) {
    const bytes = Buffer.from(sent);
    const pieces = Array.from({ length: Math.ceil(bytes.length / size) }, (_, index) =>
      bytes.subarray(index * size, (index + 1) * size),
    );
    expect(await text(Readable.from(pieces).pipe(new ZundraAcpEventStream()))).toBe(expected);
  }
});

test("lines that make no event together break the answer off", async () => {
  const stream = Readable.from([Buffer.from("data: {\ndata: 1\n\n")]);
  await expect(text(stream.compose(new ZundraAcpEventStream()))).rejects.toThrow("JSON");
});

const counted = (counts: object) => JSON.stringify({ usageMetadata: counts });
const whole = { promptTokenCount: 7, totalTokenCount: 12, thoughtsTokenCount: 2 };

test.each<[string, boolean, string, Partial<ModelUsage> | undefined]>([
  [
    "the last event",
    true,
    `data: ${counted({ ...whole, totalTokenCount: 8 })}\n\ndata: {}\n\ndata: ${counted({ ...whole, candidatesTokenCount: 3 })}\n\n`,
    { inputTokens: 7, outputTokens: 5, reasoningOutputTokens: 2, totalTokens: 12 },
  ],
  [
    "an answer on several lines",
    false,
    `{\n"usageMetadata":\n${JSON.stringify(whole)}}`,
    { outputTokens: 2 },
  ],
  ["no total", true, `data: ${counted({ promptTokenCount: 1 })}\n\n`, undefined],
  ["a long answer", false, counted(whole).padEnd(4_194_305), undefined],
  ["a long event", true, `data: ${counted(whole).padEnd(4_194_305)}\n\n`, undefined],
])(
  "an answer passes unchanged and tells what it used: %s",
  async (_name, isStream, sent, expected) => {
    let used: ModelUsage | undefined;
    const stream = new ZundraAcpUsageStream(isStream, (usage) => (used = usage));
    expect(await text(Readable.from([Buffer.from(sent)]).pipe(stream))).toBe(sent);
    expect([used]).toMatchObject([expected]);
  },
);
