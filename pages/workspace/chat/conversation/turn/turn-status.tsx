import type { Translate } from "@zundra/localization/strings";
import { isInFlightStatus } from "@zundra/protocol/item-status";
import type { TurnRecord } from "@zundra/protocol/records/turn";
import { Icon } from "../../../kit/icons/icon.tsx";
import { useTranslation } from "../../../store/language.tsx";
import { useChatFacts } from "../chat-facts.ts";

export function retryText(retry: string, t: Translate): string {
  const [, attempt, max] = /(\d+)\s*\/\s*(\d+)/.exec(retry) ?? [];
  if (attempt && max) return t("turn.reconnecting", { attempt, max });
  if (retry === "Offline") return t("local.turn.waitingForNetwork");
  if (retry === "Updating") return t("agentManagement.status.updating");
  return t(retry === "Recovering" ? "turn.recovering" : "turn.retrying");
}

/** What goes on in a turn that isn't over. */
export function TurnStatus({ turn }: { turn: TurnRecord }) {
  const { t } = useTranslation();
  const { isWaiting } = useChatFacts();
  const { retry, items } = turn;
  if (isWaiting) {
    return (
      <output className="turn-status" data-state="waiting">
        <Icon name="hand" />
        <span>{t("turn.waiting")}</span>
      </output>
    );
  }
  const isTold = items.some(({ status, progressNote }) => progressNote && isInFlightStatus(status));
  if (isTold && retry === undefined) return null;
  return (
    <output className="turn-status" data-state={retry === undefined ? "running" : "retrying"}>
      <span className="spinner" />
      <span className="shimmer">
        {retry === undefined ? t("turn.working") : retryText(retry, t)}
      </span>
    </output>
  );
}

/** The message goes out as soon as the cloud can be reached. */
export function QueuedNotice() {
  const { t } = useTranslation();
  return (
    <div className="response">
      <output className="turn-status" data-state="queued">
        <Icon name="clock" />
        <span>{t("turn.queuedOffline")}</span>
      </output>
    </div>
  );
}
