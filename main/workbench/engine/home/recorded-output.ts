import { lstatSync, realpathSync } from "node:fs";
import { isAbsolute, join, relative, sep } from "node:path";
import type { TurnItem } from "@zundra/protocol/records/turn";
import { isRecord } from "@zundra/protocol/values";
import { UnsafeFileError } from "@zundra/system/read-file";
import { readSteadyFile, type SteadyReadOptions } from "@zundra/system/read-steady-file";
import { zundraRuntimeHome } from "../../../files/runtime-paths.ts";
import { ZUNDRA_ACP_JOURNAL_VERSIONS } from "../versions.ts";
import { engineFolders } from "./private-files.ts";

/**
 * The whole output of a tool. The engine writes it down where it is too long for its model, which gets the beginning,
 * the end and the file's name.
 */
export interface RecordedOutput {
  path: string;
  /** Of the conversation that called the tool. */
  step: number;
}

const place = /^([\w-]{1,128})\/\.system_generated\/steps\/(\d{1,15})\/output\.txt$/;

/** Nothing for a path that isn't such an output of one of these conversations, or that a link leads to. */
export function zundraToolOutput(
  home: string,
  conversationIds: readonly string[],
  path: string,
): RecordedOutput | undefined {
  try {
    const results = join(realpathSync(home), engineFolders.results);
    const real = realpathSync(path);
    const [, conversation = "", step] =
      place.exec(relative(results, real).replaceAll(sep, "/")) ?? [];
    const isOurs = step !== undefined && conversationIds.includes(conversation);
    return isOurs ? { path: real, step: Number(step) } : undefined;
  } catch {
    return undefined;
  }
}

/** Reads such a file whole; fails when it changes meanwhile or has another name besides. */
export const readRecordedOutput = (
  path: string,
  options: Omit<SteadyReadOptions, "allowed">,
): Promise<Buffer> =>
  readSteadyFile(path, {
    ...options,
    allowed: () => {
      const status = lstatSync(path);
      if (!status.isFile()) throw new UnsafeFileError(path, "not a regular file");
      if (status.nlink !== 1) throw new UnsafeFileError(path, "several links");
      return path;
    },
  });

const largestRanged = 4 * 1024 * 1024;
const isCountFrom = (least: number, value: unknown): value is number =>
  Number.isSafeInteger(value) && (value as number) >= least;

/**
 * Models take the place in the whole file for one in the lines that they ask for, and would read nothing. Gives the
 * arguments as they were meant, and nothing where they are right.
 */
export async function normalizeToolOutputRange(
  { path }: RecordedOutput,
  args: Record<string, unknown>,
): Promise<Record<string, unknown> | undefined> {
  const { StartLine: start, EndLine: end, ByteOffset: offset } = args;
  const isRange = isCountFrom(1, start) && isCountFrom(1, offset);
  if (!isRange || (end !== undefined && !isCountFrom(start, end))) return undefined;
  try {
    const bytes = await readRecordedOutput(path, { maximumBytes: largestRanged });
    const selected = bytes
      .toString()
      .split("\n")
      .slice(start - 1, end);
    const length = Buffer.byteLength(selected.join("\n"));
    return length > 0 && offset >= length ? { ...args, ByteOffset: 0 } : undefined;
  } catch {
    return undefined;
  }
}

/** The item itself, or a copy that tells that the agent has read such an output of the stored chat. */
export function describeRecordedZundraToolOutput(
  item: TurnItem,
  root: string,
  chatId: string,
): TurnItem {
  const tool = item.tool ?? item.name;
  if ("internalToolOutput" in item || (tool !== "read_file" && tool !== "view_file")) return item;
  const args = item.arguments ?? ("input" in item ? item.input : undefined);
  const { Path, AbsolutePath, path: plain } = isRecord(args) ? args : {};
  const path = Path ?? AbsolutePath ?? plain;
  if (typeof path !== "string" || !isAbsolute(path)) return item;
  try {
    const homes = join(realpathSync(zundraRuntimeHome(root)), "acp");
    const names = relative(homes, realpathSync(path)).split(sep);
    const [version = "", chat, profile = "", , , , conversation = ""] = names;
    const isHome = ZUNDRA_ACP_JOURNAL_VERSIONS.includes(version) && /^[\da-f]{64}$/.test(profile);
    const home = join(homes, version, chatId, profile);
    if (!isHome || chat !== chatId || realpathSync(home) !== home) return item;
    const output = zundraToolOutput(home, [conversation], path);
    const described = { ...item, internalToolOutput: { step: output?.step } };
    return output ? described : item;
  } catch {
    return item;
  }
}
