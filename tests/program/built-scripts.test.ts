import { execFileSync } from "node:child_process";
import { mkdtempSync, readdirSync, readFileSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { expect, test } from "vitest";

const scripts = join(import.meta.dirname, "../../scripts/built-scripts.mjs");

test("a damaged cache costs time alone, and a script that failed isn't there by half", (context) => {
  const folder = mkdtempSync(join(tmpdir(), "zundra-scripts-"));
  context.onTestFinished(() => rmSync(folder, { recursive: true }));
  const file = join(folder, "script.cjs");
  const run = (code: string) =>
    execFileSync(process.execPath, [
      "--input-type=module",
      "--eval",
      `import { keepCompiled, load } from ${JSON.stringify(scripts)};
      const file = ${JSON.stringify(file)}; ${code}`,
    ]).toString();

  writeFileSync(file, `exports.sum = [1, 2, 3].reduce((a, b) => a + b);`);
  run("keepCompiled(file)");
  const [cache = ""] = readdirSync(folder).filter((name) => name.endsWith(".cache"));
  // As a power cut may leave it.
  const bytes = readFileSync(join(folder, cache));
  writeFileSync(join(folder, cache), bytes.fill(0, bytes.length / 2));
  expect(run("console.log(load(file).sum)")).toBe("6\n");

  writeFileSync(file, `exports.half = 1; throw new Error("no");`);
  const tries = `for (const _ of "12") try { load(file); } catch ({ message }) { console.log(message) }`;
  expect(run(tries)).toBe("no\nno\n");
});
