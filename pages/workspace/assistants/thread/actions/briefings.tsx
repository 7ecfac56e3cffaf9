import { withoutMarks } from "@zundra/protocol/previews";
import type { AssistantBriefing } from "@zundra/protocol/records/assistants";
import { useCallback, useEffect, useState } from "react";
import type { ShownItem } from "../../../chat/conversation/turn/turn-items.ts";
import { usePersonalBotsApi, useSignedInUid } from "../../../kit/assistants/assistants-context.ts";
import { Icon } from "../../../kit/icons/icon.tsx";
import { keepUnchanged } from "../../../store/keep-unchanged.ts";
import { useTranslation } from "../../../store/language.tsx";
import { useWorkspace, useWorkspaceValue } from "../../../store/workspace-context.tsx";
import { useThreadActions } from "../conversation-context.ts";
import { dayOrTime } from "../messages/day-label.ts";
import { inOneLine } from "../messages/message-texts.ts";
import { useThreadName } from "../use-thread-name.ts";
import { AssistantActionReceipt } from "./action-receipt.tsx";
import "./briefings.css";

const chatPrefix = "botchat_";
/** Milliseconds from one answer to the next question. */
const pause = 30_000;

/** As they were read last, by account and assistant: a conversation that is opened again has them at once. */
const briefingCache = new Map<string, readonly AssistantBriefing[]>();

interface Read {
  key: string;
  list: readonly AssistantBriefing[] | undefined;
  hasFailed: boolean;
}

function useBriefings(botId: string): Omit<Read, "key"> {
  const api = usePersonalBotsApi();
  const key = `${useSignedInUid()}:${botId}`;
  const [read, setRead] = useState<Read>();
  useEffect(() => {
    if (!api?.briefings) return undefined;
    let isShown = true;
    let timer: ReturnType<typeof setTimeout> | undefined;
    const ask = async () => {
      const answer = await api.briefings?.(botId).catch(() => undefined);
      if (!isShown) return;
      const known = briefingCache.get(key);
      const sorted = answer?.toSorted((a, b) => (a.createdAt < b.createdAt ? 1 : -1));
      const list = sorted ? keepUnchanged(known, sorted) : known;
      if (list) briefingCache.set(key, list);
      setRead({ key, list, hasFailed: !list });
      timer = setTimeout(() => void ask(), pause);
    };
    void ask();
    return () => {
      isShown = false;
      clearTimeout(timer);
    };
  }, [api, key, botId]);
  return read?.key === key ? read : { list: briefingCache.get(key), hasFailed: false };
}

/** The action that is to be reviewed. Where the conversation has it, the way leads there. */
function usePreparedAction() {
  const { store, snapshot } = useWorkspace();
  const { jumpToTurn } = useThreadActions();
  const { preparedActionId: actionId } = snapshot;
  const turnId = useWorkspaceValue(
    ({ chat }) => chat?.turns.findLast(({ items }) => items.some(isAction(actionId)))?.id,
  );
  const review = useCallback(
    (id: string | null) => store.ui.setUi({ preparedActionId: id }),
    [store],
  );
  useEffect(() => {
    if (turnId === undefined) return;
    jumpToTurn(turnId);
    review(null);
  }, [turnId, jumpToTurn, review]);
  return { actionId: turnId === undefined ? actionId : undefined, review };
}

const isAction = (id: string | null | undefined) => (item: ShownItem) =>
  id != null && item.type === "assistantAction" && item.actionId === id;

/** What the assistant has found out by itself; only its own conversation has that. */
export function AssistantBriefings() {
  const chatId = useWorkspaceValue(({ selected }) => selected);
  return chatId?.startsWith(chatPrefix) && <Briefings chatId={chatId} />;
}

function Briefings({ chatId }: { chatId: string }) {
  const { t } = useTranslation();
  const botId = `bot_${chatId.slice(chatPrefix.length)}`;
  const { list, hasFailed } = useBriefings(botId);
  const { actionId, review } = usePreparedAction();
  if (hasFailed)
    return <output className="briefings">{t("local.assistants.updatesFailed")}</output>;
  if (!list || (list.length === 0 && !actionId)) return null;
  return (
    <section className="briefings" aria-label={t("assistants.im.briefingTag")}>
      {list.map((briefing) => (
        <Briefing key={briefing.runId} briefing={briefing} botId={botId} onReview={review} />
      ))}
      {actionId && (
        <AssistantActionReceipt
          key={actionId}
          botId={botId}
          actionId={actionId}
          onClose={() => review(null)}
        />
      )}
    </section>
  );
}

interface BriefingProps {
  briefing: AssistantBriefing;
  botId: string;
  onReview: (actionId: string) => void;
}

function Briefing({ briefing, botId, onReview }: BriefingProps) {
  const { t } = useTranslation();
  const authorName = useThreadName();
  const { startQuoteReply } = useThreadActions();
  const { runId, brief, createdAt, actionId, handoffId } = briefing;
  const [title = ""] = brief.split("\n");
  const reply = () =>
    startQuoteReply({
      turnId: runId,
      role: "assistant",
      authorName,
      excerpt: inOneLine(brief).slice(0, 240),
    });
  return (
    <details className="briefing">
      <summary>
        <Icon name="chevronDown" className="fold" />
        <span>{t("assistants.im.briefingTag")}</span>
        <strong dir="auto">{withoutMarks(title)}</strong>
        <time dateTime={createdAt}>{dayOrTime(createdAt, t)}</time>
      </summary>
      <div>
        <p dir="auto">{brief}</p>
        <footer>
          {actionId ? (
            <button type="button" className="button primary" onClick={() => onReview(actionId)}>
              {t("ui.8f102c2baf65")}
            </button>
          ) : handoffId ? (
            <span>{t("browser.historicalHandover")}</span>
          ) : (
            <RunButton botId={botId} briefing={briefing} />
          )}
          <button type="button" className="button" onClick={reply}>
            {t("assistants.im.reply")}
          </button>
        </footer>
      </div>
    </details>
  );
}

/** Leads to what the assistant did for it. */
function RunButton({ botId, briefing }: Pick<BriefingProps, "botId" | "briefing">) {
  const { store } = useWorkspace();
  const { t } = useTranslation();
  const api = usePersonalBotsApi();
  const open = async () => {
    const { uid } = store.getSnapshot().identity.user ?? {};
    const hasLeft = () => store.getSnapshot().identity.user?.uid !== uid;
    try {
      const chatId = briefing.runChatId ?? (await api?.run?.(botId, briefing.runId))?.runChatId;
      if (!chatId) throw new Error("The run has no chat.");
      if (!hasLeft()) await store.chats.selectChat(chatId);
    } catch {
      if (!hasLeft()) store.notices.setNotice(t("local.assistants.runFailed"), true);
    }
  };
  return (
    <button type="button" className="button" onClick={() => void open()}>
      {t("ui.325dd8bad4a5")}
    </button>
  );
}
