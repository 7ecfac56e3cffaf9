import { join } from "node:path";
import { programFolder } from "@zundra/system/program-folder";

/** The program that agents start to reach tools of ours. */
export const bridgeProgram = (): { command: string; args: string[] } => ({
  command: process.execPath,
  args: [join(programFolder, "dist/helpers/tool-bridge.mjs")],
});
