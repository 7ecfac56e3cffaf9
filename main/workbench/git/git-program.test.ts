import type { SystemCommand } from "@zundra/system/system-command";
import { expect, test, vi } from "vitest";
import { gitProgram } from "./git-program.ts";

test("on a Mac without Apple's developer tools its git isn't started, and another one is", () => {
  const run = vi.fn<SystemCommand>(() => ({ status: 2, output: "" }));
  const find = (found: string, platform: NodeJS.Platform = "darwin") =>
    gitProgram(platform, run, () => found);
  expect(find("/usr/bin/git")).toBeUndefined();
  run.mockReturnValue({ status: 0, output: "/Library/Developer/CommandLineTools\n" });
  expect(find("/usr/bin/git")).toBe("/usr/bin/git");
  expect(run).toHaveBeenCalledTimes(2);
  expect(find("/opt/homebrew/bin/git")).toBe("/opt/homebrew/bin/git");
  expect(find("/usr/bin/git", "linux")).toBe("/usr/bin/git");
  expect(run).toHaveBeenCalledTimes(2);
});
