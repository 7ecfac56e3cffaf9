import { useState } from "react";
import { assistantErrorText } from "../facts/errors/assistant-error-text.ts";
import { useTranslation } from "../store/language.tsx";

/** One action at a time; what goes wrong is told beside it, until the next one or `forgetError`. */
export function useAction() {
  const { t } = useTranslation();
  const [isRunning, setRunning] = useState(false);
  const [error, setError] = useState("");
  const run = async (action: () => Promise<unknown>) => {
    if (isRunning) return;
    setRunning(true);
    setError("");
    try {
      await action();
    } catch (failure) {
      setError(assistantErrorText(failure, t));
    } finally {
      setRunning(false);
    }
  };
  return { isRunning, error, run, forgetError: () => setError("") };
}
