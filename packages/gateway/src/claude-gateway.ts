import type { Server, ServerResponse } from "node:http";
import { gatewayModelIds, resolveGeminiModel } from "@zundra/protocol/models";
import type { GatewayOptions } from "./gateway-options.ts";
import {
  type AgentForm,
  createAgentGateway,
  eventText,
  sendJson,
} from "./gateways/agent-gateway.ts";
import { ClaudeEvents } from "./gateways/claude/events.ts";
import { joinMessage } from "./gateways/claude/joined-message.ts";
import type { GatewayFailure } from "./gateways/gateway-failure.ts";

const claudeForm: AgentForm = {
  agent: "claude",
  factsOf: (headers) => ({
    owner: textOf(headers["x-zundra-search-owner"]),
    sessionId: textOf(headers["x-claude-code-session-id"]),
    hasAutomaticEffort: headers["x-zundra-effort"] === "auto",
  }),
  createWriter: (model) => new ClaudeEvents(model),
  join: joinMessage,
  models: () => ({
    data: gatewayModelIds.map((id) => ({
      type: "model",
      id,
      display_name: resolveGeminiModel(id)?.displayName,
    })),
    has_more: false,
  }),
  tokenCount: (input_tokens) => ({ input_tokens }),
  fail,
};

/** Serves Claude Code with Gemini models. Not yet listening. */
export const createClaudeGateway = (options: GatewayOptions): Server =>
  createAgentGateway(claudeForm, options);

const textOf = (header: string | string[] | undefined) =>
  typeof header === "string" ? header : undefined;

/** After this status alone Claude Code never tries again, and tells its user our text. */
const finalStatus = 402;

function fail(response: ServerResponse, { message, isPassing }: GatewayFailure): void {
  const type = isPassing ? "overloaded_error" : "billing_error";
  const body = { type: "error", error: { type, message } };
  if (!response.headersSent) sendJson(response, body, isPassing ? 529 : finalStatus);
  else if (isPassing) response.destroy();
  else response.end(eventText(body));
}
