import { lstatSync, readFileSync, realpathSync } from "node:fs";
import { join } from "node:path";
import { isExecutable } from "@zundra/gateway/executables";
import { sha256 } from "@zundra/system/sha256";
import * as z from "zod";
import { isInside } from "../files/inside.ts";

const stampSchema = z.object({
  format: z.literal(1),
  sourceSha256: z.string(),
  arch: z.string(),
});

export interface NativeHelperPlaces {
  name: string;
  /** Its source file. */
  source: string;
  /** Holds the source, and in an installed program what was made of it. */
  folder: string;
  /** Where the build leaves it in a development checkout; an installed program looks nowhere else. */
  developmentCache?: string | undefined;
  /** How the folder of a build begins. */
  buildPrefix: string;
}

/** One of the native helpers, if it was built for this computer from the very source that lies beside it. */
export function resolveNativeHelper(places: NativeHelperPlaces): string | undefined {
  const { name, folder, developmentCache, buildPrefix } = places;
  try {
    const source = sha256(readFileSync(join(folder, places.source)));
    const isShipped = lstatSync(join(folder, name), { throwIfNoEntry: false });
    if (isShipped) return helperIn(folder, name, source);
    if (developmentCache === undefined) return undefined;
    const build = `${buildPrefix}${process.arch}-${source.slice(0, 20)}`;
    const built = join(developmentCache, build);
    const isInCache = isInside(realpathSync(developmentCache), realpathSync(built));
    return isInCache ? helperIn(built, name, source) : undefined;
  } catch {
    return undefined;
  }
}

function helperIn(folder: string, name: string, source: string): string | undefined {
  const helper = realpathSync(join(folder, name));
  const stamp = stampSchema.parse(JSON.parse(readFileSync(join(folder, "BUILD.json"), "utf8")));
  const isOurs = stamp.sourceSha256 === source && stamp.arch === process.arch;
  const isUsable = isInside(realpathSync(folder), helper) && isExecutable(helper);
  return isOurs && isUsable ? helper : undefined;
}
