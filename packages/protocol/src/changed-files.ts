import { structuredContentOf } from "./tool-results.ts";
import { isRecord } from "./values.ts";

interface ChangingItem {
  id?: string | undefined;
  type?: string | undefined;
  status?: string | undefined;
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

/** What was refused or never came about has changed nothing. Of a turn that broke off, the checkpoint knows more. */
const withoutEffect = new Set(["declined", "failed", "interrupted", "inProgress", "starting"]);

const deviceWriteTools = new Set(["device_fs_write", "device_fs_move", "device_fs_remove"]);

/** How many files the turns from `firstTurnId` on changed, each counted once. */
export function countChangedFiles(turns: readonly ChangingTurn[], firstTurnId?: string): number {
  const first = firstTurnId ? turns.findIndex(({ id }) => id === firstTurnId) : 0;
  const [count = 0] = first < 0 ? [] : changedFileCounts(turns.slice(first)).values();
  return count;
}

/** The same for every turn, by its id, from the first on. */
export function changedFileCounts(turns: readonly ChangingTurn[]): Map<string, number> {
  const files = new Set<string>();
  const shortPaths = shortPathsOf(turns);
  let isDeviceTouched = false;
  const counts = turns.toReversed().map((turn): [string, number] => {
    for (const path of pathsOf(turn.checkpoint?.files, "relativePath", "path")) files.add(path);
    for (const item of withNested(turn.items)) {
      for (const path of changedPaths(item)) files.add(shortPaths.get(path) ?? path);
    }
    isDeviceTouched ||= Boolean(turn.touchedDevices?.length);
    return [turn.id, files.size || Number(isDeviceTouched)];
  });
  return new Map(counts.toReversed());
}

/** Agents name a file by its whole path, checkpoints by that in the chat's folder. */
function shortPathsOf(turns: readonly ChangingTurn[]): Map<string, string> {
  const short = new Map<string, string>();
  for (const { checkpoint } of turns) {
    for (const file of Array.isArray(checkpoint?.files) ? checkpoint.files : []) {
      const [path] = pathsOf([file], "path");
      const [relativePath] = pathsOf([file], "relativePath");
      if (path && relativePath) short.set(path, relativePath);
    }
  }
  return short;
}

function* withNested(items: readonly ChangingItem[] = []): Generator<ChangingItem> {
  const waiting = [...items];
  for (let item = waiting.pop(); item; item = waiting.pop()) {
    yield item;
    for (const child of item.items ?? []) waiting.push(child);
  }
}

function changedPaths(item: ChangingItem): string[] {
  if (item.type === "fileChange") {
    return withoutEffect.has(item.status ?? "") ? [] : pathsOf(item.changes, "path", "filePath");
  }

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
