import { isAbsolute, relative, resolve } from "node:path";
import type { CheckpointFile, TurnItem } from "@zundra/protocol/records/turn";
import { isRecord } from "@zundra/protocol/values";

/** What a turn's items say of one file. */
export interface NamedChange {
  path: string;
  kind: CheckpointFile["kind"];
  diff?: string;
  /** The file was moved here; how it was changed on the way is told of its former path. */
  movedFrom?: string;
}

const withoutEffect = new Set(["declined", "failed"]);

/** The file changes that the items tell of, helper agents' included, but for those that never happened. */
export function collectItemFileChanges(items: unknown): NamedChange[] {
  if (!Array.isArray(items)) return [];
  return (items as (TurnItem | null)[]).flatMap((item) => {
    if (typeof item !== "object" || item === null) return [];
    return [...changesOf(item), ...collectItemFileChanges(item.items)];
  });
}

function changesOf(item: TurnItem): NamedChange[] {
  if (item.type !== "fileChange" || withoutEffect.has(item.status ?? "")) return [];
  if (!Array.isArray(item.changes)) return [];
  const itemDiff = (item as { diff?: unknown }).diff;
  return (item.changes as EngineChange[]).flatMap((change): NamedChange[] => {
    const path = change.path ?? change.filePath;
    if (typeof path !== "string" || path.trim() === "") return [];
    const diff = [change.diff, itemDiff].find((value) => typeof value === "string");
    const named = path.trim();
    const told = { path: named, kind: readKind(change.kind), ...(diff !== undefined && { diff }) };
    const movedTo = isRecord(change.kind) ? change.kind.move_path : undefined;
    if (typeof movedTo !== "string") return [told];
    return [told, { path: movedTo, kind: "add", movedFrom: named }];
  });
}

/** Engines name the fields of a change in several ways. */
interface EngineChange {
  path?: unknown;
  filePath?: unknown;
  kind?: unknown;
  diff?: unknown;
}

function readKind(value: unknown): CheckpointFile["kind"] {
  const named = typeof value === "string" ? value : (value as { type?: unknown } | null)?.type;
  const kind = typeof named === "string" ? named.toLowerCase() : "update";
  if (kind.startsWith("add") || kind === "create") return "add";
  if (kind.startsWith("del") || kind === "remove") return "delete";
  return "update";
}

/** The last change of each file, by absolute path in the order in which the files appear. */
export function changesByPath(items: unknown, folder: string): Map<string, NamedChange> {
  return new Map(
    collectItemFileChanges(items).map((change) => [resolve(folder, change.path), change]),
  );
}

/** The path as the user reads it: inside the folder without the folder, elsewhere whole. */
export function relativePathOf(folder: string, path: string): string {
  const inside = relative(folder, path).replaceAll("\\", "/");
  return inside === "" || inside.startsWith("..") || isAbsolute(inside) ? path : inside;
}

export function sortByPath<T extends { relativePath: string }>(files: readonly T[]): T[] {
  return files.toSorted((a, b) => a.relativePath.localeCompare(b.relativePath));
}
