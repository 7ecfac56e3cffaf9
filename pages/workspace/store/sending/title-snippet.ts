import { textStart } from "@zundra/protocol/values";

/**
 * Keys for Google's and OpenAI's services, which people paste into their questions. A word such as
 * "task-management" holds none.
 */
const apiKey = /AIza[\w-]{20,}|(?<![a-z])sk-[\w-]{12,}/gi;

/** The beginning of a message as a chat's title, without the keys in it. */
export function titleSnippet(text: string, max: number): string {
  return textStart(text.replace(apiKey, "[key]").trim(), max);
}
