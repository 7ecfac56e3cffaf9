import { isAbsolute, resolve } from "node:path";
import { isRecord, textOf } from "@zundra/protocol/values";
import { blockedByZundraRules } from "../../permissions/permission-rules.ts";
import { checkZundraReadOnlyTool } from "../../permissions/read-only-guard.ts";
import { inspectFilePath } from "../home/private-files.ts";
import { normalizeToolOutputRange } from "../home/recorded-output.ts";
import type { HookDecision } from "../home/records.ts";
import { kindOf, operationOf } from "./call-deed.ts";
import type { EngineWork } from "./engine-work.ts";
import {
  helperSubagentAllowed,
  helperToolAllowed,
  mayOnlyLook,
  swarmTools,
} from "./allowed-tools.ts";
import { relayQuestions } from "./helper-questions.ts";
import type { HookedCall } from "./hooked-call.ts";
import { askPermission, hasChosen } from "./permission-requests.ts";
import { changePaths, inputOf, type ToolCall } from "./tool-call.ts";

type Fields = Record<string, unknown>;

const deny = (reason?: string): HookDecision => ({
  decision: "deny",
  ...(reason !== undefined && { reason }),
});

const useImageTools =
  "Use the zundra_tools MCP image tools. They enforce the user's selected image provider and report its actual billing source.";
const noImageTools =
  "The selected image provider is unavailable or image generation is disabled. Use Zundra Settings to review the image preference; do not substitute another provider.";
const useScheduleTool =
  "Use the zundra_tools MCP `schedule_task` tool for persistent or recurring scheduled tasks so they are saved in Zundra's Scheduled tasks panel.";
const noSwarms =
  "Multi-agent swarms and workflow scripts are disabled in Zundra. Complete the work directly or delegate independent subtasks with `invoke_subagent`.";
const blocked = "This action is blocked by the chat's access rules.";

/** Whether a message asks to be reminded of something, which has to outlive the agent's process. */
const asksForReminder =
  /remind me|\b(?:set|create|schedule)\b.{0,40}\breminder\b|(?:设|创建|安排|添加).{0,40}(?:提醒|定时任务)|(?:分钟|小时|秒)后.{0,8}提醒我/i;

/**
 * Decides about a tool call that the engine is about to make, in any of its conversations: "auto_approve" lets it
 * run unasked, "allow" leaves it to the engine's own rules, which may ask the user over the line.
 */
export async function decideToolCall(work: EngineWork, call: HookedCall): Promise<HookDecision> {
  const { input, options, session } = work;
  const { event, tool } = call;
  const args = isRecord(event.arguments) ? event.arguments : {};
  if (input.toolsDisabled) {
    return deny(
      "This side question answers from its supplied conversation context without using tools.",
    );
  }
  if (options.helper) return decideForHelper(work, call, args);
  if (swarmTools.has(tool)) {
    work.calls.decline(callOf(call, "execute", args));
    return deny(noSwarms);
  }
  if (tool === "generate_image" || tool === "edit_image") {
    if (session.hasOwnTools) return deny(useImageTools);
    const { imageGeneration, imageProvider } = options.getCapabilities();
    if (!imageGeneration || imageProvider === "codex") return deny(noImageTools);
  }
  if (tool === "schedule" && session.hasOwnTools) {
    const isLasting = typeof args.CronExpression === "string" || args.IsDaemon === true;
    if (isLasting || asksForReminder.test(input.prompt)) return deny(useScheduleTool);
  }
  const isRoot = event.conversationId === session.id;
  if (tool === "ask_question" && (!isRoot || work.isInBackground)) {
    return relayQuestions(work, call);
  }
  return decideByRules(work, call, args);
}

async function decideForHelper(
  { options }: EngineWork,
  { event, tool }: HookedCall,
  args: Fields,
): Promise<HookDecision> {
  if (!helperToolAllowed(options, tool)) {
    return deny(`Tool ${tool} is not enabled for this helper session.`);
  }
  const { TypeName: type } = args;
  if (tool === "invoke_subagent" && !helperSubagentAllowed(options, type)) {
    return deny(`Subagent ${textOf(type) || "unknown"} is not enabled for this helper session.`);
  }
  const overwrite = await options.helper?.onPreToolUse?.(event);
  const isChanged = isRecord(overwrite) && Object.keys(overwrite).length > 0;
  return { decision: "auto_approve", ...(isChanged && { overwrite }) };
}

function callOf({ callId, tool }: HookedCall, kind: string, rawInput: Fields): ToolCall {
  return { toolCallId: callId, name: tool, title: tool, kind, rawInput, status: "pending" };
}

async function decideByRules(
  work: EngineWork,
  hooked: HookedCall,
  args: Fields,
): Promise<HookDecision> {
  const { input, session, scope, calls, helpers } = work;
  const { tool, event, signal, callId } = hooked;
  const overwrite = absoluteArguments(work, tool, args);
  Object.assign(
    overwrite,
    await rightRange(work, callOf(hooked, kindOf(tool), { ...args, ...overwrite })),
  );
  const hasChanged = Object.keys(overwrite).length > 0;
  const kind = kindOf(tool);
  const call = callOf(hooked, kind, { ...args, ...overwrite });
  if (hasChanged && calls.get(callId)) {
    calls.update({ toolCallId: callId, rawInput: call.rawInput });
  }
  const decide = (decision: "allow" | "auto_approve" | "deny"): HookDecision => ({
    decision,
    ...(hasChanged && { overwrite }),
  });
  const refuse = (reason: string) => {
    calls.decline(call);
    return deny(reason);
  };

  const paths = changePaths(call, session.cwd, session.home);
  const disabled =
    kind === "read" && paths.map((path) => scope.disabledSkillReason(path)).find(Boolean);
  if (disabled) return refuse(disabled);
  const operation = operationOf(work, call, paths);
  const isForbidden = blockedByZundraRules(session.permissions.deny, operation, inspectFilePath);
  if (scope.isOutside(paths, kind) || isForbidden) return refuse(blocked);
  // Whoever has stopped the turn allows nothing any more.
  if (!work.isActive || signal.aborted) return deny();

  if (mayOnlyLook(input)) {
    const check = checkZundraReadOnlyTool(tool, kind, { ...args, ...overwrite });
    if (!check.allowed) return refuse(check.reason ?? "This tool is disabled in read-only mode.");
  }
  // The engine asks its question by itself.
  if (tool === "ask_question") return decide("allow");
  const output = kind === "read" && scope.recordedOutput(paths);
  if (output) {
    // The engine's own rules end at the chat's folders.
    const permissionOverrides = paths.map((path) => `read_file(${path})`);
    return { ...decide("auto_approve"), permissionOverrides };
  }
  helpers.own(callId, event.conversationId);
  return decide((await hasAllowed(work, hooked, call)) ? "auto_approve" : "deny");
}

/** The user decides. */
async function hasAllowed(
  work: EngineWork,
  { event, callId, signal }: HookedCall,
  call: ToolCall,
): Promise<boolean> {
  // The engine may have told in better words what it is about to do. What it does is as the hook says.
  const { name, rawInput } = call;
  const toolCall = { ...call, ...work.calls.get(callId), name, rawInput };
  const answer = await askPermission(work, {
    id: `s:hook:${event.conversationId}:${callId}`,
    signal,
    params: {
      sessionId: event.conversationId,
      toolCall,
      options: [
        { kind: "allow_once", optionId: "allow", name: "Allow once" },
        { kind: "reject_once", optionId: "deny", name: "Deny" },
      ],
    },
  });
  return hasChosen(answer, "allow") && work.isActive;
}

const fileTools: ReadonlySet<string> = new Set([
  "read_file",
  "view_file",
  "write_file",
  "write_to_file",
  "edit_file",
  "replace_file_content",
  "delete_file",
  "list_dir",
  "list_directory",
]);
const pathFields = [
  "Path",
  "AbsolutePath",
  "FilePath",
  "TargetFile",
  "file_path",
  "path",
  "DirectoryPath",
  "SearchDirectory",
  "SearchPath",
  "Directory",
];
const quoted = /^(["'])(.+)\1$/;
const isAddress = (text: string) => /^\w+:\/\//.test(text);

/** The arguments that the engine has to change: it would look for relative paths somewhere else than we. */
function absoluteArguments({ session, scope }: EngineWork, tool: string, args: Fields): Fields {
  if (!fileTools.has(tool)) return {};
  const mayBeQuoted = tool === "read_file" || tool === "view_file";
  const changed = pathFields.flatMap((name) => {
    const given = args[name];
    if (typeof given !== "string" || given === "") return [];
    const inner = mayBeQuoted ? quoted.exec(given)?.[2] : undefined;
    const isKnown =
      inner !== undefined &&
      isAbsolute(inner) &&
      (scope.isPrivateSkill(inner) || scope.recordedOutput([inner]) !== undefined);
    const path = isKnown ? inner : given;
    const isWhole = isAbsolute(path) || path.startsWith("~/") || isAddress(path);
    const absolute = isWhole ? path : resolve(session.cwd, path);
    return absolute === given ? [] : [[name, absolute]];
  });
  return Object.fromEntries(changed) as Fields;
}

/** For a read of the engine's own output, where the model has taken a place in the file for one in the lines. */
async function rightRange({ session, scope }: EngineWork, call: ToolCall): Promise<Fields> {
  if (call.kind !== "read") return {};
  const output = scope.recordedOutput(changePaths(call, session.cwd, session.home));
  const changed = output && (await normalizeToolOutputRange(output, inputOf(call)));
  return changed ? { ByteOffset: changed.ByteOffset } : {};
}
