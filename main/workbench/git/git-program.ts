import { findTool } from "@zundra/gateway/executables";
import { runSystemCommand } from "@zundra/system/system-command";

/** On a Mac without Apple's developer tools this one only offers to install them, in a window of the system. */
const appleStub = "/usr/bin/git";

let hasAppleTools = false;

/**
 * The user's git by its whole path: by its name alone, Windows would start one that lies in the folder where the
 * asking process stands.
 */
export function gitProgram(
  platform: NodeJS.Platform = process.platform,
  run = runSystemCommand,
  find = findTool,
): string | undefined {
  const program = find("git");
  if (platform !== "darwin" || program !== appleStub) return program;
  hasAppleTools ||= run("/usr/bin/xcode-select", ["-p"]).status === 0;
  return hasAppleTools ? program : undefined;
}
