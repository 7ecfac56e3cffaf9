import { mkdtempSync, readdirSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { expect, test } from "vitest";
import { listFolder } from "./list-folder.ts";

test("a folder of several portions is listed whole and in order", async () => {
  const folder = mkdtempSync(join(tmpdir(), "list-folder-"));
  try {
    expect(await listFolder(folder)).toEqual([]);
    for (let file = 0; file < 2500; file += 1) writeFileSync(join(folder, `${file}.ts`), "");
    const names = (await listFolder(folder)).map(({ name }) => name);
    expect(names).toEqual(readdirSync(folder).toSorted());
  } finally {
    rmSync(folder, { recursive: true });
  }
});
