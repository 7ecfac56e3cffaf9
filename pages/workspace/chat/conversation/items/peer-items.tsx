import { isRecord } from "@zundra/protocol/values";
import { structuredContentOf } from "@zundra/protocol/tool-results";
import { activityState } from "../../../content/turn-text.ts";
import { firstText, parseToolCall, shortToolName } from "../../../facts/tools/tool-call.ts";
import { withVisibleMarks } from "../../../facts/visible-marks.ts";
import { Icon } from "../../../kit/icons/icon.tsx";
import { useTranslation } from "../../../store/language.tsx";
import { useWorkspace } from "../../../store/workspace-context.tsx";
import { ActivityRow } from "../../activity/row/activity-row.tsx";
import type { RowStatus } from "../../activity/row/activity-row.tsx";
import type { ShownItem } from "../turn/turn-items.ts";

interface ChatLinkProps {
  chatId: string;
  title: string;
}

function ChatLink({ chatId, title }: ChatLinkProps) {
  const { store } = useWorkspace();
  return (
    <button type="button" className="chat-link" onClick={() => void store.chats.selectChat(chatId)}>
      <bdi>{withVisibleMarks(title)}</bdi>
    </button>
  );
}

/** A note that another chat sent to this one. */
export function PeerMessage({ item }: { item: ShownItem }) {
  const { t } = useTranslation();
  const title = firstText([item.fromTitle]) || t("peer.openChat");
  return (
    <ActivityRow
      id={item.id}
      icon="message"
      title={t("peer.received", { title })}
      className="peer-message"
    >
      {item.fromChatId && <ChatLink chatId={item.fromChatId} title={title} />}
      <p className="activity-text" dir="auto">
        {item.text}
      </p>
    </ActivityRow>
  );
}

/** What the user allowed or refused. */
export function Receipt({ item }: { item: ShownItem }) {
  const { t } = useTranslation();
  const isAllowed = item.decision === "accept";
  const isAction = item.type === "approvalReceipt";
  const key = isAction
    ? isAllowed
      ? "peer.approvedAction"
      : "peer.declinedAction"
    : isAllowed
      ? "peer.allowed"
      : "peer.declined";
  return (
    <div className="activity receipt" data-decision={item.decision}>
      <div className="activity-line">
        <Icon name={isAllowed ? "shieldCheck" : "shieldAlert"} />
        <span className={item.targetTitle ? "activity-title" : "activity-title is-alone"}>
          {t(key)}
        </span>
        {item.targetTitle && (
          <span className="activity-subtitle">
            <bdi>{withVisibleMarks(item.targetTitle ?? "")}</bdi>
          </span>
        )}
        <span className="activity-meta" />
      </div>
    </div>
  );
}

type Fields = Record<string, unknown>;

/** Calls with which this chat asked others; several in a row are one line. */
export function PeerCalls({ items }: { items: readonly ShownItem[] }) {
  const { t } = useTranslation();
  const [first] = items;
  if (!first) return null;
  if (items.length === 1) return <PeerCall item={first} />;
  const titles = new Set(items.map((item) => t(`peer.activity.${toolOf(item)}`)));
  return (
    <ActivityRow
      id={`peers:${first.id}`}
      icon="message"
      title={[...titles].join(t("peer.separator"))}
      status={joinedStatus(items)}
    >
      <div className="inner-log">
        {items.map((item) => (
          <PeerCall key={item.id} item={item} />
        ))}
      </div>
    </ActivityRow>
  );
}

const toolOf = (item: ShownItem) => shortToolName(parseToolCall(item).rawName);

/** What most needs to be seen. */
function joinedStatus(items: readonly ShownItem[]): RowStatus {
  const states = items.map(activityState);
  const order = ["running", "failed", "stopped", "declined"] as const;
  return order.find((state) => states.includes(state)) ?? "done";
}

function PeerCall({ item }: { item: ShownItem }) {
  const { t } = useTranslation();
  const { args } = parseToolCall(item);
  const given = item.mediaResult ?? structuredContentOf(item.result);
  const result: Fields = isRecord(given) ? given : {};
  const sessions = Array.isArray(result.sessions) ? result.sessions.filter(isRecord) : [];
  const titles = sessions.slice(0, 3).map(({ title }) => firstText([title]));
  const status = activityState(item);
  const chatId = firstText([result.chatId, args.chatId]);
  const message = firstText([args.message, result.latestConclusion, result.currentGoalSummary]);
  const told = peerStatus(result.status, t);
  return (
    <ActivityRow
      id={item.id}
      icon="message"
      title={t(`peer.activity.${toolOf(item)}`)}
      subtitle={firstText([result.title]) || titles.filter(Boolean).join(t("peer.separator"))}
      meta={sessions.length > 1 && t("activity.itemsCount", { count: sessions.length })}
      status={status}
    >
      {sessions.length === 0 && chatId && (
        <ChatLink chatId={chatId} title={firstText([result.title]) || t("peer.openChat")} />
      )}
      {sessions.map((session, index) => (
        <PeerSession key={firstText([session.chatId]) || index} session={session} />
      ))}
      {message && <p className="activity-text">{message}</p>}
      {told && <p className="activity-note">{told}</p>}
    </ActivityRow>
  );
}

function PeerSession({ session }: { session: Fields }) {
  const { t } = useTranslation();
  const { chatId, title, latestConclusion, summary, status } = session;
  const words = firstText([latestConclusion, summary]);
  return (
    <div className="peer-session">
      <ChatLink chatId={firstText([chatId])} title={firstText([title]) || t("peer.openChat")} />
      <span className="activity-note">{peerStatus(status, t)}</span>
      {words && <p className="activity-text">{words}</p>}
    </div>
  );
}

/** Of states that we have no words for nothing is said. */
function peerStatus(status: unknown, t: (key: string) => string): string {
  const key = `peer.status.${firstText([status])}`;
  const text = t(key);
  return text === key ? "" : text;
}

/** Something that an assistant has prepared and only its owner may decide. */
export function PreparedAction() {
  const { t } = useTranslation();
  return (
    <div className="activity receipt">
      <div className="activity-line">
        <Icon name="shieldCheck" />
        <span className="activity-title is-alone">{t("assistants.reviewAction")}</span>
        <span className="activity-meta" />
      </div>
    </div>
  );
}
