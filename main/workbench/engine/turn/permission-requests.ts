import type { RequestAnswer } from "@zundra/protocol/records/chat-input";
import { isRecord, recordsIn, textOf } from "@zundra/protocol/values";
import { blockedByZundraRules } from "../../permissions/permission-rules.ts";
import { checkZundraReadOnlyTool } from "../../permissions/read-only-guard.ts";
import { acpErrorCodes, ZundraAcpError } from "../acp/acp-error.ts";
import { inspectFilePath } from "../home/private-files.ts";
import { deedOf, operationOf } from "./call-deed.ts";
import { placeOf } from "./deliverables.ts";
import type { EngineWork } from "./engine-work.ts";
import {
  helperSubagentAllowed,
  helperToolAllowed,
  mayOnlyLook,
  swarmTools,
} from "./allowed-tools.ts";
import { isAccepted } from "./forms.ts";
import { changePaths, inputOf, readToolCall, type ToolCall } from "./tool-call.ts";
import { activity, toolItemId } from "./tool-item.ts";

type Fields = Record<string, unknown>;

export interface PermissionOption {
  id: string;
  name: string;
  kind: string;
}

export const cancelledPermission = { outcome: { outcome: "cancelled" } };

const selected = (optionId: string) => ({ outcome: { outcome: "selected", optionId } });

const optionsOf = (options: unknown): PermissionOption[] =>
  recordsIn(options).flatMap(({ optionId, name, kind }) =>
    typeof optionId === "string"
      ? { id: optionId, name: textOf(name) || textOf(kind), kind: textOf(kind) }
      : [],
  );

/** No, in the engine's words. */
export function rejection(options: unknown): object {
  const no = optionsOf(options).find(({ kind }) => kind === "reject_once");
  return no ? selected(no.id) : cancelledPermission;
}

/** Whether a tool may be called. Some of it the program decides; all else goes to the user. */
export async function askPermission(
  work: EngineWork,
  request: { id: string; params: Fields; signal: AbortSignal },
): Promise<unknown> {
  const { calls, session, scope, input, options: runtime } = work;
  const { params } = request;
  const asked = readToolCall(params.toolCall);
  if (!asked) throw new ZundraAcpError(acpErrorCodes.invalidParameters);
  const call: ToolCall = { ...calls.get(asked.toolCallId), ...asked };
  const options = optionsOf(params.options);
  const yes = options.find(({ kind }) => kind === "allow_once");
  const decline = () => {
    calls.decline(call);
    return rejection(params.options);
  };
  const paths = changePaths(call, session.cwd, session.home);
  if (!yes || scope.isOutside(paths, call.kind)) return decline();
  const allow = () => selected(yes.id);
  calls.update(asked);

  const { name = "" } = call;
  if (swarmTools.has(name)) return decline();
  if (call.kind === "read" && paths.some((path) => scope.disabledSkillReason(path))) {
    return decline();
  }
  if (runtime.helper) {
    const isSubagentAllowed =
      name !== "invoke_subagent" || helperSubagentAllowed(runtime, inputOf(call).TypeName);
    return helperToolAllowed(runtime, name) && isSubagentAllowed ? allow() : decline();
  }
  const isPlanSwitch = name === "exit_plan_mode" || name === "enter_plan_mode";
  if (isPlanSwitch && !mayOnlyLook(input)) return allow();
  if (mayOnlyLook(input)) {
    if (!checkZundraReadOnlyTool(name, call.kind, inputOf(call)).allowed) return decline();
  }
  const operation = operationOf(work, call, paths);
  if (blockedByZundraRules(session.permissions.deny, operation, inspectFilePath)) return decline();

  const parse = (answer: RequestAnswer) => {
    const { optionId, decision } = answer;
    if (typeof optionId === "string") {
      const chosen = options.find(({ id }) => id === optionId);
      if (!chosen) throw new Error("The selected permission option is no longer available.");
      if (chosen.kind.startsWith("reject")) calls.decline(call);
      return selected(chosen.id);
    }
    if (isAccepted(answer)) return allow();
    const refused = decline();
    return decision === "cancel" ? cancelledPermission : refused;
  };
  return work.questions.ask(
    {
      id: request.id,
      method: "item/tool/requestApproval",
      params: questionFor(work, call, paths, options),
      deed: deedOf(work, call, operation),
    },
    { parse, cancelled: cancelledPermission, signal: request.signal },
  );
}

/** The call as the user is asked about it. */
function questionFor(
  { input, session, helpers }: EngineWork,
  call: ToolCall,
  paths: readonly string[],
  options: readonly PermissionOption[],
): Fields {
  const place = { turnId: input.turnId, cwd: session.cwd, home: session.home };
  const { tool, command, server, changes } = activity(call, place);
  const isKnown = changes?.some(({ diff }) => diff);
  const touched = call.kind === "read" ? [] : paths;
  const files: { path: string }[] = (isKnown && changes) || touched.map((path) => ({ path }));
  const helper = helpers.ownerOf(call.toolCallId);
  // What the agent makes for the user is asked for by the place in which the user will find it.
  const placed = (path: string) => (call.kind === "edit" ? placeOf(session, path) : path);
  return {
    cwd: session.cwd,
    // Before a helper's call nobody says more than what tool it is.
    ...(call.title !== call.name && { reason: call.title }),
    toolName: tool,
    input: withPaths(call.rawInput, paths, placed),
    ...(helper !== undefined && { childThreadId: helper }),
    ...(command !== undefined && { command }),
    ...(server !== undefined && { serverName: server }),
    itemId: toolItemId(input.turnId, call.toolCallId),
    ...(files.length > 0 && {
      changes: files.map((file) => ({ ...file, path: placed(file.path) })),
    }),
    availableDecisions: ["accept", "decline", "cancel"],
    acpOptions: options,
  };
}

function withPaths(
  args: unknown,
  paths: readonly string[],
  placed: (path: string) => string,
): unknown {
  if (!isRecord(args)) return args;
  const isPath = (value: unknown): value is string => paths.some((path) => path === value);
  // Null stands for what the program has taken out.
  const shown = Object.entries(args)
    .filter(([, value]) => value !== null)
    .map(([name, value]) => [name, isPath(value) ? placed(value) : value]);
  return Object.fromEntries(shown);
}

/** Whether the answer to a permission request chose this option. */
export const hasChosen = (answer: unknown, optionId: string): boolean =>
  isRecord(answer) && isRecord(answer.outcome) && answer.outcome.optionId === optionId;
