import { useEffect, useState } from "react";

interface Found<Answer> {
  /** The question that it belongs to. */
  to?: () => Promise<Answer>;
  answer?: Answer;
  error?: unknown;
}

/**
 * Asks when the user has typed nothing for a while, and gives the answer to the newest question; until it is there,
 * the last one stands. `ask` is another function for each question, and nothing where there is none.
 */
export function useAnswer<Answer>(ask: (() => Promise<Answer>) | undefined, pause: number) {
  const [found, setFound] = useState<Found<Answer>>({});
  useEffect(() => {
    if (!ask) return undefined;
    let isOvertaken = false;
    const show = (next: Found<Answer>) => {
      if (!isOvertaken) setFound({ ...next, to: ask });
    };
    const timer = setTimeout(() => {
      ask().then(
        (answer) => show({ answer }),
        (error: unknown) => show({ error }),
      );
    }, pause);
    return () => {
      isOvertaken = true;
      clearTimeout(timer);
    };
  }, [ask, pause]);

  const isAsking = ask !== undefined && found.to !== ask;
  return {
    isAsking,
    answer: ask && found.answer,
    error: ask && !isAsking ? found.error : undefined,
  };
}
