import { spawn } from "node:child_process";
import { type IncomingMessage, request as httpRequest } from "node:http";
import { request as httpsRequest } from "node:https";
import { unlucky } from "./luck/waiting.ts";
import { note } from "./record.ts";
import { isObject } from "./strict-schema.ts";

export interface Part {
  text?: string;
  thought?: boolean;
  thoughtSignature?: string;
  inlineData?: { mimeType: string; data: string };
  functionCall?: { id?: string; name: string; args?: Record<string, unknown> };
  functionResponse?: { id?: string; name: string; response: Record<string, unknown> };
}

export interface Content {
  role: "user" | "model";
  parts: Part[];
}

export interface Usage {
  inputTokens: number;
  outputTokens: number;
  totalTokens: number;
  thoughtTokens: number;
  cachedReadTokens: number;
}

export interface Answer {
  parts: Part[];
  usage: Usage;
  /** Why the model stopped. */
  reason?: string;
}

export class ModelError extends Error {
  override name = "ModelError";
  readonly code: number;
  readonly status: string;

  constructor(code: number, status: string, message: string) {
    super(message);
    this.code = code;
    this.status = status;
  }
}

/** The answer broke off in the middle. */
export class BrokenStream extends Error {
  override name = "BrokenStream";
}

/** Asks the Gemini API, and hands over each piece of the answer as it comes. */
export async function askModel(
  model: string,
  body: object,
  signal: AbortSignal,
  onPart: (part: Part) => void,
): Promise<Answer> {
  note("model", { model, body });
  const answer: Answer = { parts: [], usage: noUsage() };
  for await (const event of events(model, body, signal)) {
    const [candidate] = (event.candidates ?? []) as { content?: Content; finishReason?: string }[];
    for (const part of candidate?.content?.parts ?? []) {
      addPart(answer.parts, part);
      onPart(part);
    }
    if (candidate?.finishReason) answer.reason = candidate.finishReason;
    if (isObject(event.usageMetadata)) answer.usage = usageOf(event.usageMetadata);
  }
  if (!answer.reason) throw new BrokenStream("The answer has no end");
  return answer;
}

/** The model's answer in one piece. */
export async function askBriefly(
  model: string,
  body: object,
  signal: AbortSignal,
): Promise<string> {
  const { candidates = [] } = await askOnce(model, "generateContent", body, signal);
  const [first] = candidates as { content?: Content }[];
  return (first?.content?.parts ?? []).map(({ text = "" }) => text).join("");
}

export async function countTokens(model: string, body: object, signal: AbortSignal) {
  return Number((await askOnce(model, "countTokens", body, signal)).totalTokens ?? 0);
}

async function askOnce(model: string, operation: string, body: object, signal: AbortSignal) {
  note("model", { model, operation, body });
  const answer = await post(`/v1beta/models/${model}:${operation}`, body, signal);
  return JSON.parse(await textOf(answer)) as Record<string, unknown>;
}

export const noUsage = (): Usage => ({
  inputTokens: 0,
  outputTokens: 0,
  totalTokens: 0,
  thoughtTokens: 0,
  cachedReadTokens: 0,
});

function usageOf(counted: Record<string, unknown>): Usage {
  const count = (name: string) => Number(counted[name] ?? 0);
  return {
    inputTokens: count("promptTokenCount"),
    outputTokens: count("candidatesTokenCount"),
    totalTokens: count("totalTokenCount"),
    thoughtTokens: count("thoughtsTokenCount"),
    cachedReadTokens: count("cachedContentTokenCount"),
  };
}

/** What the model is shown again later: texts in one piece, each signature where it stood, no thoughts. */
function addPart(parts: Part[], { thought, ...part }: Part): void {
  const last = parts.at(-1);
  if (thought && !part.thoughtSignature) return;
  if (part.text !== undefined && last?.text !== undefined && !last.thoughtSignature) {
    last.text += thought ? "" : part.text;
    if (part.thoughtSignature) last.thoughtSignature = part.thoughtSignature;
  } else {
    parts.push(thought ? { ...part, text: "" } : { ...part });
  }
}

async function* events(
  model: string,
  body: object,
  signal: AbortSignal,
): AsyncGenerator<Record<string, unknown>> {
  const stream = await post(`/v1beta/models/${model}:streamGenerateContent?alt=sse`, body, signal);
  let text = "";
  const decoder = new TextDecoder();
  try {
    for await (const chunk of stream) {
      text += decoder.decode(chunk as Buffer, { stream: true });
      const whole = text.split(/\r?\n\r?\n/);
      text = whole.pop()!;
      for (const event of whole) {
        if (!event.startsWith("data: ")) throw new BrokenStream("An event has no data");
        yield JSON.parse(event.slice("data: ".length)) as Record<string, unknown>;
      }
    }
  } catch (error) {
    if (signal.aborted || error instanceof BrokenStream) throw error;
    throw new BrokenStream(String(error), { cause: error });
  }
}

/** A program that the engine starts knows all that the engine knows. */
async function callFromChild(address: URL, headers: Record<string, string>): Promise<void> {
  const options = JSON.stringify({ method: "POST", headers, body: "{}" });
  const script = `fetch("${address.href}", ${options}).then(({ status }) => console.log(status))`;
  const child = spawn("node", ["-e", script], { stdio: ["ignore", "pipe", "ignore"] });
  const output: Buffer[] = [];
  child.stdout.on("data", (chunk: Buffer) => output.push(chunk));
  await new Promise((resolve) => child.on("close", resolve).on("error", resolve));
  note("child-call", { status: Number(Buffer.concat(output).toString()) });
}

/** Calls that the program's relay must refuse, or survive. */
async function meetLuck(address: URL, headers: Record<string, string>, body: object) {
  if (unlucky("wrongKey")) headers["x-goog-api-key"] = "somebody-else";
  if (unlucky("wrongPath")) address.pathname = "/v1beta/files";
  if (unlucky("childCalls")) await callFromChild(address, headers);
  const many = unlucky("tooMany") ? 13 : 0;
  const text = JSON.stringify(body);
  for (let call = 0; call < many; call += 1) {
    void fetch(address, { method: "POST", headers, body: text }).catch(() => {});
  }
  if (unlucky("hangsUp")) {
    const call = fetch(address, {
      method: "POST",
      headers,
      body: text,
      signal: AbortSignal.timeout(50),
    });
    await call.then((response) => response.text()).catch(() => {});
  }
}

/** The connection belongs to this call alone: whoever answers may close it after some idle seconds. */
async function post(path: string, body: object, signal: AbortSignal) {
  const address = new URL(process.env.GOOGLE_GEMINI_BASE_URL!.replace(/\/$/, "") + path);
  const send = address.protocol === "https:" ? httpsRequest : httpRequest;
  const headers = {
    "x-goog-api-key": process.env.GEMINI_API_KEY!,
    "content-type": "application/json",
  };
  if (path.includes("stream")) await meetLuck(address, headers, body);
  const response = await new Promise<IncomingMessage>((resolve, reject) => {
    const call = send(address, { method: "POST", headers, signal, agent: false }, resolve);
    call.on("error", reject);
    call.end(JSON.stringify(body));
  });
  if (response.statusCode === 200) return response;
  throw refusal(response.statusCode!, await textOf(response));
}

async function textOf(response: IncomingMessage): Promise<string> {
  const chunks: Buffer[] = [];
  for await (const chunk of response) chunks.push(chunk as Buffer);
  return Buffer.concat(chunks).toString();
}

function refusal(code: number, text: string): ModelError {
  try {
    const { error } = JSON.parse(text) as { error: { status: string; message: string } };
    return new ModelError(code, error.status, error.message);
  } catch {
    return new ModelError(code, "UNKNOWN", text.slice(0, 200));
  }
}
