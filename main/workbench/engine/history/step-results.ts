import { zundraSearchTools } from "@zundra/protocol/tool-names";
import { zundraSearchPayload } from "@zundra/protocol/tool-results";
import { isRecord, recordsIn, textOf, trimmedText } from "@zundra/protocol/values";

type Fields = Record<string, unknown>;

/** A tool's result, as tool servers give it. */
export interface StepResult extends Fields {
  content?: unknown;
  structuredContent?: unknown;
}

export const within = (fields: Fields, name: string): Fields => {
  const value = fields[name];
  return isRecord(value) ? value : {};
};

/** The call that a step of the engine's own records has made; the last one, where it was changed. */
export function stepCall(step: Fields): Fields {
  const { modifiedToolCall, toolCall } = within(step, "metadata");
  if (isRecord(modifiedToolCall)) return modifiedToolCall;
  return isRecord(toolCall) ? toolCall : {};
}

const textPart = (text: string) => ({ type: "text", text });

/** The text of a document, or of the pieces that it comes in. */
const documentText = ({ text, chunks }: Fields): string =>
  textOf(text) ||
  recordsIn(chunks)
    .flatMap((chunk) => textOf(chunk.text) || [])
    .join("\n\n");

/** What came of a step; nothing while it works, or when it has no result that could be shown. */
export function zundraSearchOutput(step: Fields): StepResult | undefined {
  const { status, readUrlContent, searchWeb } = step;
  if (typeof status === "string" && status !== "CORTEX_STEP_STATUS_DONE") return undefined;
  if (isRecord(readUrlContent)) return pageResult(readUrlContent);
  const { croppedItem } = within(step, "viewContentChunk");
  if (isRecord(croppedItem)) return { content: [textPart(documentText(croppedItem))] };
  if (isRecord(searchWeb)) return searchResult(searchWeb);
  const { result } = within(step, "generic");
  const output = isRecord(result) ? (result.resultStruct ?? result.result) : undefined;
  return output === undefined ? undefined : genericResult(output, textOf(stepCall(step).name));
}

function pageResult(read: Fields): StepResult {
  const page = within(read, "webDocument");
  const url = textOf(read.resolvedUrl) || textOf(page.url) || textOf(read.url);
  const title = textOf(page.title) || url;
  const content = documentText(page);
  const item = {
    url: textOf(read.url) || url,
    resolvedUrl: url,
    title,
    content,
    summary: textOf(page.summary),
    retrievalStatus: read.userRejected ? "blocked" : content ? "read" : "empty",
  };
  return { structuredContent: { items: [item], sources: [{ url, title }] } };
}

export function searchResult({ query, summary, webDocuments }: Fields): StepResult {
  return {
    structuredContent: {
      query,
      text: textOf(summary),
      source: "gemini",
      usedTools: ["google_search"],
      sources: recordsIn(webDocuments).map(({ url, title }) => ({ url, title })),
    },
  };
}

export function genericResult(output: unknown, tool: string): StepResult {
  const isResult = isRecord(output) && (Array.isArray(output.content) || output.structuredContent);
  const isStructure = typeof output === "object" && output !== null;
  const result: StepResult = isResult
    ? output
    : {
        content: [textPart(typeof output === "string" ? output : JSON.stringify(output))],
        ...(isStructure && { structuredContent: output }),
      };
  if (!zundraSearchTools.has(tool)) return result;
  return { ...result, structuredContent: zundraSearchPayload(result) };
}

const errorFields = ["userErrorMessage", "shortError", "message"] as const;

/** What the engine says of a step that has failed; nothing when it says nothing. */
export function zundraStepError({ error }: Fields): string | undefined {
  if (!isRecord(error)) return trimmedText(error) || undefined;
  const inner = within(error, "error");
  const texts = [
    ...errorFields.map((name) => error[name]),
    error.fullError,
    ...errorFields.map((name) => inner[name]),
  ];
  return texts.map(trimmedText).find(Boolean);
}
