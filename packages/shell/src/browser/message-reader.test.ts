import { expect, test } from "vitest";
import { createMessageReader } from "./message-reader.ts";

test("messages arrive whole, however they were cut", () => {
  const messages = ["first", "", "ü".repeat(50), "last"];
  const stream = Buffer.from(`${messages.join("\0")}\0rest`);
  for (const size of [1, 3, 60, stream.length]) {
    const seen: string[] = [];
    const read = createMessageReader((message) => seen.push(message.toString()));
    for (let at = 0; at < stream.length; at += size) read(stream.subarray(at, at + size));
    expect(seen).toEqual(messages);
  }
});
