import { existsSync, realpathSync } from "node:fs";
import { basename, dirname, isAbsolute, join, relative, resolve, sep } from "node:path";
import { fileURLToPath } from "node:url";
import type { ChatRecord } from "@zundra/protocol/records/chat";
import type { TurnItem } from "@zundra/protocol/records/turn";
import { isRecord } from "@zundra/protocol/values";
import { isInside } from "../../files/inside.ts";
import { zundraRuntimeHome } from "../../files/runtime-paths.ts";
import { engineFolders } from "../engine/home/private-files.ts";
import type { SkillSources } from "../engine/home/records.ts";
import { copyName, zundraSkillSources } from "./engine-home.ts";

/** For the transcript only: what is read is always the copy, and a path that is shown opens no file. */
export interface SkillReference {
  name: string;
  /** The same file where the user keeps the skill; the engine's own skills have none. */
  sourcePath?: string;
  /** As the tool was given it. */
  readPath: string;
  filePath: string;
  /** Within the skill. */
  relativePath: string;
  /** The text as it was then is the item's result. */
  readSnapshot?: boolean;
}

/** The item itself, or a copy that tells of which skill it has read a file. Never fails. */
export function describeZundraSkillRead(
  item: TurnItem,
  home: string,
  sources: SkillSources,
): TurnItem {
  const readPath = item.skillReference ? undefined : readPathOf(item);
  if (!readPath) return item;
  try {
    const filePath = realOr(readPath);
    const found = ofCopy(filePath, home, sources) ?? ofBuiltIn(filePath, home);
    if (!found) return item;
    const skillReference: SkillReference = { ...found, readPath: givenPathOf(item)!, filePath };
    return { ...item, skillReference };
  } catch {
    return item;
  }
}

/**
 * The same for an item of a stored turn. Only the homes of the chat itself count, whatever path an agent has
 * written there.
 */
export function describeRecordedZundraSkillRead(
  item: TurnItem,
  root: string,
  chatId: string,
): TurnItem {
  const path = item.skillReference ? undefined : readPathOf(item);
  if (!path) return item;
  try {
    const homes = join(realpathSync(zundraRuntimeHome(root)), "acp");
    const [version = "", chat, folder = ""] = relative(homes, realpathSync(path)).split(sep);
    const isHome = /^\d+\.\d+\.\d+$/.test(version) && /^[\da-f]{64}$/.test(folder);
    if (!isHome || chat !== chatId) return item;
    const home = join(homes, version, chatId, folder);
    return describeZundraSkillRead(item, home, zundraSkillSources(home));
  } catch {
    return item;
  }
}

/** Whether an agent has read this file of a skill in the chat, so that it may be shown there. */
export function hasReadSkillFile({ id, turns }: ChatRecord, root: string, path: string): boolean {
  const isRead = (item: TurnItem): boolean => {
    if (item.items?.some(isRead)) return true;
    const { skillReference, ...unread } = item;
    if (!isOf(path, skillReference) || item.status !== "completed") return false;
    // A chat's file can say anything.
    return isOf(path, describeRecordedZundraSkillRead(unread, root, id).skillReference);
  };
  return turns.some(({ transport, items }) => transport === "acp" && items.some(isRead));
}

const isOf = (path: string, reference: unknown) =>
  isRecord(reference) && reference.filePath === path;

const pathNames = ["AbsolutePath", "file_path", "FilePath", "path", "Path"] as const;

/** The path that a call to read a file was given. */
function givenPathOf({ tool, name, arguments: given, ...item }: TurnItem): string | undefined {
  if (!/^(?:view_file|read_file|read)$/i.test(tool ?? name ?? "")) return undefined;
  const args = parsed(given ?? ("input" in item ? item.input : undefined));
  const inner = args.arguments ?? args.Arguments;
  const values = isRecord(inner) ? inner : args;
  const path = pathNames.map((key) => values[key]).find((value) => typeof value === "string");
  return path;
}

function parsed(given: unknown): Record<string, unknown> {
  try {
    const value: unknown = typeof given === "string" ? JSON.parse(given) : given;
    return isRecord(value) ? value : {};
  } catch {
    return {};
  }
}

function readPathOf(item: TurnItem): string | undefined {
  const given = givenPathOf(item);
  try {
    const path = given?.startsWith("file:") ? fileURLToPath(given) : given;
    return path && isAbsolute(path) ? path : undefined;
  } catch {
    return undefined;
  }
}

const realOr = (path: string) => (existsSync(path) ? realpathSync(path) : resolve(path));

function ofCopy(path: string, home: string, sources: SkillSources) {
  const folder = realOr(join(home, engineFolders.skills));
  if (!isInside(folder, path)) return undefined;
  const [copy = "", ...rest] = relative(folder, path).split(sep);
  const source = copyName.test(copy) && Object.hasOwn(sources, copy) && sources[copy]?.source;
  if (!source || !isAbsolute(source) || rest.length === 0) return undefined;
  const relativePath = rest.join(sep);
  return { name: basename(source), sourcePath: join(source, relativePath), relativePath };
}

/** The engine brings skills of its own, in folders of any depth. */
function ofBuiltIn(path: string, home: string) {
  const folder = realOr(join(home, engineFolders.builtInSkills));
  let skill = dirname(path);
  while (isInside(folder, skill) && !existsSync(join(skill, "SKILL.md"))) skill = dirname(skill);
  if (!isInside(folder, skill)) return undefined;
  return { name: basename(skill), relativePath: relative(skill, path) };
}
