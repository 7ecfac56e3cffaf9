import type { WebSearchEntry } from "@zundra/protocol/records/web-search";
import { type AnswerUsage, type Grounding, readAnswer } from "./answer.ts";
import type { GeminiClient } from "./client.ts";
import { thinkingConfig } from "./thinking.ts";

/** The API takes its own search only without other tools, so the model gets this one beside them. */
export const searchFunction = {
  name: "web_search",
  description:
    "Searches the web. Answers with what the pages found say about the queries, and with their addresses.",
  parametersJsonSchema: {
    type: "object",
    properties: {
      queries: {
        type: "array",
        items: { type: "string" },
        description: "One to three queries that belong together.",
      },
    },
    required: ["queries"],
  },
};

export interface SearchOptions {
  client: GeminiClient;
  model: string;
  /** Pages whose addresses stand in a query may be read whole. */
  canReadPages: boolean;
  onUsage: (usage: AnswerUsage) => void;
  signal: AbortSignal;
}

export function queriesOf({ queries, query }: Record<string, unknown>): string[] {
  const list = Array.isArray(queries) ? queries : [query];
  return list.filter((text) => typeof text === "string" && text !== "").slice(0, 3) as string[];
}

/** A search that has begun. */
export function begunSearch(queries: readonly string[]): WebSearchEntry {
  return {
    id: `ws_${crypto.randomUUID()}`,
    query: queries.join(" · "),
    queries: [...queries],
    sources: [],
    status: "inProgress",
  };
}

/** Lets a model of its own search. A search that fails says so to the model that asked for it. */
export async function searchWeb(
  begun: WebSearchEntry,
  options: SearchOptions,
): Promise<WebSearchEntry> {
  try {
    const { text, grounding } = await askForPages(begun.queries ?? [], options);
    return { ...begun, text, sources: grounding.sources, status: "completed" };
  } catch (error) {
    options.signal.throwIfAborted();
    const reason = error instanceof Error ? error.message : String(error);
    return { ...begun, text: `The search failed. ${reason}`, status: "failed" };
  }
}

async function askForPages(queries: readonly string[], options: SearchOptions) {
  const { client, model, signal } = options;
  const { body } = await client.ask(`models/${model}:streamGenerateContent?alt=sse`, {
    body: JSON.stringify({
      tools: [{ googleSearch: {} }, ...(options.canReadPages ? [{ urlContext: {} }] : [])],
      generationConfig: { thinkingConfig: thinkingConfig(model, "low") },
      contents: [{ role: "user", parts: [{ text: searchPrompt(queries) }] }],
    }),
    signal,
  });
  let text = "";
  let usage: AnswerUsage | undefined;
  let grounding: Grounding = { queries: [], sources: [] };
  for await (const pieces of readAnswer(body!, () => {})) {
    for (const piece of pieces) {
      if (piece.type === "usage") ({ usage } = piece);
      if (piece.type === "grounding") ({ grounding } = piece);
      if (piece.type === "part" && !piece.part.thought) text += piece.part.text ?? "";
    }
  }
  if (usage) options.onUsage(usage);
  return { text, grounding };
}

const searchPrompt = (queries: readonly string[]) =>
  "Search the web and report what the pages say, with their figures, names and dates. " +
  `Say so where they disagree or are silent.\n\n${queries.join("\n")}`;

/** What the model that asked is told. */
export function searchReport({ text = "", sources }: WebSearchEntry): string {
  const pages = sources.map(({ title, url }) => `- ${title ?? "Page"}: ${url}`);
  return pages.length > 0 ? `${text}\n\nSources:\n${pages.join("\n")}` : text;
}
