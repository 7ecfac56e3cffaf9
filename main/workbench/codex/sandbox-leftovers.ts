import { lstat, readdir, readFile, realpath, rmdir } from "node:fs/promises";
import { join } from "node:path";
import { setTimeout as sleep } from "node:timers/promises";

/**
 * What the tool's sandbox keeps commands from making: in the place of each that is missing it puts an empty
 * folder while a command runs, all within some milliseconds.
 */
const guarded = [".git", ".agents", ".codex"];
/** The last of them. Nobody else makes an empty one, so it tells which of the others came with it. */
const witness = ".aws";
const togetherMs = 1000;
/** A sandbox that was told to end needs a moment. */
const pausesMs = [0, 300, 1000];

/**
 * Takes away the empty folders that sandboxes have left in `folders`, as one does that is ended in the middle of
 * its work. Those of a sandbox that still runs stay: they guard its edges. So does every folder that the user
 * or an agent has made. Never rejects.
 */
export async function tidyAfterSandbox(folders: () => readonly string[]): Promise<void> {
  if (process.platform !== "linux") return;
  for (const pause of pausesMs) {
    await sleep(pause, undefined, { ref: false });
    const left = (await Promise.all(folders().map(leftovers))).flat();
    if (left.length === 0) return;
    const mounted = await mountedPlaces();
    for (const path of left) {
      // Only an empty folder can be removed like this.
      if (!mounted.has(path)) await rmdir(path).catch(() => undefined);
    }
  }
}

/** The witness comes last: without it nobody would know the others again. */
async function leftovers(folder: string): Promise<string[]> {
  const place = await realpath(folder).catch(() => undefined);
  const last = place && (await emptyFolder(join(place, witness)));
  if (!last) return [];
  const others = await Promise.all(guarded.map((name) => emptyFolder(join(place, name))));
  const together = others.filter((found) => found !== undefined);
  return [...together, last]
    .filter(({ bornMs }) => Math.abs(bornMs - last.bornMs) < togetherMs)
    .map(({ path }) => path);
}

interface EmptyFolder {
  path: string;
  bornMs: number;
}

async function emptyFolder(path: string): Promise<EmptyFolder | undefined> {
  try {
    const status = await lstat(path);
    const { birthtimeMs: bornMs } = status;
    // Some file systems don't know when a folder was made.
    if (!status.isDirectory() || bornMs === 0 || (await readdir(path)).length > 0) return undefined;
    return { path, bornMs };
  } catch {
    // It isn't there, or is somebody else's.
    return undefined;
  }
}

/** Where something is mounted for any process: each sandbox has a view of its own. */
async function mountedPlaces(): Promise<Set<string>> {
  const names = (await readdir("/proc").catch(() => [])).filter((name) => /^\d+$/.test(name));
  const views = await Promise.all(
    names.map((name) => readFile(`/proc/${name}/mountinfo`, "utf8").catch(() => "")),
  );
  const lines = new Set(views.flatMap((view) => view.split("\n")));
  return new Set([...lines].map((line) => unescaped(line.split(" ")[4] ?? "")));
}

const unescaped = (path: string) =>
  path.replace(/\\(\d{3})/g, (_escape, code: string) => String.fromCodePoint(parseInt(code, 8)));
