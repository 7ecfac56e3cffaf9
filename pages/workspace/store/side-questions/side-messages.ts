import { sideChatTitle } from "@zundra/protocol/previews";
import type { CanvasItem } from "../../facts/artifacts/canvas-item.ts";
import type { SideMessage, SideQuestion } from "../snapshot.ts";

/** The whole exchange; one that was only asked consists of that. */
export function messagesOf(asked: SideQuestion): readonly SideMessage[] {
  const { messages, question, text } = asked;
  if (messages.length > 0) return messages;
  const answer = text ? [{ role: "assistant", text } as const] : [];
  return [{ role: "user", text: question }, ...answer];
}

/** What is there to tell the agent: its answers and what was asked, but no empty ones. */
export const historyOf = (asked: SideQuestion): readonly SideMessage[] =>
  messagesOf(asked).filter(({ text }) => text.trim() !== "");

/** The question with more of its answer. */
export function withDelta(
  asked: SideQuestion,
  field: "text" | "thought",
  delta: string,
): SideQuestion {
  const messages = messagesOf(asked);
  const last = messages.at(-1);
  const answer: SideMessage =
    last?.role === "assistant"
      ? last
      : { role: "assistant", text: "", startedAt: new Date().toISOString() };
  const grown = { ...answer, [field]: (answer[field] ?? "") + delta };
  const before = last === answer ? messages.slice(0, -1) : messages;
  return { ...asked, [field]: asked[field] + delta, messages: [...before, grown] };
}

interface AnswerEnd {
  /** What had been said before, with the question. */
  asked: readonly SideMessage[];
  startedAt: string;
  text: string;
  thought: string;
  error?: string;
}

/** The question with all of its answer. Of a failed one stays what had come. */
export function answered(
  question: SideQuestion,
  { asked, startedAt, text, thought, error }: AnswerEnd,
): SideQuestion {
  const { error: _error, ...rest } = question;
  const answer: SideMessage = {
    role: "assistant",
    text,
    ...(thought && { thought }),
    startedAt,
    completedAt: new Date().toISOString(),
    ...(error && { error }),
  };
  const hasAnswer = !error || text.trim() !== "" || thought.trim() !== "";
  return {
    ...rest,
    text,
    thought,
    running: false,
    messages: hasAnswer ? [...asked, answer] : asked,
    ...(error && { error }),
  };
}

export const titleOf = ({ messages, question, title }: SideQuestion): string =>
  sideChatTitle(messages[0]?.text ?? question, title);

export const sideQuestionItem = (asked: SideQuestion): CanvasItem => ({
  id: `side-question:${asked.id}`,
  chatId: asked.chatId,
  kind: "side-question",
  title: titleOf(asked),
  sideQuestionId: asked.id,
});
