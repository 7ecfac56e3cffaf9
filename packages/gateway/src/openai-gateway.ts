import type { Server, ServerResponse } from "node:http";
import { gatewayModelIds } from "@zundra/protocol/models";
import type { GatewayOptions } from "./gateway-options.ts";
import {
  type AgentForm,
  createAgentGateway,
  eventText,
  sendJson,
} from "./gateways/agent-gateway.ts";
import { CodexEvents, failedResponse } from "./gateways/codex/events.ts";
import type { GatewayFailure } from "./gateways/gateway-failure.ts";

const codexForm: AgentForm = {
  agent: "codex",
  factsOf: ({ "thread-id": thread }) => {
    const id = typeof thread === "string" ? thread : undefined;
    return { owner: id, sessionId: id };
  },
  createWriter: () => new CodexEvents(),
  join: (events) => ({
    ...(events.at(-1)?.response as object),
    status: "completed",
    output: events.flatMap(({ type, item }) => (type === "response.output_item.done" ? item : [])),
  }),
  models: () => ({
    object: "list",
    data: gatewayModelIds.map((id) => ({ id, object: "model", owned_by: "google" })),
  }),
  tokenCount: (input_tokens) => ({ object: "response.input_tokens", input_tokens }),
  fail,
};

/** Serves Codex with Gemini models, as a model provider of its own. Not yet listening. */
export const createOpenAIProviderGateway = (options: GatewayOptions): Server =>
  createAgentGateway(codexForm, options);

function fail(response: ServerResponse, { message, isPassing, isTooLong }: GatewayFailure): void {
  if (isPassing && response.headersSent) return void response.destroy();
  if (isPassing) return sendJson(response, { error: { message } }, 503);
  if (!response.headersSent) response.writeHead(200, { "content-type": "text/event-stream" });
  const code = isTooLong ? "context_length_exceeded" : undefined;
  return void response.end(eventText(failedResponse(message, code)));
}
