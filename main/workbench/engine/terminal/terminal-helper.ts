import { join } from "node:path";
import { programFolder } from "@zundra/system/program-folder";
import { resolveNativeHelper } from "../../../platform/native-helper.ts";

export interface TerminalHelperPlaces {
  /** The program runs from its sources, and finds what was built beside them. */
  isDevelopment?: boolean;
  resourcesFolder?: string;
}

/** The program that gives others a terminal. Nothing where it wasn't built for this computer. */
export function resolveZundraTerminalHelper({
  isDevelopment = false,
  resourcesFolder = join(programFolder, "resources"),
}: TerminalHelperPlaces = {}): string | undefined {
  return resolveNativeHelper({
    name: "zundra-terminal",
    source: "zundra-terminal.c",
    folder: join(resourcesFolder, "zundra-terminal"),
    developmentCache: isDevelopment ? join(programFolder, "dist", "zundra-terminal") : undefined,
    buildPrefix: "",
  });
}
