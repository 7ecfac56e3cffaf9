import { gzipSync } from "node:zlib";
import { layPack } from "@zundra/protocol/packs";
import { expect, test } from "vitest";
import { makePack } from "../../../tests/doubles/workspace-service/manifests/make-pack.ts";
import { readPack } from "../../../tests/doubles/workspace-service/manifests/read-pack.ts";
import { sha256 } from "@zundra/system/sha256";
import { consumeSourcePack } from "./source-packs.ts";

const texts = ["", "small", "b".repeat(300_000)];
const contents = texts.map((text) => Buffer.from(text));

async function* inPieces(bytes: Buffer): AsyncGenerator<Buffer> {
  for (let at = 0; at < bytes.length; at += 1000) yield bytes.subarray(at, at + 1000);
}

const filesIn = async (...[bytes, pack]: [Buffer, Parameters<typeof consumeSourcePack>[1]]) => {
  const found: string[] = [];
  await consumeSourcePack(inPieces(bytes), pack, (_hash, file) => found.push(file.toString()));
  return found.toSorted((a, b) => a.length - b.length);
};

test.each(["gzip", "zstd"] as const)(
  "files packed with %s come out as they went in",
  async (codec) => {
    const { bytes, pack } = makePack(contents, codec);
    expect(await filesIn(bytes, pack)).toEqual(texts);
    const invalid = "Invalid source pack";
    const tooSmall = { ...pack, decodedSize: pack.decodedSize - 512 };
    await expect(filesIn(bytes, tooSmall)).rejects.toThrow(invalid);
    await expect(filesIn(bytes, { ...pack, decodedSize: pack.decodedSize + 512 })).rejects.toThrow(
      invalid,
    );
  },
);

test("a file with another hash than its name is refused", async () => {
  const { bytes, pack } = makePack(contents, "zstd");
  const wrong = Buffer.from(bytes.toString("latin1").replace("small", "smell"), "latin1");
  await expect(filesIn(wrong, pack)).rejects.toThrow("Invalid source pack");
});

test("the service finds each file that was packed here once, where it was said to be", () => {
  const members = [...contents, ...contents].map((bytes) => ({ sha256: sha256(bytes), bytes }));
  const { tar, offsets } = layPack(members);
  const packed = gzipSync(tar);
  const about = { sha256: sha256(packed), size: packed.length, decodedSize: tar.length };
  const found = [...readPack(packed, about)].map(([hash, { offset }]) => [hash, offset]);
  expect(found).toEqual([...offsets]);
  expect(found).toHaveLength(contents.length);
});
