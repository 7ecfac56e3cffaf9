import type { HookAnswer, HookEvent } from "./hooks.ts";
import { unlucky } from "./luck/waiting.ts";
import { isDenied, verdictOf } from "./policy.ts";
import { askLeave } from "./questions.ts";
import { isObject } from "./strict-schema.ts";
import type { Arguments, ToolResult } from "./tools.ts";
import type { OfferedTool, Tree } from "./tree.ts";

export interface FunctionCall {
  id: string;
  name: string;
  args: Arguments;
}

/** The agent that makes the call. */
export interface Caller {
  tree: Tree;
  id: string;
  mode: string;
  hook: (event: HookEvent, input: Record<string, unknown>) => Promise<HookAnswer[]>;
  /** Tells the program. Helpers tell nothing. */
  tell: (update: Record<string, unknown>) => void;
  run: (call: FunctionCall, tool: OfferedTool, stepIdx: number) => Promise<ToolResult>;
}

/** Some agents stop altogether when one call is rejected. */
export class TurnEnded extends Error {
  override name = "TurnEnded";
}

interface Decision {
  decision: "deny" | "allow" | "auto_approve";
  reason?: string;
  args: Arguments;
  overrides: string[];
}

/** Takes one call from its announcement to its end. Gives what the model is told. */
export async function carryOut(
  caller: Caller,
  call: FunctionCall,
  stepIdx: number,
): Promise<Record<string, unknown>> {
  const tool = caller.tree.tools.get(call.name);
  if (!tool) return { error: `There is no tool ${call.name}.` };
  const { id: toolCallId, name } = call;
  const announce = () => {
    const announced = { toolCallId, ...described(call, tool), status: "pending" };
    caller.tell({ sessionUpdate: "tool_call", ...announced });
  };
  const isLate = unlucky("hookBeforeCall", name);
  if (!isLate) announce();
  const asked = { stepIdx, toolCall: { id: toolCallId, name, args: call.args } };
  const decided = decisionOf(await caller.hook("PreToolUse", asked), call.args);
  if (isLate) announce();
  const made = { ...call, args: decided.args };
  const told = (fields: Record<string, unknown>) =>
    caller.tell({ sessionUpdate: "tool_call_update", toolCallId, ...fields });
  let error: string | undefined;
  let result: ToolResult | undefined;
  try {
    const refusal = await refusalOf(caller, made, tool, decided);
    if (refusal) throw new Error(refusal);
    // Whoever was stopped while a hook said yes begins nothing more.
    caller.tree.signal.throwIfAborted();
    told({ status: "in_progress", rawInput: described(made, tool).rawInput });
    result = await caller.run(made, tool, stepIdx);
    const isLate = caller.tree.isLate && comesLate(name, tool);
    if (!unlucky("neverEnds", name)) {
      told({ status: "completed", ...(!isLate && shown(result)) });
    }
    if (unlucky("reopens", name)) told({ status: "in_progress" });
  } catch (failure) {
    if (caller.tree.signal.aborted || failure instanceof TurnEnded) throw failure;
    error = failure instanceof Error ? failure.message : String(failure);
    told({ status: "failed", rawOutput: { error } });
  }
  const toolCall = { id: toolCallId, name, args: made.args };
  await caller.hook("PostToolUse", { stepIdx, toolCall, ...(error && { error }) });
  return error === undefined ? { output: result!.output } : { error };
}

function described({ name, args }: FunctionCall, { kind, path, server }: OfferedTool) {
  const place = path && typeof args[path] === "string" ? args[path] : undefined;
  return {
    title: name === "run_command" ? String(args.CommandLine) : name.replaceAll("_", " "),
    name,
    kind,
    rawInput: server ? { ServerName: server.name, ToolName: server.tool, Arguments: args } : args,
    ...(place && { locations: [{ path: place }] }),
  };
}

const lateTools = ["search_web", "read_url_content", "view_content_chunk", "ask_question"];

/** Of these the engine tells only that they are done. */
export const comesLate = (name: string, { server }: OfferedTool): boolean =>
  lateTools.includes(name) || server?.name === "zundra_tools";

function shown({ output, content }: ToolResult): Record<string, unknown> {
  if (content) return { content };
  if (typeof output !== "string") return { rawOutput: output };
  return { content: [{ type: "content", content: { type: "text", text: output } }] };
}

/** Of several answers the strictest holds. */
function decisionOf(answers: HookAnswer[], args: Arguments): Decision {
  const order = ["deny", "allow", "auto_approve"] as const;
  const decisions = answers.map(({ decision }) => decision);
  const decision = order.find((choice) => decisions.includes(choice)) ?? "allow";
  const { reason } = answers.find((answer) => answer.decision === decision) ?? {};
  return {
    decision,
    ...(typeof reason === "string" && { reason }),
    args: Object.assign({}, args, ...answers.map(({ overwrite }) => overwrite).filter(isObject)),
    overrides: answers.flatMap(
      ({ permissionOverrides }) => (permissionOverrides ?? []) as string[],
    ),
  };
}

async function refusalOf(
  { tree, id, mode }: Caller,
  call: FunctionCall,
  tool: OfferedTool,
  { decision, reason, overrides }: Decision,
): Promise<string | undefined> {
  if (decision === "deny") return reason ?? "The call was denied.";
  const ruled = { ...call, tool };
  const denied = "A rule forbids this call.";
  if (decision === "auto_approve") {
    return isDenied(ruled, tree.settings, tree.roots) ? denied : undefined;
  }
  const verdict = verdictOf(ruled, tree.settings, { mode, roots: tree.roots, overrides });
  if (verdict === "deny") return denied;
  if (verdict === "run") return undefined;
  const toolCall = { toolCallId: call.id, ...described(call, tool), status: "pending" };
  if (await askLeave(tree, id, toolCall)) return undefined;
  if (unlucky("refusalEndsTurn")) throw new TurnEnded();
  return "The user rejected this call.";
}
