import { useEffect, useRef, useState } from "react";
import { assistantErrorText } from "../facts/errors/assistant-error-text.ts";
import { useTranslation } from "../store/language.tsx";
import { useWorkspace } from "../store/workspace-context.tsx";

/** Runs one action at a time, and tells of its failure until it is tried again. */
export function useBusyAction() {
  const { store } = useWorkspace();
  const { t } = useTranslation();
  const [busy, setBusy] = useState(false);
  const running = useRef(false);
  const gone = useRef(false);
  const failure = useRef("");

  useEffect(() => {
    gone.current = false;
    return () => {
      gone.current = true;
    };
  }, []);

  const run = async (action: () => unknown) => {
    if (running.current) return;
    running.current = true;
    setBusy(true);
    if (failure.current) store.notices.clearText(failure.current);
    failure.current = "";
    try {
      await action();
    } catch (error) {
      failure.current = assistantErrorText(error, t);
      if (failure.current) store.setNotice(failure.current, true);
    } finally {
      running.current = false;
      if (!gone.current) setBusy(false);
    }
  };

  return { busy, run };
}
