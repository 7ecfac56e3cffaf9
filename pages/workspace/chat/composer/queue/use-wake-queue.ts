import { useCallback, useEffect, useRef, useState } from "react";
import { queuedDeviceTasks } from "../../../facts/devices/project-device.ts";
import { useTranslation } from "../../../store/language.tsx";
import { useWorkspace } from "../../../store/workspace-context.tsx";
import { readWakeQueue, type WakeItem } from "./wake-items.ts";

/** While the device is away, and while it takes the messages; in milliseconds. */
const pauses = { away: 15_000, delivering: 3000 };

const isWaiting = ({ status }: WakeItem) => status === "queued";

interface Known {
  chatId: string;
  items: readonly WakeItem[];
}

/** The messages of a chat that wait for its device; another `news` asks at once. */
export function useWakeQueue(chatId: string | null, isAway: boolean, news: unknown) {
  const { store } = useWorkspace();
  const { t } = useTranslation();
  const [known, setKnown] = useState<Known>();
  const revision = useRef(0);
  const isTold = useRef(false);
  const last = useRef<readonly WakeItem[]>([]);
  const { wakeQueue, cancelWake, reorderWake } = store.api?.chats ?? {};
  const items = known && known.chatId === chatId ? known.items : [];
  const isActive = chatId !== null && wakeQueue !== undefined && (isAway || items.length > 0);

  const take = useCallback(
    (from: string, all: readonly WakeItem[]) => {
      const failed = all.find(
        ({ id, status }) => status === "failed" && last.current.some((item) => item.id === id),
      );
      if (failed) {
        const text = failed.error ?? `${t("queue.label")} · ${t("status.failed")}`;
        store.notices.setNotice(text, true);
      }
      // What is on its way comes first.
      last.current = queuedDeviceTasks(all).toSorted(
        (one, other) => Number(isWaiting(one)) - Number(isWaiting(other)),
      );
      setKnown({ chatId: from, items: last.current });
    },
    [store, t],
  );

  useEffect(() => {
    if (!isActive) return undefined;
    const look = async () => {
      const asked = ++revision.current;
      try {
        const all = readWakeQueue(await wakeQueue(chatId));
        isTold.current = false;
        if (asked === revision.current) take(chatId, all);
      } catch (error) {
        if (!isTold.current && asked === revision.current) store.notices.notifyError(error);
        isTold.current = true;
      }
    };
    void look();
    const timer = setInterval(() => void look(), isAway ? pauses.away : pauses.delivering);
    return () => {
      revision.current += 1;
      clearInterval(timer);
    };
    // oxlint-disable-next-line react/exhaustive-effect-dependencies -- news ask at once
  }, [store, wakeQueue, chatId, isActive, isAway, news, take]);

  const remove = async (id: string) => {
    await cancelWake?.(chatId ?? "", id);
    revision.current += 1;
    last.current = last.current.filter((item) => item.id !== id);
    setKnown({ chatId: chatId ?? "", items: last.current });
  };
  const reorder = async (id: string, index: number) => {
    const own = last.current.find((item) => item.id === id);
    if (!own) return;
    const all = last.current.filter((item) => item !== own).toSpliced(index, 0, own);
    const order = all.filter(isWaiting).map((item) => item.id);
    const asked = ++revision.current;
    const answer = await reorderWake?.(chatId ?? "", order);
    if (asked === revision.current) take(chatId ?? "", readWakeQueue(answer));
  };
  return {
    items: isActive ? items : [],
    ...(cancelWake && { remove }),
    ...(reorderWake && { reorder }),
  };
}
