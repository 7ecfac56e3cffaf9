import type { UsageSummary } from "@zundra/protocol/records/usage";
import { useEffect, useRef, useState } from "react";
import { useWorkspace } from "../../store/workspace-context.tsx";
import { knownUsage, loadUsage } from "./usage-summaries.ts";

interface Shown {
  account: string;
  /** To which the figures belong. */
  year: number;
  summary: UsageSummary;
}

/** One year's figures, which follow what is used while they are looked at. */
export function useUsage() {
  const { store, snapshot } = useWorkspace();
  const account = snapshot.identity.user?.uid ?? "local";
  const origin = snapshot.settings.preferences.nativeHistorySync ? "all" : "workspace";
  const [year, chooseYear] = useState(() => new Date().getFullYear());
  const [latest, setLatest] = useState<Shown>();
  const [hasFailed, setHasFailed] = useState(false);
  const load = useRef(() => {});

  useEffect(() => {
    let isOver = false;
    const answered = (answer: Shown | undefined) => {
      if (isOver) return;
      if (answer) setLatest(answer);
      setHasFailed(!answer);
    };
    load.current = () => {
      loadUsage(store, { account, year, origin }).then(
        (summary) => answered({ account, year, summary }),
        () => answered(undefined),
      );
    };
    const reload = load.current;
    reload();
    const end = store.api?.chats?.onEvent?.(({ type }) => {
      if (type === "usage-updated") reload();
    });
    window.addEventListener("focus", reload);
    return () => {
      isOver = true;
      end?.();
      window.removeEventListener("focus", reload);
    };
  }, [store, account, year, origin]);

  const known = knownUsage(store, { account, year, origin });
  // Nobody sees another account's figures, not even for a moment.
  const before = latest?.account === account ? latest : undefined;
  const shown = known ? { year, summary: known } : before;
  const years = [...new Set([...(shown?.summary.availableYears ?? []), year])];
  return {
    shown,
    years: years.toSorted((a, b) => b - a),
    chooseYear,
    hasFailed,
    reload: () => load.current(),
  };
}
