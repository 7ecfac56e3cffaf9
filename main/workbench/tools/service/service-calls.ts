import { browserToolResult, computerToolResult } from "@zundra/gateway/tools/results";
import type { ToolCallResult } from "@zundra/protocol/tool-results";
import { isRecord, textOf } from "@zundra/protocol/values";
import { failure, statusOf, text } from "../tool-answers.ts";
import type { ToolCall, ToolHandler } from "../tool-call.ts";
import type { GroundVisualTarget, ToolServiceOptions, VisualTarget } from "./service-options.ts";

/** Reads, writes to and waits for other chats. */
export const callPeers: ToolHandler = async (call) => {
  const { peers } = call.lease.owner.elsewhere ?? call.options;
  if (!peers) return failure("Peer coordination is unavailable.");
  let answer;
  try {
    answer = await peers.call(call.lease.owner, call.tool, call.args, call.signal);
  } catch (error) {
    const status = statusOf(error);
    const { code } = error as { code?: unknown };
    if (status === undefined || typeof code !== "string") throw error;
    const refusal = { error: { code, status } };
    return failure(JSON.stringify(refusal), refusal);
  }
  call.publish({ source: "local", ...answer });
  return { content: [text(JSON.stringify(answer))], structuredContent: answer };
};

export const callBrowser: ToolHandler = async (call) => {
  const { browser } = call.options;
  if (!browser) return failure("No connected desktop browser is available.");
  const answer = await browser.call(call.lease.owner, call.tool, call.args, call.signal);
  return tell(call, browserToolResult(answer));
};

export const callComputer: ToolHandler = async (call) => {
  const { computer } = call.options;
  if (!computer) return failure("Computer Use is unavailable on this host.");
  const ground = call.lease.hasGoogleSource ? groundVisualTarget(call) : undefined;
  const answer = await computer.call(call.lease.owner, call.tool, call.args, call.signal, ground);
  return tell(call, computerToolResult(answer));
};

/** The agent alone gets the pictures: in the chat's file they would be megabytes that nobody shows. */
function tell(call: ToolCall, result: ToolCallResult): ToolCallResult {
  call.publish({ source: "local", ...result.structuredContent });
  return result;
}

/** Lets another party serve the call, if it wants to. */
export async function callDelegate(
  call: ToolCall,
  delegatedCall: NonNullable<ToolServiceOptions["delegatedCall"]>,
): Promise<ToolCallResult | undefined> {
  const { lease, tool, args, request, signal } = call;
  const progress = (news: string | Record<string, unknown>) => {
    if (typeof news === "string") call.progress(news);
    else call.preview(news);
  };
  const answer = await delegatedCall(lease.owner, tool, args, request.id, signal, progress);
  if (answer?.structuredContent) call.publish(answer.structuredContent);
  return answer;
}

/** Finds in a picture of a window what an agent has described. Nothing when it isn't found for certain. */
function groundVisualTarget(call: ToolCall): GroundVisualTarget {
  return async (pngBase64, description, signal) => {
    const instruction =
      `Locate the UI element matching "${description}". Answer only with a JSON object ` +
      '{"x": <0..1000>, "y": <0..1000>}: its centre in window coordinates normalised to 0..1000, ' +
      'or {"found": false} when it is absent.';
    try {
      const answer = await call.googleClient().generateContent(
        call.auxiliaryModel,
        {
          contents: [
            {
              role: "user",
              parts: [
                { inlineData: { mimeType: "image/png", data: pngBase64 } },
                { text: instruction },
              ],
            },
          ],
          generationConfig: {
            responseMimeType: "application/json",
            temperature: 0,
            thinkingConfig: { thinkingLevel: "low" },
          },
        },
        signal,
      );
      const parts = answer.candidates?.[0]?.content?.parts ?? [];
      const words = parts.filter(({ thought }) => !thought).map((part) => textOf(part.text));
      return pointIn(words.join(""));
    } catch (error) {
      call.lease.notePayment(statusOf(error));
      return undefined;
    }
  };
}

function pointIn(words: string): VisualTarget | undefined {
  const found: unknown = JSON.parse(/\{[^{}]*\}/.exec(words)?.[0] ?? "null");
  if (!isRecord(found) || found.found === false) return undefined;
  const { x, y } = found;
  if (typeof x !== "number" || typeof y !== "number") return undefined;
  return { x: withinWindow(x), y: withinWindow(y) };
}

const withinWindow = (value: number) => Math.min(1000, Math.max(0, Math.round(value)));
