import { useEffect, useRef, useState } from "react";
import { parseMarkdown } from "../facts/markdown/parse-markdown.ts";
import { blocksPlainText } from "./markdown/plain-text.ts";

/** In milliseconds. */
const pause = 1000;
const rest = 5000;

interface Answer {
  id: string;
  text: string;
  /** There is more to come. */
  isRunning: boolean;
}

/** Tells those who hear the page what an agent answers: paragraph by paragraph, and each once. */
export function AnswerAnnouncer({ id, text, isRunning }: Answer) {
  const [words, setWords] = useState("");
  const announced = useRef<{ id: string; length: number }>(undefined);
  const newest = useRef<Answer>(undefined);
  const timer = useRef<ReturnType<typeof setTimeout>>(undefined);

  useEffect(() => {
    newest.current = { id, text, isRunning };
    if (announced.current?.id !== id) {
      // What was there when the chat opened isn't new.
      announced.current = { id, length: isRunning ? 0 : text.length };
    }
    if (announced.current.length >= text.length || timer.current !== undefined) return;
    timer.current = setTimeout(() => {
      timer.current = undefined;
      const { current } = newest;
      if (!current || announced.current?.id !== current.id) return;
      const end = current.isRunning ? settledLength(current.text) : current.text.length;
      const piece = current.text.slice(announced.current.length, end);
      announced.current.length = Math.max(end, announced.current.length);
      const said = blocksPlainText(parseMarkdown(piece).filter(({ type }) => type !== "code"));
      if (said) setWords(said);
    }, pause);
  }, [id, text, isRunning]);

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

/** Up to where a growing text has whole paragraphs, and no code that is still open. */
function settledLength(text: string): number {
  const end = text.lastIndexOf("\n\n");
  const fences = text.slice(0, Math.max(end, 0)).match(/^\s*(?:```|~~~)/gm) ?? [];
  return end < 0 || fences.length % 2 === 1 ? 0 : end;
}
