import type { SearchOptions, SearchReply } from "@zundra/protocol/records/search";
import { useEffect, useState } from "react";
import { useWorkspace } from "../../store/workspace-context.tsx";

export interface SearchQuestion extends Pick<SearchOptions, "kind" | "agent"> {
  text: string;
  includeArchived: boolean;
}

/** Milliseconds in which a further letter is waited for. */
const patience = 100;
const pageSize = 60;

interface Answer {
  /** The question, and where its page begins. */
  to: string;
  about: string;
  reply: SearchReply;
}

/** A further page behind those that are there. */
function joined(before: Answer | undefined, next: Answer, offset: number): Answer {
  if (offset === 0 || before?.about !== next.about) return next;
  const results = new Map(before.reply.results.map((result) => [result.id, result]));
  for (const result of next.reply.results) results.set(result.id, result);
  return { ...next, reply: { ...next.reply, results: [...results.values()] } };
}

/**
 * Asks the program for what the user looks for. Until it answers, what was found last stands in; only
 * what `isLoading` and `hasFailed` tell is about this question.
 */
export function useSearch(question: SearchQuestion, offset: number, attempt: number) {
  const { api } = useWorkspace().store;
  const { text, kind, agent, includeArchived } = question;
  const about = JSON.stringify([text, kind, agent, includeArchived]);
  const to = JSON.stringify([about, offset, attempt]);
  const [answer, setAnswer] = useState<Answer>();
  const [failed, setFailed] = useState<string>();

  useEffect(() => {
    const { query, onFirstResults } = api?.search ?? {};
    let isAsked = true;
    const take = (reply: SearchReply, isWhole: boolean) => {
      const next = { to: isWhole ? to : "", about, reply };
      if (isAsked) setAnswer((before) => joined(before, next, offset));
    };
    const ask = async () => {
      const options = { includeArchived, offset, limit: pageSize };
      try {
        if (!query) throw new Error("There is no search.");
        take(
          await query(text, { ...options, ...(kind && { kind }), ...(agent && { agent }) }),
          true,
        );
      } catch {
        if (isAsked) setFailed(to);
      }
    };
    const stopHearing = onFirstResults?.((first) => {
      if (first.query === text && offset === 0) take(first.reply, false);
    });
    const timer = setTimeout(() => void ask(), text.trim() ? patience : 0);
    return () => {
      isAsked = false;
      clearTimeout(timer);
      stopHearing?.();
    };
  }, [api, about, to, text, kind, agent, includeArchived, offset]);

  const hasFailed = failed === to;
  return {
    reply: answer?.reply,
    /** The reply is about this question, if not yet whole. */
    isCurrent: answer?.about === about,
    isLoading: answer?.to !== to && !hasFailed,
    hasFailed,
  };
}
