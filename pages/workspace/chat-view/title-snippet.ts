import { textStart } from "@zundra/protocol/values";

/** Keys for Google's and OpenAI's services, which people paste into their questions. */
const apiKey = /AIza[\w-]{20,}|sk-[\w-]{12,}/g;

/** The beginning of a message as a chat's title, without the keys in it. */
export function titleSnippet(text: string, max: number): string {
  return textStart(text.replace(apiKey, "[key]").trim(), max);
}
