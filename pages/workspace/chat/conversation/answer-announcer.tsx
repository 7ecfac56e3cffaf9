import type { TurnRecord } from "@zundra/protocol/records/turn";
import { useEffect, useRef, useState } from "react";
import { blocksPlainText } from "../../content/markdown/plain-text.ts";
import { parseMarkdown } from "../../facts/markdown/parse-markdown.ts";
import { answerTexts, isTurnRunning, turnContentOf } from "./turn/turn-items.ts";

/** In milliseconds. */
const pause = 1000;
const rest = 5000;

interface AnswerAnnouncerProps {
  turn: TurnRecord | undefined;
  chatId: string;
}

/** Tells those who hear the page what an agent answers: paragraph by paragraph, and each once. */
export function AnswerAnnouncer({ turn, chatId }: AnswerAnnouncerProps) {
  const [words, setWords] = useState("");
  const announced = useRef<{ turnId: string; length: number }>(undefined);
  const newest = useRef(turn);
  const timer = useRef<ReturnType<typeof setTimeout>>(undefined);
  const isRunning = turn !== undefined && isTurnRunning(turn);

  useEffect(() => {
    newest.current = turn;
    if (!turn) return;
    const text = answerOf(turn, chatId);
    if (announced.current?.turnId !== turn.id) {
      // What was there when the chat opened isn't new.
      announced.current = { turnId: turn.id, length: isRunning ? 0 : text.length };
    }
    if (announced.current.length >= text.length || timer.current !== undefined) return;
    timer.current = setTimeout(() => {
      timer.current = undefined;
      const { current } = newest;
      if (!current || announced.current?.turnId !== current.id) return;
      const whole = answerOf(current, chatId);
      const end = isTurnRunning(current) ? settledLength(whole) : whole.length;
      const piece = whole.slice(announced.current.length, end);
      announced.current.length = Math.max(end, announced.current.length);
      const said = blocksPlainText(parseMarkdown(piece).filter(({ type }) => type !== "code"));
      if (said) setWords(said);
    }, pause);
  }, [turn, chatId, isRunning]);

  useEffect(() => () => clearTimeout(timer.current), []);

  // Whoever goes through the page afterwards finds the answer itself, and not this a second time.
  useEffect(() => {
    if (!words || isRunning) return undefined;
    const ending = setTimeout(() => setWords(""), rest);
    return () => clearTimeout(ending);
  }, [words, isRunning]);

  return (
    <div className="visually-hidden" aria-live="polite">
      {words}
    </div>
  );
}

const answerOf = (turn: TurnRecord, chatId: string): string =>
  answerTexts(turnContentOf(turn, chatId)).join("\n\n");

/** Up to where a growing text has whole paragraphs, and no code that is still open. */
function settledLength(text: string): number {
  const end = text.lastIndexOf("\n\n");
  const fences = text.slice(0, Math.max(end, 0)).match(/^\s*(?:```|~~~)/gm) ?? [];
  return end < 0 || fences.length % 2 === 1 ? 0 : end;
}
