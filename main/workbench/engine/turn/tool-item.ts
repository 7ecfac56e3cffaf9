import type { FileChange, TurnItem } from "@zundra/protocol/records/turn";
import { isRecord, textOf } from "@zundra/protocol/values";
import { diffText } from "./diff-text.ts";
import {
  argumentsOf,
  changePaths,
  diffOf,
  firstText,
  inputOf,
  itemStatus,
  renderedOutput,
  serverNameOf,
  type ToolCall,
  toolNameOf,
} from "./tool-call.ts";

/** What calls are made for. */
export interface CallPlace {
  turnId: string;
  cwd: string;
  /** The engine's private home. */
  home?: string | undefined;
}

export const toolItemId = (turnId: string, callId: string) => `${turnId}-tool-${callId}`;

const helperTools: ReadonlySet<string> = new Set([
  "invoke_subagent",
  "define_subagent",
  "manage_subagents",
  "send_message",
]);
const fileKinds: ReadonlySet<string | undefined> = new Set(["edit", "delete", "move"]);

/** How the transcript shows a call. */
export function activity(call: ToolCall, place: CallPlace): TurnItem {
  const tool = toolNameOf(call);
  const server = serverNameOf(call);
  const { execution, internalToolOutput, resultRecoveryError, error } = call;
  const item = {
    id: toolItemId(place.turnId, call.toolCallId),
    callId: call.toolCallId,
    tool,
    status: itemStatus(call.status) ?? "starting",
    arguments: argumentsOf(call),
    ...(server !== undefined && { server }),
    ...(execution && { execution }),
    ...(error && { error }),
    ...(internalToolOutput && { internalToolOutput }),
    ...(resultRecoveryError && { resultRecoveryError }),
  };
  const output = renderedOutput(call);
  const result = output !== undefined && { result: output };
  if (call.kind === "execute") return { ...item, ...commandFields(call, output, place) };
  if (fileKinds.has(call.kind)) {
    return { ...item, type: "fileChange", changes: changesOf(call, place), ...result };
  }
  if (helperTools.has(tool)) return { ...item, ...helperFields(call, tool, output), ...result };
  const title = call.title !== undefined && { title: call.title };
  return { ...item, type: "dynamicToolCall", name: tool, ...title, ...result };
}

function commandFields(call: ToolCall, output: unknown, { cwd }: CallPlace) {
  const input = inputOf(call);
  const fields = isRecord(output) ? output : {};
  const exitCode = fields.exitCode ?? fields.exit_code;
  return {
    type: "commandExecution",
    command: firstText(input, ["CommandLine", "command"]) ?? call.title ?? "",
    cwd: firstText(input, ["Cwd", "cwd"]) ?? cwd,
    aggregatedOutput:
      typeof output === "string"
        ? output
        : typeof fields.output === "string"
          ? fields.output
          : shownTexts(call),
    ...(typeof exitCode === "number" && { exitCode }),
  };
}

const shownTexts = ({ content = [] }: ToolCall): string =>
  content
    .flatMap(({ content: block }) =>
      isRecord(block) && block.type === "text" ? [textOf(block.text)] : [],
    )
    .join("\n");

function changesOf(call: ToolCall, { cwd, home }: CallPlace): FileChange[] {
  return changePaths(call, cwd, home).map((path) => {
    const made = diffOf(call, path, cwd);
    const isNew = made !== undefined && made.oldText === undefined;
    return {
      path,
      kind: call.kind === "delete" ? "delete" : isNew ? "add" : "update",
      diff: made ? diffText(made.oldText, made.newText) : "",
    };
  });
}

function helperFields(call: ToolCall, tool: string, output: unknown) {
  const input = inputOf(call);
  const role = firstText(input, ["TypeName"]);
  const said = isRecord(output) ? output.response : output;
  const text = typeof said === "string" ? said : firstText(input, ["Prompt", "task"]);
  return {
    type: "collaborationAgent",
    name: firstText(input, ["Role", "role"]) ?? call.title ?? tool,
    ...(role !== undefined && { role }),
    ...(text !== undefined && { text }),
  };
}
