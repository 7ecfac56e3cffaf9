import { settings } from "@zundra/protocol/settings";
import type { TurnRecord } from "@zundra/protocol/records/turn";
import { type ReactNode, useEffect, useMemo, useState } from "react";
import { isolated } from "../../../kit/direction.ts";
import { Icon, type IconName } from "../../../kit/icons/icon.tsx";
import { useTranslation } from "../../../store/language.tsx";
import { isOfflineCode } from "../../../store/sending/waking.ts";
import { userMessageOf } from "../../../store/turns/user-message.ts";
import { useWorkspace } from "../../../store/workspace-context.tsx";
import { readWakeItem, readWakeQueue, type WakeItem } from "../../composer/queue/wake-items.ts";
import { neededDevice, type NeededDevice } from "./needed-device.ts";
import "./device-queue-card.css";

/** In milliseconds. */
const lookPause = 5000;

const resumeText =
  "The target device went to sleep while executing the previous turn. First inspect the current files and state on the device to verify what already completed, then safely finish any remaining steps without duplicating completed work.";

const isOver = ({ status }: WakeItem) => ["completed", "failed", "canceled"].includes(status);

/** What of the chat's waiting messages is there for this turn. */
function itemOf(turn: TurnRecord, items: readonly WakeItem[]): WakeItem | undefined {
  const begun = Date.parse(turn.startedAt ?? "");
  return items
    .filter(({ sourceTurnId, requiresBrowser, createdAt }) =>
      sourceTurnId ? sourceTurnId === turn.id : requiresBrowser && createdAt >= begun,
    )
    .toSorted((a, b) => b.createdAt - a.createdAt)[0];
}

function useWakeItem(turn: TurnRecord, chatId: string) {
  const { store } = useWorkspace();
  const { wakeQueue } = store.api?.chats ?? {};
  const [item, setItem] = useState<WakeItem>();
  const isWatched = !item || !isOver(item);
  useEffect(() => {
    if (!wakeQueue || !isWatched) return undefined;
    let isShown = true;
    const look = async () => {
      const found = itemOf(turn, readWakeQueue(await wakeQueue(chatId).catch(() => undefined)));
      if (found && isShown) setItem(found);
    };
    void look();
    const timer = setInterval(() => void look(), lookPause);
    return () => {
      isShown = false;
      clearInterval(timer);
    };
  }, [wakeQueue, isWatched, turn, chatId]);
  return [item, setItem] as const;
}

interface CardProps {
  icon: IconName;
  title: string;
  children?: ReactNode;
  footer: ReactNode;
}

const Card = ({ icon, title, children, footer }: CardProps) => (
  <section className="device-card" aria-label={title}>
    <Icon name={icon} />
    <h2>{title}</h2>
    {children && <p>{children}</p>}
    <footer>{footer}</footer>
  </section>
);

/** There is no computer yet that could do it. */
function DownloadCard() {
  const { t } = useTranslation();
  const { store } = useWorkspace();
  const { downloadPage } = settings.web;
  const open = store.api?.app?.openExternal;
  if (!downloadPage || !open) return null;
  return (
    <Card
      icon="computer"
      title={t("about.downloadTitle")}
      footer={
        <button type="button" className="button" onClick={() => void open(downloadPage)}>
          {t("about.downloadAction")}
          <Icon name="external" />
        </button>
      }
    >
      {t("about.downloadDesc")}
    </Card>
  );
}

const statusTexts: Readonly<Record<string, [icon: IconName, text: string]>> = {
  completed: ["shieldCheck", "browser.completedWake"],
  canceled: ["clock", "browser.queueCanceled"],
  failed: ["alert", "status.failed"],
};

interface AwayProps {
  turn: TurnRecord;
  chatId: string;
  /** Absent when the device left in the middle of its work. */
  device: NeededDevice | undefined;
}

function AwayCard({ turn, chatId, device }: AwayProps) {
  const { t } = useTranslation();
  const { store } = useWorkspace();
  const [item, setItem] = useWakeItem(turn, chatId);
  const [isBusy, setBusy] = useState(false);
  const [problem, setProblem] = useState("");
  const { queueForWake, cancelWake } = store.api?.chats ?? {};
  const openExternal = store.api?.app?.openExternal;
  const name = device?.deviceName ?? t("devices.generic");

  const act = async (work: () => Promise<WakeItem | undefined>) => {
    setBusy(true);
    setProblem("");
    try {
      const next = await work();
      if (next) setItem(next);
    } catch {
      setProblem(t(isOfflineCode(turn.error) ? "status.failed" : "browser.handoverFailed"));
    }
    setBusy(false);
  };
  const queue = () =>
    act(async () => {
      const message = userMessageOf(turn);
      const { agent, model, effort, executionMode } = turn;
      const { permission = "ask" } = turn as { permission?: string };
      const capability = device ? device.requiredCapability : "device-host-v1";
      const answer = await queueForWake?.(
        chatId,
        device ? (message?.text ?? "") : resumeText,
        device ? (message?.attachments ?? []) : [],
        capability === "browser-use",
        {
          ...(device?.deviceId && { deviceId: device.deviceId }),
          ...(capability && { requiredCapability: capability }),
          sourceTurnId: turn.id,
          ...(agent &&
            model &&
            effort && { selection: { agent, model, effort, permission, executionMode } }),
        },
      );
      return readWakeItem(answer);
    });
  const error = problem && <span role="alert">{problem}</span>;

  if (item) {
    const [icon, text] = statusTexts[item.status] ?? ["clock", "browser.queuedWake"];
    const cancel = () =>
      act(async () => {
        await cancelWake?.(chatId, item.id);
        return { ...item, status: "canceled" };
      });
    return (
      <output className="device-card">
        <Icon name={icon} />
        <span className="wake">
          <span>{t(text, { device: name })}</span>
          {item.status === "queued" && cancelWake && (
            <button type="button" disabled={isBusy} onClick={() => void cancel()}>
              {t("common.cancel")}
            </button>
          )}
          {error}
        </span>
      </output>
    );
  }
  const seen = device?.lastSeenAt
    ? new Date(device.lastSeenAt).toLocaleString(document.documentElement.lang, {
        dateStyle: "medium",
        timeStyle: "short",
      })
    : t("browser.lastSeenUnknown");
  const url = device?.url;
  return (
    <Card
      icon={device ? "computer" : "clock"}
      title={t("browser.offlineTitle")}
      footer={
        <>
          <button
            type="button"
            className="button"
            disabled={isBusy || !queueForWake}
            onClick={() => void queue()}
          >
            {t("browser.queueWake")}
          </button>
          {url && openExternal && (
            <button type="button" className="button" onClick={() => void openExternal(url)}>
              {t("browser.openWeb")}
              <Icon name="external" />
            </button>
          )}
          {error}
        </>
      }
    >
      {device
        ? t("browser.offlineDescription", { device: isolated(name), lastSeen: isolated(seen) })
        : t("shell.wakeQueueHint")}
    </Card>
  );
}

/** Where a turn needed a device that is away, lets the user leave the work for it. */
export function DeviceQueueCard({ turn, chatId }: { turn: TurnRecord; chatId: string }) {
  const { items, error } = turn;
  const { device, hasNone } = useMemo(() => neededDevice({ items, error }), [items, error]);
  const hasLeft = (turn as { midTurnDeviceDisconnected?: boolean }).midTurnDeviceDisconnected;
  if (!device && !hasLeft) return hasNone ? <DownloadCard /> : null;
  return <AwayCard key={`${chatId} ${turn.id}`} turn={turn} chatId={chatId} device={device} />;
}
