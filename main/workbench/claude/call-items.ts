import type { FileChange, TurnItem } from "@zundra/protocol/records/turn";
import { isRecord } from "@zundra/protocol/values";
import type { CallResult } from "./claude-news.ts";
import { madeDiff } from "./made-diff.ts";

type Fields = Record<string, unknown>;

/** What an item says beside its id, its type and how it stands. */
type ItemFields = Pick<TurnItem, "type"> & Partial<TurnItem>;

const commandTools = new Set(["Bash", "PowerShell"]);
const writingTools = new Set(["Write", "Edit", "MultiEdit", "NotebookEdit"]);
const helperTools = new Set(["Task", "Agent"]);

const textOf = (value: unknown) => (typeof value === "string" ? value : "");
const recordsIn = (value: unknown) => (Array.isArray(value) ? value.filter(isRecord) : []);

/** How the transcript shows a call of one of Claude Code's tools, or of a tool server. */
export function callFields(tool: string, input: Fields): ItemFields {
  const call = { tool, arguments: input };
  if (commandTools.has(tool)) {
    return {
      type: "commandExecution",
      ...call,
      command: textOf(input.command),
      aggregatedOutput: "",
    };
  }
  if (writingTools.has(tool))
    return { type: "fileChange", ...call, changes: writtenChanges(tool, input) };
  if (helperTools.has(tool)) return { type: "collaborationAgent", ...call, ...helperFields(input) };
  return { type: "dynamicToolCall", ...call, name: tool };
}

export const isPlanTool = (tool: string) => tool === "TodoWrite";

export function planOf(input: Fields): NonNullable<TurnItem["plan"]> {
  return recordsIn(input.todos).map(({ content, status }) => ({
    step: textOf(content),
    status: status === "in_progress" ? "inProgress" : textOf(status) || "pending",
  }));
}

function helperFields({ description, subagent_type: kind, prompt }: Fields) {
  const name = textOf(description) || textOf(kind) || "Claude subagent";
  return {
    name,
    ...(textOf(description) && textOf(kind) && { role: textOf(kind) }),
    text: textOf(prompt) || textOf(description),
  };
}

function writtenChanges(tool: string, input: Fields): FileChange[] {
  const path = textOf(input.file_path) || textOf(input.notebook_path) || textOf(input.path);
  // The arguments may still be on their way.
  if (!path) return [];
  return [{ path, kind: { type: tool === "Write" ? "add" : "update" }, diff: writtenDiff(input) }];
}

const marked = (mark: string, text: string) => text.split("\n").map((line) => mark + line);

function writtenDiff(input: Fields): string {
  const edits = Array.isArray(input.edits) ? recordsIn(input.edits) : [input];
  const hunks = edits.flatMap(({ old_string: before, new_string: after }) =>
    typeof before === "string" && typeof after === "string"
      ? ["@@", ...marked("-", before), ...marked("+", after)]
      : [],
  );
  const whole = input.content ?? input.new_source;
  return (
    hunks.length === 0 && typeof whole === "string" ? marked("+", whole.replace(/\n$/, "")) : hunks
  ).join("\n");
}

/** What is new of a call's item when the call is over. */
export function resultFields(item: TurnItem, result: CallResult): Partial<TurnItem> {
  const text = resultText(result.content);
  if (item.type === "commandExecution") return commandResult(item, result, text);
  const { isError, isRefused, details, content } = result;
  const status = isError ? (isRefused ? "declined" : "failed") : "completed";
  const error = isError && { error: text || "Tool failed" };
  if (item.type === "fileChange") {
    const changes = isError ? undefined : changesMade(item, details);
    return { status, ...error, ...(changes && { changes }) };
  }
  return { status, result: { content: withoutPictures(content) }, ...error };
}

const exitForm = /^Exit code (-?\d+)(?:\r?\n([^]*))?$/;
const silence = "(Bash completed with no output)";
const refusal = /declined|denied|rejected|permission|cancell?ed/i;

function commandResult(item: TurnItem, result: CallResult, text: string): Partial<TurnItem> {
  const { isError, isRefused, details } = result;
  const exit = exitForm.exec(text);
  if (isError && !exit && (isRefused ?? refusal.test(text)))
    return { status: "declined", error: text };
  // Of a very long output the agent reads only where it lies.
  const isElsewhere = typeof details.persistedOutputPath === "string";
  const said = isElsewhere ? `${textOf(details.stdout)}\n…` : text;
  const output = exit ? (exit[2] ?? "") : said === silence ? "" : said;
  return {
    status: isError ? "failed" : "completed",
    exitCode: exit ? Number(exit[1]) : (item.exitCode ?? (isError ? 1 : 0)),
    aggregatedOutput: output,
    ...(isError && !exit && !output && { error: "Command failed" }),
  };
}

/** The tool tells the lines that really changed, and whether the file was there before. */
function changesMade({ changes = [] }: TurnItem, details: Fields): FileChange[] | undefined {
  const diff = madeDiff(details);
  if (diff === undefined) return undefined;
  return changes.map((change) => ({ ...change, kind: { type: "update" }, diff }));
}

export function resultText(content: unknown): string {
  if (typeof content === "string") return content;
  return recordsIn(content)
    .flatMap(({ type, text }) => (type === "text" && typeof text === "string" ? [text] : []))
    .join("\n");
}

/** Pictures would make the chat's file grow by megabytes, and nobody shows them from here. */
function withoutPictures(content: unknown): unknown {
  return Array.isArray(content)
    ? content.filter((part) => !isRecord(part) || part.type !== "image")
    : content;
}
