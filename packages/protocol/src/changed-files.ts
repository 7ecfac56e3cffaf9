import { structuredContentOf } from "./tool-results.ts";
import { isRecord } from "./values.ts";

interface ChangingItem {
  id?: string | undefined;
  type?: string | undefined;
  tool?: string | undefined;
  name?: string | undefined;
  changes?: unknown;
  arguments?: unknown;
  result?: unknown;
  mediaResult?: unknown;
  items?: readonly ChangingItem[] | undefined;
}

export interface ChangingTurn {
  id: string;
  items?: readonly ChangingItem[] | undefined;
  checkpoint?: { files?: unknown } | null | undefined;
  /** Devices on which the turn changed something that no item tells. */
  touchedDevices?: readonly string[] | undefined;
}

const deviceWriteTools = new Set(["device_fs_write", "device_fs_move", "device_fs_remove"]);

/** How many files the turns from `firstTurnId` on changed, each counted once. */
export function countChangedFiles(turns: readonly ChangingTurn[], firstTurnId?: string): number {
  const first = firstTurnId ? turns.findIndex(({ id }) => id === firstTurnId) : 0;
  if (first < 0) return 0;

  const files = new Set<string>();
  for (const turn of turns.slice(first)) addChangedFiles(files, turn);
  return files.size;
}

/** The same for every turn, by its id. */
export function changedFileCounts(turns: readonly ChangingTurn[]): Map<string, number> {
  const files = new Set<string>();
  const counts = new Map<string, number>();
  for (const turn of turns.toReversed()) {
    addChangedFiles(files, turn);
    counts.set(turn.id, files.size);
  }
  return counts;
}

function addChangedFiles(files: Set<string>, turn: ChangingTurn): void {
  for (const path of pathsOf(turn.checkpoint?.files, "relativePath", "path")) files.add(path);
  if (turn.touchedDevices?.length && files.size === 0) files.add(`device-touch:${turn.id}`);
  for (const item of withNested(turn.items)) {
    for (const path of changedPaths(item)) files.add(path);
  }
}

function* withNested(items: readonly ChangingItem[] = []): Generator<ChangingItem> {
  const waiting = [...items];
  for (let item = waiting.pop(); item; item = waiting.pop()) {
    yield item;
    for (const child of item.items ?? []) waiting.push(child);
  }
}

function changedPaths(item: ChangingItem): string[] {
  if (item.type === "fileChange") return pathsOf(item.changes, "path", "filePath");

  const tool = (item.tool || item.name || "").replace(/^mcp__[^_]+__/, "");
  if (!deviceWriteTools.has(tool)) return [];
  const target = item.mediaResult ?? structuredContentOf(item.result) ?? item.arguments;
  const [path = item.id] = pathsOf([target], "resolvedPath", "path", "toPath", "fromPath");
  return path ? [path] : [];
}

/** For each record of `list` the first of its fields `keys` that holds a path. */
function pathsOf(list: unknown, ...keys: string[]): string[] {
  if (!Array.isArray(list)) return [];
  return list.filter(isRecord).flatMap((record) => {
    const paths = keys.map((key) => record[key]).filter((path) => typeof path === "string");
    return paths.map((path) => path.trim()).find((path) => path !== "") ?? [];
  });
}
