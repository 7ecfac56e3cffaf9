import { mkdirSync, mkdtempSync, readdirSync, rmSync, symlinkSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { setTimeout as sleep } from "node:timers/promises";
import { expect, onTestFinished, test } from "vitest";
import { tidyAfterSandbox } from "./sandbox-leftovers.ts";

test.runIf(process.platform === "linux")(
  "a stopped sandbox leaves nothing in the user's folder, and what somebody has made stays",
  async () => {
    const folder = mkdtempSync(join(tmpdir(), "zundra-sandbox-"));
    onTestFinished(() => rmSync(folder, { recursive: true }));
    const make = (...names: string[]) => names.forEach((name) => mkdirSync(join(folder, name)));
    const tidied = async () => {
      await tidyAfterSandbox(() => [folder, join(folder, "gone")]);
      return readdirSync(folder).toSorted();
    };
    make(".codex", ".git", "beds");
    expect(await tidied()).toEqual([".codex", ".git", "beds"]);
    rmSync(join(folder, ".git"), { recursive: true });
    await sleep(1100);

    // The sandbox finds one of them, and makes the others.
    make(".git", ".agents", ".aws");
    expect(await tidied()).toEqual([".codex", "beds"]);
    make(".git", ".aws");
    writeFileSync(join(folder, ".git/HEAD"), "");
    symlinkSync(join(folder, "beds"), join(folder, ".agents"));
    expect(await tidied()).toEqual([".agents", ".codex", ".git", "beds"]);
  },
);
