import { ownToolName } from "@zundra/protocol/tool-names";
import { isRecord, trimmedText } from "@zundra/protocol/values";
import { ownToolDeed } from "./own-tool-deeds.ts";
import { isSafeReadOnlyShellCommand } from "./read-only-commands.ts";

/**
 * Whether a tool may be used in a turn that plans or reviews. The agent reads the reason. What is allowed here may
 * still need the user's yes.
 */
export interface ReadOnlyCheck {
  allowed: boolean;
  reason?: string;
  /** Allowed, but the user has to answer it. */
  isQuestion?: true;
}

type Input = Readonly<Record<string, unknown>>;

const allowed: ReadOnlyCheck = { allowed: true };
const refused = (reason: string): ReadOnlyCheck => ({ allowed: false, reason });
const allowedIf = (isAllowed: boolean, reason: string) => (isAllowed ? allowed : refused(reason));

const unknownTool = refused("Unknown tool is disabled in read-only mode.");

export const READ_ONLY_ZUNDRA_NATIVE_TOOLS: ReadonlySet<string> = new Set([
  "read_file",
  "view_file",
  "view_file_outline",
  "view_code_item",
  "list_directory",
  "list_dir",
  "grep_search",
  "find_by_name",
  "codebase_search",
  "search_web",
  "read_url_content",
  "view_content_chunk",
  "list_resources",
  "read_resource",
  "ask_question",
  "think",
  "wait",
  "finish",
]);

const READ_ONLY_CLAUDE_TOOLS: ReadonlySet<string> = new Set([
  "Read",
  "Glob",
  "Grep",
  "LS",
  "WebSearch",
  "WebFetch",
  "ToolSearch",
  "AskUserQuestion",
]);

/** A call of our own tool server. `disabled` ends the sentence that names a refused tool. */
function checkOwnTool(tool: string, input: Input, disabled: string): ReadOnlyCheck {
  const { kind } = ownToolDeed(tool, input);
  const looks = kind === "read" || kind === "toolLook" || kind === "openTold";
  if (looks && tool !== "send_message_to_chat") return allowed;
  if (tool === "schedule_task") {
    return refused(
      "Read-only mode is active: only listing existing schedules is permitted during planning or review.",
    );
  }
  return refused(`Tool ${tool} is ${disabled}.`);
}

/** A tool call of the engine's. `kind` is what its protocol says the tool does. */
export function checkZundraReadOnlyTool(
  toolName: string,
  kind: string | undefined,
  rawInput: Input,
): ReadOnlyCheck {
  const name = toolName.trim();
  if (name === "") return unknownTool;
  if (name === "enter_plan_mode" || name === "exit_plan_mode") {
    return refused(
      "Present your plan directly in the conversation response without creating plan files or calling plan-mode transition tools.",
    );
  }
  if (
    /^(?:edit|delete|move)$/.test(kind ?? "") ||
    /write|edit|replace|delete|create_file/i.test(name)
  ) {
    return refused(
      "Read-only mode is active: do not create, edit, or delete files. Present your output directly in the conversation.",
    );
  }
  if (name === "invoke_subagent") {
    return allowedIf(
      trimmedText(rawInput.TypeName ?? rawInput.typeName) === "research",
      "Only the read-only `research` subagent may be invoked during planning or code review.",
    );
  }
  const ownTool = ownToolName(name);
  if (ownTool !== undefined) {
    const given = rawInput.Arguments ?? rawInput.arguments ?? rawInput;
    return checkOwnTool(
      ownTool,
      isRecord(given) ? given : {},
      "disabled during read-only planning/review",
    );
  }
  if (name === "run_command" || kind === "execute") {
    return allowedIf(
      isSafeReadOnlyShellCommand(rawInput.CommandLine ?? rawInput.command),
      "Read-only mode is active: only read-only inspection commands (such as `git status`, `git diff`, `git log`, `rg`, `ls`) are permitted.",
    );
  }
  return allowedIf(
    READ_ONLY_ZUNDRA_NATIVE_TOOLS.has(name),
    `Tool ${name} is disabled in read-only mode. Inspect files with read/search tools and respond directly in chat.`,
  );
}

/** A tool for which Claude Code asks leave. */
export function checkClaudeReadOnlyTool(toolName: string, input: Input): ReadOnlyCheck {
  const name = toolName.trim();
  if (name === "") return unknownTool;
  if (name === "AskUserQuestion") return { allowed: true, isQuestion: true };
  if (name === "ExitPlanMode" || name === "EnterPlanMode") {
    return refused(
      "Write your structured plan directly in your chat response instead of writing plan files or calling ExitPlanMode.",
    );
  }
  if (READ_ONLY_CLAUDE_TOOLS.has(name)) return allowed;
  if (name === "Task" || name === "Agent") {
    return allowedIf(
      /^(?:explore|research)$/i.test(trimmedText(input.subagent_type)),
      "Only read-only Explore subagents are permitted in read-only mode.",
    );
  }
  const ownTool = name.startsWith("mcp__") ? ownToolName(name) : undefined;
  if (ownTool !== undefined) return checkOwnTool(ownTool, input, "disabled in read-only mode");
  if (name === "Bash") {
    return allowedIf(
      isSafeReadOnlyShellCommand(input.command),
      "Read-only mode is active: mutating shell commands and file writes are disabled. Use Read/Grep/Glob or read-only `git status`/`git diff`/`git log`.",
    );
  }
  return refused(
    `Tool ${name} is disabled in read-only mode. Do not create or modify any files (including .md plan files); write your response directly in chat.`,
  );
}
