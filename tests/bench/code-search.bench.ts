import { execFileSync } from "node:child_process";
import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { searchCode } from "../../main/workbench/files/code-search.ts";
import { medianTime, type Benchmark } from "./benchmark.ts";

const words = "const let function return import export value state type number if else for await";

/** 15,000 files of about 2 KB. The last third lies deeper, so that the search reads it before it stops for good. */
function makeFiles(root: string): void {
  const vocabulary = words.split(" ");
  let next = 1;
  const word = () => {
    next = (next * 48_271) % 2_147_483_647;
    return vocabulary[next % vocabulary.length];
  };
  const write = (folder: string, count: number) => {
    mkdirSync(join(root, folder), { recursive: true });
    for (let file = 0; file < count; file += 1) {
      const lines = Array.from({ length: 50 }, () => Array.from({ length: 7 }, word).join(" "));
      if (file === 50) lines.push("the Needle is here");
      writeFileSync(join(root, folder, `${file}.ts`), lines.join("\n"));
    }
  };
  for (let folder = 0; folder < 99; folder += 1) write(`src/${folder}`, 100);
  write("src/0/deep", 5100);
}

const benchmark = (what: string, query: string, isExpression: boolean): Benchmark => ({
  what,
  against: "rg --ignore-case",
  aim: 3,
  async measure() {
    const root = mkdtempSync(join(tmpdir(), "zundra-bench-"));
    try {
      makeFiles(root);
      const { filesSearched, matches } = await searchCode([root], query, isExpression);
      if (filesSearched !== 15_000 || matches.length !== 100) throw new Error("Not all was read.");
      return {
        ours: await medianTime(15, () => searchCode([root], query, isExpression)),
        theirs: await medianTime(15, () =>
          execFileSync("rg", ["--ignore-case", "--line-number", query, root]),
        ),
      };
    } finally {
      rmSync(root, { recursive: true });
    }
  },
});

export default [
  benchmark("search 15,000 files for a text", "the needle", false),
  benchmark("search 15,000 files for an expression", String.raw`\bthe n\w+ is\b`, true),
];
