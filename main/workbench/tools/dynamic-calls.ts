import { isPeerToolName } from "@zundra/protocol/tool-names";
import type { ToolCallResult } from "@zundra/protocol/tool-results";
import { isRecord, textOf } from "@zundra/protocol/values";
import type { OwnToolCall, OwnToolResult } from "../contracts/codex-tools.ts";
import { toolTransportCatalog } from "@zundra/gateway/tools/catalog";
import { contentForAgent, prepareToolResponse } from "./model-results.ts";
import { failure, text, wordsOf } from "./tool-answers.ts";
import type { EquippedTurn, TurnToolsOptions } from "./turn-tools.ts";

/** Answers a call that came through the agent's own line. */
export async function answerDynamicCall(
  equipped: EquippedTurn,
  call: OwnToolCall,
  refusalOf: TurnToolsOptions["refusal"],
): Promise<OwnToolResult> {
  const { lease } = equipped;
  if (call.tool === "list_tools") {
    const tools = toolTransportCatalog(lease?.tools() ?? []);
    return answerOf([text(JSON.stringify({ tools }))], true);
  }
  const { tool, args } = readCall(call);
  if (!lease) {
    return answerOf(failure("The app media tools are disabled for this turn.").content, false);
  }
  const refusal = await refusalOf(equipped, tool, args);
  if (refusal) return answerOf([text(refusal)], false);
  const result = await lease.call(tool, args, call.callId);
  return answerOf(contentForAgent(contentFor(tool, result), result), !result.isError);
}

/** "call" names the tool among its arguments. */
function readCall({ tool, arguments: given }: OwnToolCall): { tool: string; args: unknown } {
  if (tool !== "call") return { tool, args: given ?? {} };
  const { name, arguments: args = {} } = isRecord(given) ? given : {};
  return { tool: textOf(name), args };
}

/** The agent reads no records, so what only stands there is told as a text. */
function contentFor(tool: string, result: ToolCallResult): ToolCallResult["content"] {
  const prepared = prepareToolResponse(tool, result);
  const { structuredContent } = result;
  if (prepared !== result || !structuredContent || isPeerToolName(tool)) return prepared.content;
  const { text: words, ...rest } = structuredContent;
  const isRepeated = words === undefined || wordsOf(result).includes(textOf(words));
  const record = JSON.stringify(isRepeated ? rest : structuredContent);
  const isTold = prepared.content.some((part) => part.type === "text" && part.text === record);
  return isTold ? prepared.content : [...prepared.content, text(record)];
}

function answerOf(content: ToolCallResult["content"], success: boolean): OwnToolResult {
  return {
    success,
    contentItems: content.map((part) =>
      part.type === "text"
        ? { type: "inputText", text: part.text }
        : { type: "inputImage", imageUrl: `data:${part.mimeType};base64,${part.data}` },
    ),
  };
}
