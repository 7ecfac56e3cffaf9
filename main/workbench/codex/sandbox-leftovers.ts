import { readdir, readFile, rmdir, stat } from "node:fs/promises";
import { join } from "node:path";
import { setTimeout as sleep } from "node:timers/promises";

/** What the tool's sandbox keeps commands from making. Where it is missing, an empty folder stands for it. */
const guarded = [".git", ".agents", ".codex", ".aws"];
/** A sandbox that was told to end needs a moment. */
const pausesMs = [0, 300, 1000];

/**
 * Takes away the empty folders that a sandbox has made in `folders` since then and left behind, as one does that
 * is ended in the middle of its work. Those of a sandbox that still runs stay: they guard its edges.
 */
export async function tidyAfterSandbox(folders: readonly string[], sinceMs: number): Promise<void> {
  if (process.platform !== "linux") return;
  const paths = folders.flatMap((folder) => guarded.map((name) => join(folder, name)));
  for (const pause of pausesMs) {
    await sleep(pause, undefined, { ref: false });
    const left = await Promise.all(paths.map((path) => isLeftover(path, sinceMs)));
    const found = paths.filter((_path, index) => left[index]);
    if (found.length === 0) return;
    const mounted = await mountedPlaces();
    // Only an empty folder can be removed like this.
    const free = found.filter((path) => !mounted.has(path));
    await Promise.allSettled(free.map((path) => rmdir(path)));
  }
}

async function isLeftover(path: string, sinceMs: number): Promise<boolean> {
  try {
    const { birthtimeMs } = await stat(path);
    return birthtimeMs >= sinceMs && (await readdir(path)).length === 0;
  } catch {
    // It isn't there, or is a file, or somebody else's.
    return false;
  }
}

/** Where something is mounted for any process: each sandbox has a view of its own. */
async function mountedPlaces(): Promise<Set<string>> {
  const names = (await readdir("/proc")).filter((name) => /^\d+$/.test(name));
  const views = await Promise.all(
    names.map((name) => readFile(`/proc/${name}/mountinfo`, "utf8").catch(() => "")),
  );
  const lines = new Set(views.flatMap((view) => view.split("\n")));
  return new Set([...lines].map((line) => unescaped(line.split(" ")[4] ?? "")));
}

const unescaped = (path: string) =>
  path.replace(/\\(\d{3})/g, (_escape, code: string) => String.fromCodePoint(parseInt(code, 8)));
