import { isInFlightStatus } from "@zundra/protocol/item-status";
import { normalizeProjectPath } from "@zundra/protocol/paths";
import { isRecord } from "@zundra/protocol/values";
import { firstText, parseToolCall } from "../../facts/tools/tool-call.ts";
import type { ParsedToolCall } from "../../facts/tools/tool-call.ts";
import { toolKindOf } from "../../facts/tools/tool-kinds.ts";
import type { ToolActivityItem } from "./activity-records.ts";
import { outputText, structuredResultOf } from "./result-text.ts";

export interface DirectoryEntry {
  name: string;
  isDirectory: boolean;
  size?: number;
}

export interface DirectoryListing {
  /** Folders first, each part by name. */
  entries: DirectoryEntry[];
  /** Without it nothing is known of the folder, and no entries don't mean that it is empty. */
  isKnownList: boolean;
}

/** What a call found in a folder. */
export function directoryListingOf(
  item: ToolActivityItem,
  { rawName, args }: ParsedToolCall = parseToolCall(item),
): DirectoryListing {
  const result = structuredResultOf(item.result);
  const list = [args.results, args.entries, result?.entries, result?.results].find(Array.isArray);
  if (!list) {
    const isKnownList =
      hasFoundNothing(item) &&
      toolKindOf(rawName) === "browse" &&
      firstText(folderArguments(args)) !== "";
    return { entries: [], isKnownList };
  }
  const entries = list
    .flatMap((entry) => directoryEntry(entry) ?? [])
    .filter(({ name, isDirectory }) => {
      const isInternal = item.internalSkillsDirectory && isDirectory && name === "skills";
      return !isInternal;
    });
  return {
    entries: entries.toSorted(
      (a, b) => Number(b.isDirectory) - Number(a.isDirectory) || compare(a.name, b.name),
    ),
    isKnownList: true,
  };
}

let names: Intl.Collator | undefined;

/** Makes the collator once, as that takes longer than most comparisons, and not at the page's start. */
function compare(a: string, b: string): number {
  names ??= new Intl.Collator();
  return names.compare(a, b);
}

const folderArguments = (args: ParsedToolCall["args"]) => [
  args.directory_path,
  args.DirectoryPath,
  args.directory,
  args.path,
  args.Path,
];

/** Whether a call ended well without a word: what others print is for the agent and can't be counted. */
function hasFoundNothing(item: ToolActivityItem): boolean {
  const { status } = item;
  const isDone = status !== undefined && status !== "failed" && !isInFlightStatus(status);
  return isDone && outputText(item).trim() === "";
}

function directoryEntry(entry: unknown): DirectoryEntry | undefined {
  const record = isRecord(entry) ? entry : { name: entry };
  const given = firstText([record.name, record.path]);
  if (!given) return undefined;
  const isDirectory =
    record.is_directory ??
    record.isDirectory ??
    (record.type === "directory" || record.kind === "directory" || given.endsWith("/"));
  const size = [record.file_size, record.fileSize, record.size].find(Number.isFinite);
  return {
    name: normalizeProjectPath(given),
    isDirectory: Boolean(isDirectory),
    ...(typeof size === "number" && { size }),
  };
}

export interface FindSummary {
  /** Paths, or lines with what was found in them. */
  matches: string[];
  count?: number;
  isKnownSearch: boolean;
}

/** What a search in files has found. */
export function findResultSummary(
  item: ToolActivityItem,
  { rawName, args }: ParsedToolCall = parseToolCall(item),
): FindSummary {
  const result = structuredResultOf(item.result);
  const output = [args.output, result?.output].find((text) => typeof text === "string");
  const matches = output === undefined ? matchList(result) : outputMatches(output);
  const count = [args.num_results, result?.num_results, result?.count].find(
    (value) => typeof value === "number",
  );
  if (matches.length > 0) return { matches, count: count ?? matches.length, isKnownSearch: true };
  if (count !== undefined) return { matches, count, isKnownSearch: true };

  const endsEmpty = /(?:^|[._:/-])(?:find_file|search_directory)$/i.test(rawName) || output === "";
  return hasFoundNothing(item) && toolKindOf(rawName) === "find" && endsEmpty
    ? { matches, count: 0, isKnownSearch: true }
    : { matches, isKnownSearch: false };
}

const outputMatches = (output: string) =>
  output
    .split("\n")
    .map((line) => line.trim().replace(/^\.\//, ""))
    .filter((line) => line !== "");

function matchList(result: Record<string, unknown> | null): string[] {
  const list = [result?.files, result?.matches].find(Array.isArray) ?? [];
  return list.filter((match) => typeof match === "string");
}
