import { readdirSync, readFileSync, statSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { gunzipSync, gzipSync } from "node:zlib";
import { expect, it } from "vitest";
import { unpackPackage } from "./package-archive.ts";
import { packageArchive, temporaryFolder, type PackedEntry } from "./testing/package-fixtures.ts";

async function unpack(archive: Buffer, maximumBytes = 1000, folder = temporaryFolder()) {
  const path = join(temporaryFolder(), "archive.tgz");
  writeFileSync(path, archive);
  await unpackPackage(path, folder, { maximumBytes, signal: new AbortController().signal });
  return folder;
}

function extended(line: string): PackedEntry {
  const length = line.length + 2 + `${line.length + 4}`.length;
  return { path: "PaxHeader", type: "x", content: `${length} ${line}\n` };
}

const longName = `package/${"folder/".repeat(20)}file`;

it("a package is unpacked with its folders, long names and permissions", async () => {
  const folder = await unpack(
    packageArchive([
      { path: "package/bin/", type: "5" },
      { path: "package/bin/tool", content: "x".repeat(600) },
      extended(`path=${longName}`),
      { path: "package/cut", content: "a" },
      { path: "././@LongLink", type: "L", content: `${longName}2\0` },
      { path: "package/cut", content: "b" },
    ]),
  );
  expect(readFileSync(join(folder, "bin/tool"), "utf8")).toBe("x".repeat(600));
  expect(statSync(join(folder, "bin/tool")).mode & 0o777).toBe(0o700);
  const file = join(folder, longName.replace("package/", ""));
  expect([readFileSync(file, "utf8"), readFileSync(`${file}2`, "utf8")]).toEqual(["a", "b"]);
});

it.each<[string, PackedEntry[]]>([
  ["a way out", [{ path: "package/../../x" }]],
  ["another folder", [{ path: "other/x" }]],
  ["an absolute path", [{ path: "/package/x" }]],
  ["a backslash", [{ path: "package\\x" }]],
  ["a link", [{ path: "package/x", type: "2" }]],
  ["a second name of a file", [{ path: "package/x", type: "1" }]],
  ["a way out behind a harmless name", [extended("path=package/../x"), { path: "package/x" }]],
])("a package with %s is refused", async (_what, entries) => {
  const archive = packageArchive([{ path: "package/first" }, ...entries]);
  const folder = temporaryFolder();
  await expect(unpack(archive, 1000, folder)).rejects.toThrow(
    "The agent archive contains an unsafe entry.",
  );
  expect(readdirSync(folder)).toEqual(["first"]);
});

it("a package may fill its limit but not pass it", async () => {
  const entries = [
    { path: "package/first", content: "x".repeat(400) },
    { path: "package/b", content: "y" },
  ];
  await unpack(packageArchive(entries), 401);
  await expect(unpack(packageArchive(entries), 400)).rejects.toThrow(
    "The extracted agent exceeds its size limit.",
  );
});

it("a package may end in more filling than is read at a time", async () => {
  const tar = gunzipSync(packageArchive([{ path: "package/first" }]));
  const folder = await unpack(gzipSync(Buffer.concat([tar, Buffer.alloc(3 * 1024 * 1024)])));
  expect(readdirSync(folder)).toEqual(["first"]);
});

it.each<[string, PackedEntry[]]>([
  ["a folder in a file", [{ path: "package/a" }, { path: "package/a/b" }]],
  ["a file twice", [{ path: "package/a" }, { path: "package/a" }]],
  [
    "a name that no disk takes",
    [{ path: "x", type: "L", content: `package/${"a".repeat(300)}` }, { path: "package/a" }],
  ],
  ["a line without a length", [{ path: "x", type: "x", content: "12 path=abc\nxyz" }]],
])("a package with %s is refused", async (_what, entries) => {
  await expect(unpack(packageArchive(entries))).rejects.toThrow("The agent archive is damaged.");
});

it("filling without end is not read to its end", async () => {
  const tar = gunzipSync(packageArchive([{ path: "package/first" }]));
  const endless = gzipSync(Buffer.concat([tar, Buffer.alloc(20 * 1024 * 1024)]));
  await expect(unpack(endless)).rejects.toThrow("The extracted agent exceeds its size limit.");
});

it("a damaged package is refused", async () => {
  const tar = gunzipSync(packageArchive([{ path: "package/first", content: "x".repeat(999) }]));
  const changed = Buffer.from(tar);
  changed.write("y", 9);
  for (const damaged of [changed, tar.subarray(0, 1000), tar.subarray(0, 100)]) {
    await expect(unpack(gzipSync(damaged))).rejects.toThrow("The agent archive is damaged.");
  }
});
