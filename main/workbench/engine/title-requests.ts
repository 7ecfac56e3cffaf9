import {
  CONVERSATION_TITLE_INSTRUCTION,
  CONVERSATION_TITLE_THINKING,
  expectsChineseTitle,
} from "@zundra/protocol/conversation-title";
import { isRecord } from "@zundra/protocol/values";

/** How the engine's own title prompt begins, and what it says of the title's form. */
const NATIVE_TITLE_PREFIX = "You are a conversation title generator.";
const NATIVE_TITLE_FORMAT =
  "Respond with ONLY a short conversation title (3-5 words, title-cased, no prefix) describing the USER's intent.";

/**
 * The engine names conversations with a prompt of its own, in English whatever the user speaks. Such a
 * content-generation request comes back with our title instruction; any other comes back as the very
 * same bytes.
 */
export function localizeNativeTitleRequest(body: Uint8Array, prompt: string): Uint8Array {
  const request: unknown = JSON.parse(new TextDecoder().decode(body));
  if (!isRecord(request) || !isRecord(request.systemInstruction)) return body;
  const { parts } = request.systemInstruction;
  if (!Array.isArray(parts) || !parts.some(isTitlePart)) return body;

  const config = isRecord(request.generationConfig) ? request.generationConfig : {};
  const thinking = isRecord(config.thinkingConfig) ? { ...config.thinkingConfig } : {};
  delete thinking.thinkingBudget;
  const localized = {
    ...request,
    systemInstruction: {
      ...request.systemInstruction,
      parts: parts.map((part: unknown) =>
        isTitlePart(part) ? { ...part, text: localizeText(part.text, prompt) } : part,
      ),
    },
    generationConfig: {
      ...config,
      maxOutputTokens: 128,
      thinkingConfig: {
        ...thinking,
        thinkingLevel: CONVERSATION_TITLE_THINKING,
        includeThoughts: false,
      },
    },
  };
  return new TextEncoder().encode(JSON.stringify(localized));
}

function isTitlePart(part: unknown): part is { text: string } {
  if (!isRecord(part) || typeof part.text !== "string") return false;
  return part.text.startsWith(NATIVE_TITLE_PREFIX) && part.text.includes(NATIVE_TITLE_FORMAT);
}

function localizeText(text: string, prompt: string): string {
  const language = expectsChineseTitle(prompt)
    ? "The conversation title must be in Chinese. Preserve relevant product names and acronyms."
    : "Match the language of the original user request. Product names and code snippets do not change its language.";
  return `${text.replace(NATIVE_TITLE_FORMAT, CONVERSATION_TITLE_INSTRUCTION)}\n${language}`;
}
