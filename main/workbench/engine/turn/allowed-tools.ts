import type { RuntimeTurnInput } from "../../contracts/runtime-contract.ts";
import type { EngineRuntimeOptions } from "../engine-options.ts";

export const mayOnlyLook = ({ executionMode, readOnly }: RuntimeTurnInput): boolean =>
  executionMode === "plan" || readOnly;

/** What a runtime that only helps another one may use. */
export function helperToolAllowed(
  { helper }: Pick<EngineRuntimeOptions, "helper">,
  tool: string,
): boolean {
  const { nativeTools = [], mcpTools = {} } = helper ?? {};
  if (nativeTools.includes(tool)) return true;
  return Object.entries(mcpTools).some(([server, tools]) => {
    const prefixes = [`mcp__${server}__`, `mcp_${server}__`, `mcp_${server}_`];
    const prefix = prefixes.find((start) => tool.startsWith(start));
    const name = tool.slice(prefix?.length);
    return prefix !== undefined && (tools.includes("*") || tools.includes(name));
  });
}

export const helperSubagentAllowed = (
  { helper }: Pick<EngineRuntimeOptions, "helper">,
  type: unknown,
): boolean => !helper?.subagents || helper.subagents.includes(String(type));

/** Tools that would have many agents work at once, past all that the program shows and asks. */
export const swarmTools: ReadonlySet<unknown> = new Set([
  "run_workflow",
  "swarm",
  "read_board",
  "post_message",
  "swarm_wait",
]);
