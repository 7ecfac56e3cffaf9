import type { AssistantActionReview } from "@zundra/protocol/records/assistants";
import { useCallback, useEffect, useRef, useState } from "react";
import { usePersonalBotsApi, useSignedInUid } from "../../../kit/assistants/assistants-context.ts";
import { useWorkspace } from "../../../store/workspace-context.tsx";
import {
  contradicts,
  type Decision,
  decideAction,
  decisionOf,
  reviseAction,
} from "./action-decisions.ts";

/** Reads an action anew whenever something changes at the service; never twice at once. */
function useNewestReview(botId: string, actionId: string) {
  const { store } = useWorkspace();
  const api = usePersonalBotsApi();
  const [review, setReview] = useState<AssistantActionReview>();
  const [hasFailed, setFailed] = useState(false);
  const load = useRef<() => Promise<AssistantActionReview | undefined>>(async () => undefined);
  useEffect(() => {
    let isShown = true;
    let loading: ReturnType<typeof read> | undefined;
    let isOutdated = false;
    let isSettled = false;
    const read = async () => {
      let answer: AssistantActionReview | undefined;
      do {
        isOutdated = false;
        answer = await api?.review?.(botId, actionId).catch(() => undefined);
        if (!isShown) return undefined;
        if (answer) setReview(answer);
        isSettled = answer !== undefined && decisionOf(answer) !== undefined;
        setFailed(!answer);
      } while (isOutdated);
      return answer;
    };
    load.current = () => {
      isOutdated = true;
      loading ??= read().finally(() => (loading = undefined));
      return loading;
    };
    void load.current();
    const end = store.api?.chats?.onEvent?.(({ type }) => {
      if (type === "workspace-changed" && !isSettled) void load.current();
    });
    return () => {
      isShown = false;
      end?.();
    };
  }, [store, api, botId, actionId]);
  return { api, review, hasFailed, reload: useCallback(() => load.current(), []) };
}

interface ActionReceipt {
  decision: Decision;
  /** Unknown of what was decided elsewhere, or before the page was loaded. */
  at?: string;
}

/** An action that waits for the user, and what they do with it. */
export function useActionReview(botId: string, actionId: string) {
  const { store } = useWorkspace();
  const { api, review, hasFailed, reload } = useNewestReview(botId, actionId);
  const [uid] = useState(useSignedInUid());
  const [receipt, setReceipt] = useState<ActionReceipt>();
  /** What the user has typed, by field; absent while nothing is edited. */
  const [edits, setEdits] = useState<Readonly<Record<string, string>>>();
  const [isBusy, setBusy] = useState(false);
  const [hasChanged, setChanged] = useState(false);

  const run = async (work: (shown: AssistantActionReview) => Promise<void>) => {
    if (!review || isBusy) return;
    setBusy(true);
    setChanged(false);
    try {
      if (store.getSnapshot().identity.user?.uid !== uid) throw new Error("Another account.");
      await work(review);
    } catch {
      setChanged(true);
      await reload();
    }
    setBusy(false);
  };
  const isPending = review?.status === "pending";
  const settled = review && decisionOf(review);
  return {
    review,
    receipt: receipt ?? (settled && { decision: settled }),
    edits: isPending ? edits : undefined,
    setEdits,
    isBusy,
    /** The user's last decision or change has not come through. */
    hasChanged,
    error: hasChanged
      ? "assistants.approvalChanged"
      : hasFailed
        ? "assistants.approvalUnavailable"
        : undefined,
    decide: (decision: Decision) =>
      run(async (shown) => {
        await decideAction(api, botId, shown, decision);
        // An answer alone doesn't prove that anything has happened.
        const now = await reload();
        if (now && contradicts(decision, now)) throw new Error("It has come out otherwise.");
        setReceipt({ decision, at: new Date().toISOString() });
      }),
    revise: () =>
      run(async (shown) => {
        await reviseAction(api, botId, shown, edits ?? {});
        await reload();
        setEdits(undefined);
      }),
  };
}
