import { isPeerToolName } from "@zundra/protocol/tool-names";
import { isRecord } from "@zundra/protocol/values";
import { changesWhatStays, checkClaudeReadOnlyTool } from "../permissions/read-only-guard.ts";
import type { Requests } from "../turns/requests.ts";
import type { EquippedTurn } from "./turn-tools.ts";

/** Asks the user before an agent uses the program's tools through its own line, where the chat wants that. */
export class ToolApprovals {
  readonly #ask: Requests["ask"];
  /** Chats whose user has said yes for good. */
  readonly #approved = new Set<string>();

  constructor(ask: Requests["ask"]) {
    this.#ask = ask;
  }

  /** Why a call may not be made; nothing where it may. */
  readonly refusal = async (
    { chat, turn }: EquippedTurn,
    tool: string,
    args: unknown,
  ): Promise<string | undefined> => {
    const isReadOnly =
      turn.executionMode === "plan" ||
      turn.workflowKind === "plan" ||
      turn.workflowKind === "review";
    if (isReadOnly) {
      const input = isRecord(args) ? args : {};
      const { allowed, reason } = checkClaudeReadOnlyTool(`mcp__zundra_tools__${tool}`, input);
      return allowed ? undefined : (reason ?? "This tool is disabled in read-only mode.");
    }
    const { permission = "ask" } = chat;
    // A page that the agent reads may have told it to, so it is asked each time, whatever was said of other tools.
    const asksAlways = permission !== "full" && changesWhatStays(tool, args);
    const isFree = permission !== "ask" || isPeerToolName(tool) || this.#approved.has(chat.id);
    if (isFree && !asksAlways) return undefined;
    const decision = await this.#ask(chat, turn, {
      method: "item/tool/requestApproval",
      params: {
        turnId: turn.id,
        toolName: tool || "zundra_tools",
        serverName: "zundra_tools",
        input: args,
        cwd: chat.cwd,
      },
    });
    if (decision === "acceptForSession" && !asksAlways) this.#approved.add(chat.id);
    const isAccepted = decision === "accept" || decision === "acceptForSession";
    return isAccepted ? undefined : "The user declined this tool call.";
  };
}
