import { spawn } from "node:child_process";
import { once } from "node:events";
import { copyFileSync, mkdtempSync, realpathSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { expect, onTestFinished, test } from "vitest";
import { useOf } from "./activity.ts";
import type { Installation } from "./installation.ts";

test("whatever runs from a tool keeps it as it is, but for what the program ends before an update", async () => {
  const packageRoot = realpathSync(mkdtempSync(join(tmpdir(), "zundra-used-tool-")));
  onTestFinished(() => rmSync(packageRoot, { recursive: true }));
  const path = join(packageRoot, "codex");
  copyFileSync("/bin/sleep", path);
  // A launcher with the tool below it.
  const own = spawn("sh", ["-c", `'${path}' 60 & wait`], { detached: true });
  const users = spawn(path, ["60"], { detached: true });
  onTestFinished(() => void process.kill(-own.pid!, "SIGKILL"));
  await Promise.all([once(own, "spawn"), once(users, "spawn")]);

  const installation: Installation = {
    id: "codex-cli",
    path,
    launcher: path,
    identity: null,
    version: null,
    origin: { source: "native", packageRoot },
  };
  expect(await useOf(installation, [own.pid!])).toContain("Finish the active tasks");
  users.kill("SIGKILL");
  await once(users, "exit");
  await expect.poll(() => useOf(installation)).toContain("Finish the active tasks");
  expect(await useOf(installation, [own.pid!])).toBeNull();
});
