import type { Translate } from "@zundra/localization/strings";
import { pathBaseName } from "@zundra/protocol/paths";
import { isRecord, textStart } from "@zundra/protocol/values";
import { commandLineText } from "../../../facts/tools/command-line.ts";
import {
  firstText,
  lastNamePart,
  parseToolArgs,
  parseToolCall,
} from "../../../facts/tools/tool-call.ts";
import { messageTextOf } from "../turn/turn-items.ts";
import type { ShownItem } from "../turn/turn-items.ts";

const ended = new Set(["completed", "failed", "interrupted", "declined"]);

export const isHelperRunning = ({ status }: ShownItem): boolean => !ended.has(status ?? "");

export function helperPrompt({ text, arguments: given }: ShownItem): string {
  const args = parseToolArgs(given);
  return firstText([text, args.Prompt, args.prompt, args.task, args.description]);
}

/** What a helper is called, and what it is there for. */
export function helperName(item: ShownItem, t: Translate): { name: string; role: string } {
  const args = parseToolArgs(item.arguments);
  const { Role, role: given, description, TypeName, subagent_type: type } = args;
  const name =
    firstText([item.name, Role, given, description, TypeName, type]) || t("activity.agent");
  const role = firstText([item.role, TypeName, type]);
  return { name, role: role === name ? "" : role };
}

const maxLine = 88;
const oneLine = (text: string, max: number) => textStart(text.replace(/\s+/g, " ").trim(), max);

/** What a helper does now, or what it did last. */
export function subagentSummary(item: ShownItem, t: Translate): string {
  for (const step of (item.items ?? []).toReversed()) {
    const line = stepLine(step);
    if (line) return line;
  }
  const told = oneLine(helperPrompt(item), maxLine);
  if (told) return told;
  if (item.status === "completed") return t("subagent.completed");
  return t(item.status === "failed" ? "subagent.failed" : "subagent.working");
}

function stepLine(step: ShownItem): string {
  switch (step.type) {
    case "commandExecution": {
      const [line = ""] = commandLineText(step.command).split("\n", 1);
      return line && `$ ${textStart(line, 72)}`;
    }
    case "fileChange":
      return pathBaseName(step.changes?.[0]?.path ?? "");
    case "mcpToolCall":
    case "dynamicToolCall":
      return toolLine(step);
    case "agentMessage":
      return oneLine(messageTextOf(step), maxLine);
    default:
      return "";
  }
}

function toolLine(step: ShownItem): string {
  const { rawName, args } = parseToolCall(step);
  const target = firstText([
    args.Path,
    args.path,
    args.file_path,
    args.query,
    args.CommandLine,
    args.toolSummary,
  ]);
  const name = lastNamePart(rawName);
  return target ? `${name}: ${textStart(pathBaseName(target) || target, 56)}` : name;
}

/** Messages that the helper hasn't received yet. */
export function waitingMessages({ pendingMessages }: ShownItem): number {
  if (Array.isArray(pendingMessages)) return pendingMessages.length;
  if (isRecord(pendingMessages)) return 0;
  return typeof pendingMessages === "number" ? pendingMessages : 0;
}
