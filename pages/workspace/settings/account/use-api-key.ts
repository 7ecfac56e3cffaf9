import { useEffect, useRef, useState } from "react";
import { useWorkspace } from "../../store/workspace-context.tsx";

/** What came of the last thing that was done with the key; `error` is the key of a text. */
export type KeyOutcome =
  | { phase: "saved" | "updated" | "removed" }
  | { phase: "failed"; error: string; isRejected: boolean };

const outcomeLifetime = 4500;

/** Saves and removes the user's own Gemini key. The key itself stays with who typed it. */
export function useApiKey() {
  const { store } = useWorkspace();
  const [work, setWork] = useState<"saving" | "removing">();
  const [outcome, setOutcome] = useState<KeyOutcome>();
  const isWorking = useRef(false);

  useEffect(() => {
    if (!outcome || outcome.phase === "failed") return undefined;
    const end = setTimeout(() => setOutcome(undefined), outcomeLifetime);
    return () => clearTimeout(end);
  }, [outcome]);

  const run = async (kind: "saving" | "removing", act: () => Promise<KeyOutcome>) => {
    if (isWorking.current) return false;
    isWorking.current = true;
    setWork(kind);
    setOutcome(undefined);
    const result = await act().catch(() =>
      failed(kind === "saving" ? "general.keySaveFailed" : "general.keyRemoveFailed"),
    );
    isWorking.current = false;
    setWork(undefined);
    setOutcome(result);
    return result.phase !== "failed";
  };

  /** True once Google has accepted the key and it is stored. */
  const save = (key: string) =>
    run("saving", async () => {
      const { hasKey, settings } = store.getSnapshot();
      const answer = await store.api?.key?.set?.(key);
      if (!answer) return failed("common.previewOnly");
      if (!answer.saved) {
        const isRejected = answer.reason === "rejected";
        return failed(
          isRejected ? "general.keyRejected" : "general.keyCheckUnavailable",
          isRejected,
        );
      }
      if (settings.preferences.customKeyEnabled === false) {
        await store.settings.updatePreferences({ customKeyEnabled: true });
      }
      await store.settings.refreshSettings();
      return { phase: hasKey ? "updated" : "saved" };
    });

  const remove = () =>
    run("removing", async () => {
      if (!store.api?.key?.clear) return failed("common.previewOnly");
      await store.api.key.clear();
      await store.settings.refreshSettings();
      return { phase: "removed" };
    });

  return { work, outcome, save, remove, forgetOutcome: () => setOutcome(undefined) };
}

const failed = (error: string, isRejected = false): KeyOutcome => ({
  phase: "failed",
  error,
  isRejected,
});
