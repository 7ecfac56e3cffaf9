import { textStart } from "./values.ts";

/** Also marks a request as one for a title: whoever serves it compares its instruction with this text. */
export const CONVERSATION_TITLE_INSTRUCTION =
  "Write a title of 3 to 6 words for a conversation that begins with the user's message. " +
  "Say what the user wants, in the language of the message. " +
  "Answer with the title alone, without quotation marks and without a full stop.";
export const CONVERSATION_TITLE_MODEL = "gemini-3.1-flash-lite-preview";
export const CONVERSATION_TITLE_THINKING = "minimal";

const maximumLength = 80;

/** Also one whose address was cut off. */
const markdownLink = /!?\[([^[\]]+)\]\((?:[^()]|\([^()]*\))*(?:\)|$)/g;

/** The beginning of a message as one line; "" when there is nothing to name. */
export function conversationTitleInput(text: string, length: number): string {
  return textStart(text.trim().replace(/\s+/g, " "), length).trimEnd();
}

/** What the Gemini API's interactions endpoint is asked for. */
export function conversationTitleRequest(text: string) {
  return {
    model: CONVERSATION_TITLE_MODEL,
    store: false,
    system_instruction: CONVERSATION_TITLE_INSTRUCTION,
    input: text,
    generation_config: {
      thinking_level: CONVERSATION_TITLE_THINKING,
      thinking_summaries: "none",
      max_output_tokens: 128,
    },
  };
}

/** The title in a model's answer; nothing when the answer holds none that could name the conversation. */
export function parseConversationTitle(answer: string, prompt: string): string | undefined {
  const title = cleanConversationTitle(answer);
  return titleMatchesRequest(title, prompt) ? title : undefined;
}

/** The first line that says something, without its quotation marks, Markdown, label and final mark. */
export function cleanConversationTitle(text: string): string {
  const line = textStart(/\S.*/.exec(text)?.[0] ?? "", 500).replace(markdownLink, "$1");
  const title = withoutEdges(line.replace(/["“”„«»「」『』`]|\*\*/g, ""))
    .replace(/^title\s*[:：]/i, "")
    .replace(/\s+/g, " ");
  return textStart(withoutEdges(title), maximumLength).trimEnd();
}

function withoutEdges(text: string): string {
  return text
    .replace(/^(?:#{1,6}\s|[->]\s|[*'‘\s])+/, "")
    .replace(/[*'’\s.,;:!?…。，；：！？]+$/, "");
}

/** Whether a title can stand for a conversation that began with `prompt`. */
export function titleMatchesRequest(title: string, prompt: string): boolean {
  const cleaned = cleanConversationTitle(title);
  if (!cleaned) return false;
  if (cleanConversationTitle(prompt).startsWith(cleaned)) return true;
  return !expectsChineseTitle(prompt) || /\p{Script=Han}/u.test(cleaned);
}

/** Whether a message is written in Chinese, whatever names and words of other languages it holds. */
export function expectsChineseTitle(prompt: string): boolean {
  if (/[\p{Script=Hiragana}\p{Script=Katakana}\p{Script=Hangul}]/u.test(prompt)) return false;
  const ideographs = prompt.match(/\p{Script=Han}/gu) ?? [];
  const words = prompt.match(/\p{Script=Latin}+/gu) ?? [];
  return ideographs.length > words.length;
}
