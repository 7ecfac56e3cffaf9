import { randomUUID } from "node:crypto";
import type { ServerResponse } from "node:http";
import { modelCatalog } from "@zundra/protocol/models";
import { isRecord } from "@zundra/protocol/values";
import { refuse, streamEvents } from "./gemini-answers.ts";
import {
  type Content,
  type ContentRequest,
  isKnownModel,
  promptIndex,
  refusalOf,
  signatureOf,
} from "./gemini-refusals.ts";
import { answerInteraction } from "./interactions-api.ts";
import {
  answerJson,
  type LoopbackService,
  type RecordedRequest,
  startLoopbackService,
} from "./loopback-service.ts";
import { type ModelStep, ModelScript, pieces, type ScriptedStep, usageOf } from "./model-script.ts";

export interface GeminiDouble extends LoopbackService {
  /** The one key that it takes. */
  key: string;
  /** What the model does after a message that holds `prompt`, answer by answer. */
  script: (prompt: string, steps: ScriptedStep[]) => void;
  /** The requests for content so far, those for searches too. */
  contentRequests: () => ContentRequest[];
}

/**
 * The Gemini API as far as the program uses it: content, interactions and files. It refuses what the
 * real one refuses, and says so in its words. A prompt without a script is answered "Hello!".
 */
export async function startGeminiDouble(key = "gemini-test-key"): Promise<GeminiDouble> {
  const script = new ModelScript();
  const files = new Map<string, object>();
  const service = await startLoopbackService((request, response) => {
    const given = request.headers["x-goog-api-key"];
    if (request.path.startsWith("/upload-here/")) return storeFile(request, response, files);
    if (!given) return refuse(response, 403, "Method doesn't allow unregistered callers.");
    if (given !== key) {
      return refuse(response, 400, "API key not valid. Please pass a valid API key.", [
        { reason: "API_KEY_INVALID" },
      ]);
    }
    return route(request, response, script, files);
  });
  return {
    ...service,
    key,
    script: (prompt, steps) => script.add(prompt, steps),
    contentRequests: () =>
      service.requests
        .filter(({ path }) => /:(?:streamG|g)enerateContent/.test(path))
        .map(({ body }) => body as ContentRequest),
  };
}

function route(
  request: RecordedRequest,
  response: ServerResponse,
  script: ModelScript,
  files: Map<string, object>,
): void {
  const { pathname } = new URL(request.path, "http://double");
  const [, root = "", rest = ""] = /^\/(upload\/)?v1(?:beta)?\/(.*)$/.exec(pathname) ?? [];
  const [, model, operation] = /^models\/([^:/]+):(\w+)$/.exec(rest) ?? [];
  if (root && rest === "files") {
    const address = `http://${request.headers.host}/upload-here/${files.size + 1}`;
    response.writeHead(200, { "x-goog-upload-url": address }).end();
  } else if (rest === "models") {
    answerJson(response, { models: modelCatalog.map(({ id }) => ({ name: `models/${id}` })) });
  } else if (files.has(rest)) {
    answerJson(response, files.get(rest));
    if (request.method === "DELETE") files.delete(rest);
  } else if (!isRecord(request.body)) {
    refuse(response, 400, "Invalid JSON payload received.");
  } else if (rest === "interactions") {
    answerInteraction(request.body, response, script);
  } else if (model && operation) {
    answerContent({ model, operation, request: request.body }, response, script);
  } else {
    refuse(response, 404, "Requested entity was not found.");
  }
}

function answerContent(
  { model, operation, request }: { model: string; operation: string; request: ContentRequest },
  response: ServerResponse,
  script: ModelScript,
): void {
  if (!isKnownModel(model)) {
    return refuse(
      response,
      404,
      `models/${model} is not found for API version v1beta, or is not supported for ${operation}.`,
    );
  }
  if (operation === "countTokens") {
    const { generateContentRequest = request } = request as { generateContentRequest?: object };
    return answerJson(response, { totalTokens: usageOf({}, generateContentRequest).input });
  }
  const refusal = refusalOf(model, request);
  if (refusal) return refuse(response, 400, refusal);

  const contents = request.contents!;
  const prompt = promptIndex(contents);
  const answers = contents.slice(prompt + 1).filter(({ role }) => role === "model").length;
  const isTitle = textOf(request.systemInstruction).startsWith(titlePrompt);
  const step = isTitle ? { text: "A Good Title" } : script.step(textOf(contents[prompt]), answers);
  if (step.failure) {
    return refuse(response, step.failure.status, step.failure.message, step.failure.details);
  }
  const chunks = chunksOf(step, model, request);
  if (operation === "generateContent") return answerJson(response, joined(chunks));
  return streamEvents(response, chunks, step);
}

/** So the engine begins when it wants a name for a conversation. The user's own words stand below it. */
const titlePrompt = "You are a conversation title generator.";

const textOf = (content: Content | undefined) =>
  (content?.parts ?? []).map(({ text = "" }) => text).join("\n");

/** Agents that go on with a session know its calls by them, whoever answered before. */
const newCallId = () => `call-${randomUUID().slice(0, 8)}`;

interface Chunk {
  candidates: { content: Content; finishReason?: string; index: number }[];
  [more: string]: unknown;
}

/** The last chunk says how the answer ended, and no more. */
function chunksOf(step: ModelStep, model: string, request: unknown): Chunk[] {
  const { thought, text, calls = [], sources, places, pages, media = [] } = step;
  const thoughtSignature = signatureOf(model, JSON.stringify([thought, text, calls]));
  const parts: Content["parts"] = [
    ...pieces(thought).map((piece) => ({ text: piece, thought: true })),
    ...pieces(text).map((piece) => ({ text: piece })),
    ...media.map((inlineData) => ({ inlineData })),
    ...calls.map(({ name, args = {} }, index) => ({
      functionCall: { id: newCallId(), name, args },
      ...(index === 0 && { thoughtSignature }),
    })),
  ];
  const { input, cached, output, thinking } = usageOf(step, request);
  const common = {
    modelVersion: model,
    responseId: "answer",
    usageMetadata: {
      promptTokenCount: input,
      ...(cached > 0 && { cachedContentTokenCount: cached }),
      candidatesTokenCount: output,
      thoughtsTokenCount: thinking,
      totalTokenCount: input + output + thinking,
    },
  };
  const ending = {
    content: { role: "model", parts: calls.length > 0 ? [] : [{ text: "", thoughtSignature }] },
    finishReason: step.stopReason ?? "STOP",
    index: 0,
    ...((sources ?? places) && { groundingMetadata: grounding(sources, places) }),
    ...(pages && {
      urlContextMetadata: {
        urlMetadata: pages.map(({ url, status = "SUCCESS" }) => ({
          retrievedUrl: url,
          urlRetrievalStatus: `URL_RETRIEVAL_STATUS_${status}`,
        })),
      },
    }),
  };
  return [
    ...parts.map((part) => ({
      candidates: [{ content: { role: "model", parts: [part] }, index: 0 }],
      ...common,
    })),
    { candidates: [ending], ...common },
  ];
}

const grounding = (
  sources: { url: string; title: string }[] = [],
  places: Record<string, unknown>[] = [],
) => ({
  webSearchQueries: ["what was asked"],
  groundingChunks: [
    ...sources.map(({ url, title }) => ({ web: { uri: url, title } })),
    ...places.map((maps) => ({ maps })),
  ],
  searchEntryPoint: { renderedContent: "<div></div>" },
});

/** The same answer in one piece. */
function joined(chunks: readonly Chunk[]): Chunk {
  const last = chunks.at(-1)!;
  const parts: NonNullable<Content["parts"]> = [];
  for (const part of chunks.flatMap(({ candidates }) => candidates[0]!.content.parts ?? [])) {
    const before = parts.at(-1);
    if (before?.text !== undefined && part.text !== undefined && before.thought === part.thought) {
      parts[parts.length - 1] = { ...before, ...part, text: before.text + part.text };
    } else {
      parts.push(part);
    }
  }
  return { ...last, candidates: [{ ...last.candidates[0]!, content: { role: "model", parts } }] };
}

function storeFile(
  { path, headers, bytes }: RecordedRequest,
  response: ServerResponse,
  files: Map<string, object>,
): void {
  const name = `files/${path.split("/").at(-1)}`;
  const uri = `http://${headers.host}/v1beta/${name}`;
  const mimeType = headers["content-type"];
  const file = { name, uri, mimeType, sizeBytes: String(bytes.length), state: "ACTIVE" };
  files.set(name, file);
  answerJson(response, { file });
}
