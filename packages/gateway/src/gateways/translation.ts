import type { GeminiContent } from "../gemini/content.ts";

/** What a gateway has to know of its own program to translate a request. */
export interface TranslationSettings {
  /** Which model "auto" means now. */
  automaticModel: string;
  /** Each step gets the effort that suits it, whatever the agent asks for. */
  hasAutomaticEffort: boolean;
  canSearch: boolean;
  /** The answers come from an agent of Google's, which speaks in steps. */
  isReplay: boolean;
}

/** An agent's tool, by what the agent calls it. */
export interface AgentTool {
  name: string;
  namespace?: string | undefined;
  /** Takes one free text, as `input`. */
  takesText?: boolean;
  /** The gateway itself carries it out. */
  isSearch?: boolean;
}

export interface GeminiRequestBody {
  systemInstruction?: { parts: { text: string }[] };
  tools?: Record<string, unknown>[];
  toolConfig?: Record<string, unknown>;
  generationConfig: Record<string, unknown>;
  contents: GeminiContent[];
}

/** An agent's request, as the Gemini API takes it. */
export interface Translation {
  model: string;
  body: GeminiRequestBody;
  /** By the names that the model knows. */
  tools: Record<string, AgentTool>;
  /** The model may search, by itself or as one of the tools. */
  canSearch: boolean;
  isStreamed: boolean;
  /** Why no model can do what is asked for. */
  refusal?: string | undefined;
}

/** The same, ready to be sent. */
export interface PackedTranslation extends Omit<Translation, "body"> {
  /** The request's JSON. Its contents stand at the end, so that a conversation can go on. */
  json: Uint8Array<ArrayBuffer>;
}

const end = "]}";

/** The request's JSON, with what was said since it was packed. */
export function unpack(
  { json }: PackedTranslation,
  more: readonly GeminiContent[],
): Uint8Array<ArrayBuffer> {
  if (more.length === 0) return json;
  const rest = more.map((content) => `,${JSON.stringify(content)}`).join("") + end;
  return Buffer.concat([json.subarray(0, -end.length), Buffer.from(rest)]);
}
