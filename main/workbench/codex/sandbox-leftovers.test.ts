import { mkdirSync, mkdtempSync, readdirSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { expect, onTestFinished, test } from "vitest";
import { tidyAfterSandbox } from "./sandbox-leftovers.ts";

test.runIf(process.platform === "linux")(
  "a stopped sandbox leaves nothing in the user's folder, and what is the user's stays",
  async () => {
    const folder = mkdtempSync(join(tmpdir(), "zundra-sandbox-"));
    onTestFinished(() => rmSync(folder, { recursive: true }));
    for (const name of [".git", ".codex", ".agents", "beds"]) mkdirSync(join(folder, name));
    writeFileSync(join(folder, ".codex/config.toml"), "");
    await tidyAfterSandbox([folder], Date.now() + 60_000);
    expect(readdirSync(folder)).toHaveLength(4);
    await tidyAfterSandbox([folder, join(folder, "gone")], Date.now() - 60_000);
    expect(readdirSync(folder).toSorted()).toEqual([".codex", "beds"]);
  },
);
