import type { Translate } from "@zundra/localization/strings";
import { isInFlightStatus } from "@zundra/protocol/item-status";
import { isRecord } from "@zundra/protocol/values";
import { redirectName, toolSourceHost } from "../../facts/paths/tool-paths.ts";
import { commandLineText } from "../../facts/tools/command-line.ts";
import { firstText, parseToolCall } from "../../facts/tools/tool-call.ts";
import type { ParsedToolCall, ToolArguments } from "../../facts/tools/tool-call.ts";
import { toolKindOf } from "../../facts/tools/tool-kinds.ts";
import type { ToolKind } from "../../facts/tools/tool-kinds.ts";
import type { ToolActivityItem } from "./activity-records.ts";
import { isSavedNotice, partTexts, stripCreatedAtHeader } from "./result-text.ts";

type ReadArgument<Context> = (value: unknown, context: Context) => string;
const plainText = (value: unknown) => firstText([value]);

/** Finds the first of `names` under which a call says something: agents know many for one thing. */
function argumentFinder<Context = void>(
  ...names: readonly (string | readonly [name: string, read: ReadArgument<Context>])[]
) {
  const entries = names.map((entry) =>
    typeof entry === "string" ? ([entry, plainText] as const) : entry,
  );
  return (args: ToolArguments, context: Context): string => {
    for (const [name, read] of entries) {
      const text = args[name] === undefined ? "" : read(args[name], context);
      if (text) return text;
    }
    return "";
  };
}

const findTarget = argumentFinder(
  "TargetFile",
  "FilePath",
  "file_path",
  "AbsolutePath",
  "Path",
  "path",
  "NotebookPath",
  "notebook_path",
  "directory",
  "SearchPath",
  "DirectoryPath",
  "directory_path",
  "dir",
  "root",
  "cwd",
  "working_dir",
  "script_path",
);

/** The file or folder that a call is about. */
export function toolTarget(args: ToolArguments, kind: ToolKind): string {
  return findTarget(args) || (kind === "link" ? "" : plainText(args.content_path));
}

const queryNames = ["query", "Query", "pattern", "Pattern", "SearchTerm"];

/** What a call looks for. */
export const toolQuery = argumentFinder(...queryNames);

const findDetail = argumentFinder<Translate>(
  ["plan", firstHeading],
  ["reason", firstHeading],
  ...queryNames,
  ["queries", listText],
  ["questions", firstQuestion],
  "skill",
  ["resolved_skill_names", listText],
  ["requested_skill_names", listText],
  "title",
  "topic",
  "url",
  ["urls", pagesText],
  "Url",
  "Uri",
  "uri",
  ["command", commandLineText],
  "CommandLine",
  "command_line",
  "Role",
  "role",
  "TypeName",
  "subagent_type",
  "task",
  "prompt",
  "Prompt",
  "action",
  "chunk_id",
);

/** What a call is about when it names no file: the first thing that tells a reader something. */
export function toolDetail(item: ToolActivityItem, { args }: ParsedToolCall, t: Translate): string {
  const note = isInFlightStatus(item.status) ? plainText(item.progressNote) : "";
  return note || findDetail(args, t);
}

function listText(list: unknown): string {
  return Array.isArray(list) ? list.filter((text) => typeof text === "string").join(", ") : "";
}

function firstHeading(plan: unknown): string {
  return typeof plan === "string" ? (/^[#\s]*(.*)/.exec(plan)?.[1] ?? "") : "";
}

function firstQuestion(questions: unknown): string {
  const asked = Array.isArray(questions) ? questions.filter(isRecord) : [];
  return firstText(asked.map(({ question }) => question));
}

function pagesText(urls: unknown, t: Translate): string {
  if (!Array.isArray(urls) || urls.length === 0) return "";
  const hosts = urls.map((url) => {
    const host = toolSourceHost(url) ?? "source";
    return host === redirectName ? "Google source" : host;
  });
  return `${t("search.pageCount", { count: urls.length })} · ${[...new Set(hosts)].join(", ")}`;
}

const kindsThatTell: readonly ToolKind[] = ["browse", "find", "read", "link", "skill"];
const fileHeader = /^(?:File Path:|Total Lines:|Total Bytes:|Showing lines \d)/;

/** What the agent says of a call, or a result that is short enough to say it. */
export function toolSummaryText(
  item: ToolActivityItem,
  { rawName, args }: ParsedToolCall = parseToolCall(item),
): string {
  const summary = firstText([args.toolSummary]);
  if (summary || !kindsThatTell.includes(toolKindOf(rawName))) return summary;

  const { result } = item;
  const texts = isRecord(result) ? partTexts(result.content) : [result];
  const text = texts.length === 1 && typeof texts[0] === "string" ? texts[0] : "";
  const line = stripCreatedAtHeader(text).trim();
  const isShort = line.length <= 120 && !/[\r\n]/.test(line);
  const isForReaders = !/^[[{]/.test(line) && !fileHeader.test(line) && !isSavedNotice(line);
  return isShort && isForReaders ? line : "";
}
