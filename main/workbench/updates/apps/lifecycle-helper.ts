import { readFileSync, realpathSync } from "node:fs";
import { join } from "node:path";
import { isExecutable } from "@zundra/gateway/executables";
import { sha256 } from "@zundra/system/sha256";
import * as z from "zod";
import { isInside } from "../agents/origins.ts";

const stampSchema = z.object({
  format: z.literal(1),
  sourceSha256: z.string(),
  arch: z.string(),
});

/**
 * The helper for desktop apps, if it was built for this computer from the very source that lies beside it. Only
 * macOS has one.
 */
export function resolveAgentLifecycleHelper(
  resourcesFolder: string,
  platform: NodeJS.Platform = process.platform,
): string | undefined {
  if (platform !== "darwin") return undefined;
  const folder = join(resourcesFolder, "agent-lifecycle");
  try {
    const helper = realpathSync(join(folder, "agent-lifecycle"));
    const stamp = stampSchema.parse(JSON.parse(readFileSync(join(folder, "BUILD.json"), "utf8")));
    const source = sha256(readFileSync(join(folder, "agent-lifecycle.m")));
    const isOurs = stamp.sourceSha256 === source && stamp.arch === process.arch;
    return isOurs && isInside(helper, realpathSync(folder)) && isExecutable(helper)
      ? helper
      : undefined;
  } catch {
    return undefined;
  }
}
