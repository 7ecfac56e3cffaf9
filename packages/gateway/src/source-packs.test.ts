import { expect, test } from "vitest";
import { makePack } from "../../../tests/doubles/workspace-service/manifests/make-pack.ts";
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
