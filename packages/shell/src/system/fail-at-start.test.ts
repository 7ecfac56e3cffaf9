import { mkdtempSync, readFileSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { delimiter, join } from "node:path";
import { expect, onTestFinished, test, vi } from "vitest";
import { failAtStart } from "./fail-at-start.ts";

test.runIf(process.platform === "linux")(
  "whoever reads why the program didn't start may start it again",
  async () => {
    const folder = mkdtempSync(join(tmpdir(), "zundra-failure-"));
    onTestFinished(() => rmSync(folder, { recursive: true }));
    const told = join(folder, "told");
    writeFileSync(join(folder, "zenity"), `#!/bin/sh\necho "$*" > "${told}"`, { mode: 0o755 });
    const program = join(folder, "program.mjs");
    writeFileSync(program, `import fs from "fs"; fs.appendFileSync("${told}", process.argv[2])`);
    vi.stubEnv("PATH", folder + delimiter + process.env.PATH);
    vi.stubEnv("DISPLAY", ":0");
    vi.spyOn(process, "argv", "get").mockReturnValue(["node", program, "again"]);
    vi.spyOn(console, "error").mockReturnValue();
    const exit = vi.spyOn(process, "exit").mockReturnValue(undefined as never);
    failAtStart("No start", "The disk is full.");
    expect(exit).toHaveBeenCalledWith(1);
    const isTold = /--text=The disk is full\. .*\nagain$/;
    await vi.waitFor(() => expect(readFileSync(told, "utf8")).toMatch(isTold), 10_000);
    vi.restoreAllMocks();
    vi.unstubAllEnvs();
  },
);
