import { join } from "node:path";
import { programFolder } from "@zundra/system/program-folder";

/** The folder of the built program. The read-only files that it is shipped with lie in `../resources`. */
export const gatewayDistPath = join(programFolder, "dist");
