import { imageModelCatalog } from "@zundra/protocol/image-models";
import { GEMINI_AUXILIARY_MODEL, modelCatalog, resolveGeminiModel } from "@zundra/protocol/models";

interface Part {
  text?: string;
  thought?: boolean;
  thoughtSignature?: string;
  inlineData?: { mimeType?: string; data?: string; displayName?: string };
  fileData?: object;
  functionCall?: { id?: string; name: string; args?: object };
  functionResponse?: { id?: string; name: string; response?: unknown; parts?: Part[] };
}

export interface Content {
  role?: string;
  parts?: Part[];
}

export interface ContentRequest {
  contents?: Content[];
  systemInstruction?: Content;
  tools?: Record<string, unknown>[];
  toolConfig?: object;
  generationConfig?: Record<string, unknown> & { thinkingConfig?: Record<string, unknown> };
}

interface Declaration {
  name: string;
  description?: string;
  parameters?: object;
  parametersJsonSchema?: object;
}

const requestFields = [
  "contents",
  "systemInstruction",
  "tools",
  "toolConfig",
  "generationConfig",
  "safetySettings",
  "cachedContent",
];
const partFields = [
  "text",
  "thought",
  "thoughtSignature",
  "inlineData",
  "fileData",
  "functionCall",
  "functionResponse",
  "executableCode",
  "codeExecutionResult",
  "videoMetadata",
];
const configFields = [
  "temperature",
  "topP",
  "topK",
  "candidateCount",
  "maxOutputTokens",
  "stopSequences",
  "responseMimeType",
  "responseSchema",
  "responseJsonSchema",
  "thinkingConfig",
  "presencePenalty",
  "frequencyPenalty",
  "seed",
  "mediaResolution",
  "responseModalities",
  "imageConfig",
  "speechConfig",
];
const builtInTools = ["googleSearch", "urlContext", "codeExecution", "googleMaps"];
const speechModel = "gemini-2.5-flash-preview-tts";
const pictureTypes =
  /^(?:image\/(?:png|jpeg|webp|heic|heif)|application\/pdf|audio\/|video\/|text\/)/;
/** For calls that no Gemini model has made: the service then looks for no signature. */
const withoutSignature = [
  "skip_thought_signature_validator",
  "context_engineering_is_the_way_to_go",
];

export function isKnownModel(model: string): boolean {
  const known = [GEMINI_AUXILIARY_MODEL, speechModel, ...imageModelCatalog.map(({ id }) => id)];
  return known.includes(model) || modelCatalog.some(({ id }) => id === model);
}

/** The models before the third generation sign nothing, and think within a budget. */
const isOlder = (model: string) => model.startsWith("gemini-2");

/** What a model puts beside its own calls; only the same model takes it back. */
export function signatureOf(model: string, text: string): string {
  return Buffer.from(JSON.stringify([model, text])).toString("base64");
}

/** The place of the message that the running turn answers: the last that holds no result of a call. */
export function promptIndex(contents: readonly Content[]): number {
  return contents.findLastIndex(
    ({ role, parts = [] }) => role !== "model" && !parts.some((part) => part.functionResponse),
  );
}

/** Why the real service would refuse this request for content. */
export function refusalOf(model: string, request: ContentRequest): string | undefined {
  const { contents = [], tools = [], generationConfig = {}, systemInstruction } = request;
  if (contents.length === 0) return "* GenerateContentRequest.contents: contents is not specified";
  return (
    unknownField("", request, requestFields) ??
    unknownField("generation_config", generationConfig, configFields) ??
    first([...contents, ...(systemInstruction ? [systemInstruction] : [])], refusedContent) ??
    refusedTools(tools) ??
    refusedThinking(model, generationConfig) ??
    refusedCalls(contents) ??
    refusedSignature(model, contents)
  );
}

function first<Item>(
  items: readonly Item[],
  refuse: (item: Item, index: number) => string | undefined,
): string | undefined {
  for (const [index, item] of items.entries()) {
    const refusal = refuse(item, index);
    if (refusal) return refusal;
  }
  return undefined;
}

function unknownField(where: string, record: object, known: readonly string[]): string | undefined {
  const name = Object.keys(record).find((field) => !known.includes(field));
  return (
    name &&
    `Invalid JSON payload received. Unknown name "${name}" at '${where}': Cannot find field.`
  );
}

function refusedContent({ role, parts = [] }: Content, index: number): string | undefined {
  if (role && !["user", "model"].includes(role)) return "Please use a valid role: user, model.";
  if (parts.length === 0) {
    return `* GenerateContentRequest.contents[${index}].parts: contents.parts must not be empty.`;
  }
  return first(parts, refusedPart);
}

function refusedPart(part: Part): string | undefined {
  const unknown = unknownField("contents.parts", part, partFields);
  if (unknown) return unknown;
  const kinds = Object.keys(part).filter(
    (field) => !field.startsWith("thought") && field !== "videoMetadata",
  );
  if (kinds.length !== 1)
    return "* contents.parts.data: required oneof field 'data' must have one initialized field";
  const { inlineData, functionResponse } = part;
  if (inlineData && !pictureTypes.test(inlineData.mimeType ?? "")) {
    return `Unsupported MIME type: ${inlineData.mimeType}`;
  }
  if (!functionResponse) return undefined;
  const { response } = functionResponse;
  if (typeof response !== "object" || response === null || Array.isArray(response)) {
    return "Invalid value at 'contents.parts.function_response.response' (type.googleapis.com/google.protobuf.Struct)";
  }
  return first(functionResponse.parts ?? [], refusedPart);
}

function refusedTools(tools: readonly Record<string, unknown>[]): string | undefined {
  const declarations = tools.flatMap((tool) => (tool.functionDeclarations ?? []) as Declaration[]);
  const names = declarations.map(({ name }) => name);
  if (names.length > 0 && tools.some((tool) => builtInTools.some((name) => name in tool))) {
    return "Built-in tools and Function Calling cannot be combined in the same request.";
  }
  const twice = names.find((name, index) => names.indexOf(name) !== index);
  if (twice) return `Duplicate function declaration found: ${twice}`;
  return first(declarations, ({ name, parameters, parametersJsonSchema }, index) => {
    const place = `* GenerateContentRequest.tools[0].function_declarations[${index}]`;
    if (!/^[a-z_][\w.:-]{0,63}$/i.test(name)) {
      return `${place}.name: Invalid function name. Must start with a letter or an underscore. Must be alphanumeric (a-z, A-Z, 0-9), underscores (_), dots (.), colons (:) or dashes (-), with a maximum length of 64.`;
    }
    if (parameters && parametersJsonSchema)
      return `${place}: parameters and parameters_json_schema are exclusive.`;
    return undefined;
  });
}

function refusedThinking(
  model: string,
  { thinkingConfig, responseMimeType, responseJsonSchema, responseSchema }: Record<string, unknown>,
): string | undefined {
  if ((responseJsonSchema || responseSchema) && responseMimeType !== "application/json") {
    return "For controlled generation of only function calls, forced function calling (ANY) should be used. A schema needs response_mime_type application/json.";
  }
  const { thinkingLevel, thinkingBudget } = (thinkingConfig ?? {}) as {
    thinkingLevel?: string;
    thinkingBudget?: number;
  };
  if (thinkingLevel === undefined) return undefined;
  if (isOlder(model)) return "Thinking level is not supported for this model.";
  if (thinkingBudget !== undefined)
    return "You can only set only one of thinking budget and thinking level.";
  const levels: readonly string[] = resolveGeminiModel(model)?.thinkingLevels ?? [
    "minimal",
    "low",
    "medium",
    "high",
  ];
  if (levels.includes(thinkingLevel.toLowerCase())) return undefined;
  return `Thinking level ${thinkingLevel} is not supported for this model. Please retry with other thinking level.`;
}

/** Each answer with calls is followed by their results, all of them and in one message. */
function refusedCalls(contents: readonly Content[]): string | undefined {
  return first(contents, ({ parts = [] }, index) => {
    const calls = parts.flatMap(({ functionCall }) => functionCall ?? []);
    const before =
      contents[index - 1]?.parts?.flatMap(({ functionCall }) => functionCall ?? []) ?? [];
    const results = parts.flatMap(({ functionResponse }) => functionResponse ?? []);
    if (calls.length > 0 && contents[index - 1]?.role !== "user") {
      return "Please ensure that function call turn comes immediately after a user turn or after a function response turn.";
    }
    if (results.length !== before.length) {
      return "Please ensure that the number of function response parts is equal to the number of function call parts of the function call turn.";
    }
    const stranger = results.find(({ name }) => !before.some((call) => call.name === name));
    return stranger && `Function response ${stranger.name} has no matching function call.`;
  });
}

/** Of calls made at once only the first has a signature. Earlier turns are not looked at. */
function refusedSignature(model: string, contents: readonly Content[]): string | undefined {
  if (isOlder(model)) return undefined;
  const start = promptIndex(contents);
  return first(contents.slice(start + 1), ({ parts = [] }, index) => {
    const call = parts.find(({ functionCall }) => functionCall);
    if (!call) return undefined;
    const { thoughtSignature: signature, functionCall } = call;
    if (!signature) {
      return `Function call is missing a thought_signature in functionCall parts. This is required for tools to work correctly. Additional data, function call \`default_api:${functionCall!.name}\`, position ${start + index + 2}.`;
    }
    return isOwnSignature(model, signature) ? undefined : "Thought signature is not valid.";
  });
}

function isOwnSignature(model: string, signature: string): boolean {
  if (withoutSignature.includes(signature)) return true;
  try {
    return (JSON.parse(Buffer.from(signature, "base64").toString()) as unknown[])[0] === model;
  } catch {
    return false;
  }
}
