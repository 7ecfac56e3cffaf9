import { lstatSync, readFileSync, realpathSync } from "node:fs";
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

export interface HelperPlaces {
  /** Of the installed program. */
  resourcesFolder: string;
  /** Where the build leaves it in a development checkout; an installed program looks nowhere else. */
  developmentCache?: string | undefined;
  platform?: NodeJS.Platform;
}

/**
 * The helper for desktop apps, if it was built for this computer from the very source that lies beside it. Only
 * macOS has one.
 */
export function resolveAgentLifecycleHelper({
  resourcesFolder,
  developmentCache,
  platform = process.platform,
}: HelperPlaces): string | undefined {
  if (platform !== "darwin") return undefined;
  const own = join(resourcesFolder, "agent-lifecycle");
  try {
    const source = sha256(readFileSync(join(own, "agent-lifecycle.m")));
    const isShipped = lstatSync(join(own, "agent-lifecycle"), { throwIfNoEntry: false });
    if (isShipped) return helperIn(own, source);
    if (developmentCache === undefined) return undefined;
    const built = join(developmentCache, `appkit-v1-${process.arch}-${source.slice(0, 20)}`);
    const isInCache = isInside(realpathSync(built), realpathSync(developmentCache));
    return isInCache ? helperIn(built, source) : undefined;
  } catch {
    return undefined;
  }
}

function helperIn(folder: string, source: string): string | undefined {
  const helper = realpathSync(join(folder, "agent-lifecycle"));
  const stamp = stampSchema.parse(JSON.parse(readFileSync(join(folder, "BUILD.json"), "utf8")));
  const isOurs = stamp.sourceSha256 === source && stamp.arch === process.arch;
  const isUsable = isInside(helper, realpathSync(folder)) && isExecutable(helper);
  return isOurs && isUsable ? helper : undefined;
}
