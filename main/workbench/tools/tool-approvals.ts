import { isToldAddress } from "@zundra/protocol/told-addresses";
import { isRecord } from "@zundra/protocol/values";
import { mayOnlyLook } from "../permissions/decide.ts";
import { ownToolDeed } from "../permissions/own-tool-deeds.ts";
import { checkClaudeReadOnlyTool } from "../permissions/read-only-guard.ts";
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
    if (mayOnlyLook(turn)) {
      const input = isRecord(args) ? args : {};
      const { allowed, reason } = checkClaudeReadOnlyTool(`mcp__zundra_tools__${tool}`, input);
      if (!allowed) return reason ?? "This tool is disabled in read-only mode.";
    }
    const deed = ownToolDeed(tool, args);
    // A page that the agent reads may have told it to act, or to send something away in an address. So that is asked for
    // each time, whatever was said of other tools.
    const isHarmless = (deed.addresses ?? []).every((address) => isToldAddress(chat, address));
    const isForGood = deed.kind !== "toolAct" && isHarmless;
    if (isForGood && this.#approved.has(chat.id)) return undefined;
    const decision = await this.#ask(chat, turn, {
      method: "item/tool/requestApproval",
      params: {
        turnId: turn.id,
        toolName: tool || "zundra_tools",
        serverName: "zundra_tools",
        input: args,
        cwd: chat.cwd,
      },
      deed,
    });
    if (decision === "acceptForSession" && isForGood) this.#approved.add(chat.id);
    const isAccepted = decision === "accept" || decision === "acceptForSession";
    return isAccepted ? undefined : "The user declined this tool call.";
  };
}
