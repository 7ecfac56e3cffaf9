import type { ServerResponse } from "node:http";
import { isRecord } from "@zundra/protocol/values";
import { answerJson, type LoopbackService, startLoopbackService } from "./loopback-service.ts";
import { type ModelStep, ModelScript, pieces, type ScriptedStep, usageOf } from "./model-script.ts";

type Item = Record<string, unknown> & { type: string };

export interface ResponsesRequest {
  model: string;
  instructions?: string;
  input: Item[];
  tools?: Item[];
  [more: string]: unknown;
}

export interface ResponsesDouble extends LoopbackService {
  /** What the model does after a message that holds `prompt`, answer by answer. */
  script: (prompt: string, steps: ScriptedStep[]) => void;
  responseRequests: () => ResponsesRequest[];
}

/** The API of Codex's makers, as far as Codex uses it. It takes any key, and no WebSocket. */
export async function startResponsesDouble(): Promise<ResponsesDouble> {
  const script = new ModelScript();
  const service = await startLoopbackService(({ path, method, headers, body }, response) => {
    const { pathname } = new URL(path, "http://double");
    if (headers.upgrade) return void response.writeHead(426).end();
    if (!headers.authorization)
      return refuse(response, 401, "Missing bearer authentication in header");
    if (method !== "POST" || !pathname.endsWith("/responses") || !isRecord(body)) {
      return refuse(response, 404, `Invalid URL (${method} ${pathname})`);
    }
    return answer(body as ResponsesRequest, response, script);
  });
  return {
    ...service,
    script: (prompt, steps) => script.add(prompt, steps),
    responseRequests: () =>
      service.requests
        .filter(({ path, method }) => method === "POST" && path.endsWith("/responses"))
        .map(({ body }) => body as ResponsesRequest),
  };
}

function answer(request: ResponsesRequest, response: ServerResponse, script: ModelScript): void {
  const { input, tools = [] } = request;
  const refusal = refusalOf(input);
  if (refusal) return refuse(response, 400, refusal);
  const prompt = input.findLastIndex(({ type, role }) => type === "message" && role === "user");
  const step = script.step(JSON.stringify(input[prompt] ?? ""), answersIn(input.slice(prompt + 1)));
  if (step.failure) {
    return refuse(
      response,
      step.failure.status,
      step.failure.message ?? "The request was refused.",
    );
  }
  return stream(response, eventsOf(itemsOf(step, tools), usageOf(step, request)), step);
}

const isCall = ({ type }: Item) => type === "function_call" || type === "custom_tool_call";
const isOutput = ({ type }: Item) => type.endsWith("_call_output");

/** The outputs of calls that were made at once stand together: each such run follows one answer. */
function answersIn(items: Item[]): number {
  const endsRun = (index: number) => !items[index + 1] || !isOutput(items[index + 1]!);
  return items.filter((item, index) => isOutput(item) && endsRun(index)).length;
}

/** Why the real service would refuse this request. */
function refusalOf(input: Item[]): string | undefined {
  const calls = input.filter(isCall).map((item) => String(item.call_id));
  const outputs = input.filter(isOutput).map((item) => String(item.call_id));
  const open = calls.find((id) => !outputs.includes(id));
  if (open) return `No tool output found for function call ${open}.`;
  const stranger = outputs.find((id) => !calls.includes(id));
  if (stranger) return `No tool call found for function call output with call_id ${stranger}.`;
  return undefined;
}

function refuse(response: ServerResponse, status: number, message: string): void {
  answerJson(response, { error: { message, type: "invalid_request_error", code: null } }, status);
}

let made = 0;

const id = () => `item_${(made += 1)}`;

function itemsOf({ thought, text, calls = [] }: ModelStep, tools: Item[]): Item[] {
  return [
    ...(thought
      ? [
          {
            type: "reasoning",
            id: id(),
            summary: [{ type: "summary_text", text: thought }],
            encrypted_content: "sealed",
          },
        ]
      : []),
    ...(text
      ? [
          {
            type: "message",
            id: id(),
            role: "assistant",
            content: [{ type: "output_text", text, annotations: [] }],
          },
        ]
      : []),
    ...calls.map((call) => ({ id: id(), call_id: `call_${made}`, ...callOf(call, tools) })),
  ];
}

/** A tool is called as it was declared: on its own, in its namespace, or with free text as `input`. */
function callOf({ name, args = {} }: NonNullable<ModelStep["calls"]>[number], tools: Item[]): Item {
  const holds = (tool: Item) =>
    (tool.tools as Item[] | undefined)?.some((inner) => inner.name === name);
  const namespace = tools.find((tool) => tool.type === "namespace" && holds(tool))?.name;
  if (tools.some((tool) => tool.type === "custom" && tool.name === name)) {
    return { type: "custom_tool_call", name, input: args.input };
  }
  return {
    type: "function_call",
    name,
    ...(namespace !== undefined && { namespace }),
    arguments: JSON.stringify(args),
  };
}

function eventsOf(output: Item[], usage: ReturnType<typeof usageOf>): Item[] {
  const response = { id: `resp_${(made += 1)}` };
  const { input, cached, thinking } = usage;
  const written = usage.output + thinking;
  return [
    { type: "response.created", response },
    ...output.flatMap((item, output_index) => [
      { type: "response.output_item.added", output_index, item: emptied(item) },
      ...deltasOf(item).map((delta) => ({ ...delta, output_index, item_id: item.id })),
      { type: "response.output_item.done", output_index, item },
    ]),
    {
      type: "response.completed",
      response: {
        ...response,
        output,
        usage: {
          input_tokens: input,
          input_tokens_details: { cached_tokens: cached },
          output_tokens: written,
          output_tokens_details: { reasoning_tokens: thinking },
          total_tokens: input + written,
        },
      },
    },
  ];
}

/** What has begun holds nothing yet. */
function emptied(item: Item): Item {
  if (item.type === "message") return { ...item, content: [] };
  return item.type === "reasoning" ? { ...item, summary: [] } : item;
}

function deltasOf({ type, content, summary }: Item): Item[] {
  const [part] = (content ?? summary ?? []) as { text: string }[];
  if (type === "message") {
    return pieces(part?.text).map((delta) => ({ type: "response.output_text.delta", delta }));
  }
  return pieces(part?.text).map((delta) => ({
    type: "response.reasoning_summary_text.delta",
    summary_index: 0,
    delta,
  }));
}

function stream(response: ServerResponse, events: Item[], { ending }: ModelStep): void {
  response.writeHead(200, { "content-type": "text/event-stream" });
  const sent = ending ? events.slice(0, -1) : events;
  const text = sent.map((event) => `event: ${event.type}\ndata: ${JSON.stringify(event)}\n\n`);
  response.write(text.join(""), () => {
    if (ending === "breaks off") response.destroy();
    else if (!ending) response.end();
  });
}
