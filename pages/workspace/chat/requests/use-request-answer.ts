import type { PendingRequest } from "@zundra/protocol/records/requests";
import type { RequestAnswer } from "@zundra/protocol/records/chat-input";
import { useRef, useState } from "react";
import { friendlyErrorText } from "../../facts/errors/error-feedback.ts";
import { errorMessageText } from "../../facts/errors/error-markers.ts";
import { useTranslation } from "../../store/language.tsx";
import { useWorkspace } from "../../store/workspace-context.tsx";

/** What the answer itself finds missing is said as it is. */
const ownWords = /^(?:Choose an answer|A value is required|Invalid number)/;

export interface RequestAnswering {
  isBusy: boolean;
  error: string;
  setError: (error: string) => void;
  /** `build` may throw a sentence for the user. */
  accept: (build: () => RequestAnswer) => void;
  decline: () => void;
  /** Does something else for the request, one thing at a time. */
  run: (work: () => Promise<unknown>) => void;
}

/** Answers a request, once. It stays, and says why, when the answer didn't arrive. */
export function useRequestAnswer(request: PendingRequest): RequestAnswering {
  const { t } = useTranslation();
  const { store } = useWorkspace();
  const [isBusy, setBusy] = useState(false);
  const [error, setError] = useState("");
  const isUnderWay = useRef(false);

  const attempt = async (work: () => Promise<unknown>) => {
    if (isUnderWay.current) return;
    isUnderWay.current = true;
    setBusy(true);
    setError("");
    try {
      await work();
    } catch (failure) {
      const text = errorMessageText(failure);
      setError(ownWords.test(text) ? text : friendlyErrorText(failure, t));
    } finally {
      isUnderWay.current = false;
      setBusy(false);
    }
  };
  const run = (work: () => Promise<unknown>) => void attempt(work);
  return {
    isBusy,
    error,
    setError,
    run,
    accept: (build) => run(async () => store.requests.answerRequest(request.id, build())),
    decline: () => run(() => store.requests.declineRequest(request)),
  };
}
