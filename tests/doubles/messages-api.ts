import type { ServerResponse } from "node:http";
import { isRecord } from "@zundra/protocol/values";
import { answerJson, type LoopbackService, startLoopbackService } from "./loopback-service.ts";
import { type ModelStep, ModelScript, pieces, type ScriptedStep, usageOf } from "./model-script.ts";

type Block = Record<string, unknown> & { type: string };

export interface MessagesRequest {
  model: string;
  messages: { role: string; content: string | Block[] }[];
  system?: string | Block[];
  tools?: (Record<string, unknown> & { name: string })[];
  stream?: boolean;
  [more: string]: unknown;
}

export interface MessagesDouble extends LoopbackService {
  /** What the model does after a message that holds `prompt`, answer by answer. */
  script: (prompt: string, steps: ScriptedStep[]) => void;
  messageRequests: () => MessagesRequest[];
}

/** The API of Claude's makers, as far as Claude Code uses it. It takes any key. */
export async function startMessagesDouble(): Promise<MessagesDouble> {
  const script = new ModelScript();
  const service = await startLoopbackService(({ path, method, headers, body }, response) => {
    const { pathname } = new URL(path, "http://double");
    if (method === "HEAD") return void response.writeHead(200).end();
    if (!headers["x-api-key"] && !headers.authorization) {
      return refuse(response, 401, "authentication_error", "x-api-key header is required");
    }
    if (pathname === "/v1/messages/count_tokens") {
      return answerJson(response, { input_tokens: usageOf({}, body).input });
    }
    if (pathname !== "/v1/messages" || !isRecord(body)) {
      return refuse(response, 404, "not_found_error", "Not found");
    }
    return answerMessage(body as MessagesRequest, response, script);
  });
  return {
    ...service,
    script: (prompt, steps) => script.add(prompt, steps),
    messageRequests: () =>
      service.requests
        .filter(({ path }) => /\/v1\/messages(?:\?|$)/.test(path))
        .map(({ body }) => body as MessagesRequest),
  };
}

function answerMessage(
  request: MessagesRequest,
  response: ServerResponse,
  script: ModelScript,
): void {
  const refusal = refusalOf(request);
  if (refusal) return refuse(response, 400, "invalid_request_error", refusal);
  const { messages } = request;
  const prompt = messages.findLastIndex(
    ({ role, content }) => role === "user" && resultsOf(content).length === 0,
  );
  const answers = messages.slice(prompt + 1).filter(({ role }) => role === "assistant").length;
  const step = script.step(JSON.stringify(messages[prompt]?.content ?? ""), answers);
  if (step.failure) {
    const { status, message = "The request was refused." } = step.failure;
    return refuse(response, status, status === 529 ? "overloaded_error" : "api_error", message);
  }
  const message = messageOf(step, request);
  if (request.stream) return streamMessage(message, response, step);
  return answerJson(response, message);
}

const blocksOf = (content: string | Block[]) => (typeof content === "string" ? [] : content);
const resultsOf = (content: string | Block[]) =>
  blocksOf(content).filter(({ type }) => type === "tool_result");

/** Why the real service would refuse this request. */
function refusalOf({ model, messages, tools = [], max_tokens: limit }: MessagesRequest) {
  if (!model) return "model: Field required";
  if (!limit) return "max_tokens: Field required";
  if (!messages?.length) return "messages: at least one message is required";
  const badName = tools.findIndex(({ name }) => !/^[\w-]{1,128}$/.test(name));
  if (badName >= 0)
    return `tools.${badName}.custom.name: String should match pattern '^[a-zA-Z0-9_-]{1,128}$'`;
  for (const [index, { content }] of messages.entries()) {
    const calls = blocksOf(messages[index - 1]?.content ?? []).filter(
      ({ type }) => type === "tool_use",
    );
    const results = resultsOf(content).map((block) => block.tool_use_id);
    const missing = calls.find(({ id }) => !results.includes(id));
    if (missing) {
      return `messages.${index - 1}: \`tool_use\` ids were found without \`tool_result\` blocks immediately after: ${String(missing.id)}.`;
    }
    if (results.length > calls.length) {
      return `messages.${index}.content.0: unexpected \`tool_use_id\` found in \`tool_result\` blocks.`;
    }
  }
  return undefined;
}

function refuse(response: ServerResponse, status: number, type: string, message: string): void {
  answerJson(response, { type: "error", error: { type, message } }, status);
}

let calls = 0;

function messageOf(step: ModelStep, request: MessagesRequest) {
  const { input, cached, output, thinking } = usageOf(step, request);
  const content: Block[] = [
    ...(step.thought ? [{ type: "thinking", thinking: step.thought, signature: "signed" }] : []),
    ...(step.text ? [{ type: "text", text: step.text }] : []),
    ...(step.calls ?? []).map(({ name, args = {} }) => ({
      type: "tool_use",
      id: `toolu_${(calls += 1)}`,
      name,
      input: args,
    })),
  ];
  return {
    id: `msg_${(calls += 1)}`,
    type: "message",
    role: "assistant",
    model: request.model,
    content,
    stop_reason: step.stopReason ?? (step.calls ? "tool_use" : "end_turn"),
    stop_sequence: null,
    usage: {
      input_tokens: input,
      cache_read_input_tokens: cached,
      cache_creation_input_tokens: 0,
      output_tokens: output + thinking,
    },
  };
}

function streamMessage(
  message: ReturnType<typeof messageOf>,
  response: ServerResponse,
  { ending }: ModelStep,
): void {
  const { content, stop_reason, stop_sequence, usage } = message;
  const start = { ...message, content: [], stop_reason: null };
  const events = [
    { type: "message_start", message: start },
    ...content.flatMap((block, index) => [
      { type: "content_block_start", index, content_block: emptied(block) },
      ...deltasOf(block).map((delta) => ({ type: "content_block_delta", index, delta })),
      { type: "content_block_stop", index },
    ]),
    { type: "message_delta", delta: { stop_reason, stop_sequence }, usage },
    { type: "message_stop" },
  ];
  response.writeHead(200, { "content-type": "text/event-stream" });
  const sent = ending ? events.slice(0, -3) : events;
  const text = sent.map((event) => `event: ${event.type}\ndata: ${JSON.stringify(event)}\n\n`);
  response.write(text.join(""), () => {
    if (ending === "breaks off") response.destroy();
    else if (!ending) response.end();
  });
}

function emptied(block: Block): Block {
  if (block.type === "text") return { ...block, text: "" };
  if (block.type === "thinking") return { ...block, thinking: "", signature: "" };
  return { ...block, input: {} };
}

function deltasOf({ type, text, thinking, signature, input }: Block): object[] {
  if (type === "text") {
    return pieces(text as string).map((piece) => ({ type: "text_delta", text: piece }));
  }
  if (type === "thinking") {
    return [
      ...pieces(thinking as string).map((piece) => ({ type: "thinking_delta", thinking: piece })),
      { type: "signature_delta", signature },
    ];
  }
  return pieces(JSON.stringify(input)).map((piece) => ({
    type: "input_json_delta",
    partial_json: piece,
  }));
}
