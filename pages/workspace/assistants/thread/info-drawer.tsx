import type { PersonalBot } from "@zundra/protocol/records/assistants";
import { useMemo, useState } from "react";
import type { CSSProperties, ReactNode } from "react";
import {
  type ActiveAssistant,
  useActiveAssistant,
  useAssistants,
} from "../../kit/assistants/assistants-context.ts";
import { IconButton } from "../../kit/icon-button.tsx";
import { Icon, type IconName } from "../../kit/icons/icon.tsx";
import { formatClockTime } from "../../kit/time/turn-time.ts";
import { useTranslation } from "../../store/language.tsx";
import { useWorkspace, useWorkspaceValue } from "../../store/workspace-context.tsx";
import { ProfileButton } from "../avatar-button.tsx";
import { InboxHandleButton } from "../reach/inbox-button.tsx";
import {
  useAssistantConversation,
  useRemembered,
  useThreadActions,
} from "./conversation-context.ts";
import { assistantDayLabel } from "./messages/day-label.ts";
import { turnSummary } from "./messages/message-texts.ts";
import { usePinnedTurns } from "./pinned-bar.tsx";
import { isMainAssistant } from "./thread-intro.tsx";
import { type ThreadMedia, threadMedia } from "./thread-media.ts";

const width = 320;
/** Where there is no room beside it. */
const coversConversation = "(width < 600px)";
const noMedia: readonly ThreadMedia[] = [];

/** What the assistant is, and what was pinned and shared in its conversation. */
export function AssistantInfoDrawer() {
  const { t } = useTranslation();
  const assistant = useActiveAssistant();
  const { infoOpen, setInfoOpen } = useAssistantConversation();
  if (!assistant || !infoOpen) return null;
  const label = t("assistants.im.infoTitle");
  return (
    <div
      className="canvas-panel-slot assistant-drawer"
      data-surface="drawer"
      style={{ "--stage-w": `${width}px` } as CSSProperties}
    >
      <aside className="canvas-panel is-side-panel" aria-label={label}>
        <header className="canvas-header">
          <h2>{label}</h2>
          <IconButton icon="x" label={t("common.close")} onClick={() => setInfoOpen(false)} />
        </header>
        <div className="assistant-info">
          <Head {...assistant} />
          <Inbox bot={assistant.bot} />
          <Rows bot={assistant.bot} />
          <Shared key={assistant.bot.id} />
        </div>
      </aside>
    </div>
  );
}

function Head({ bot, avatar, summary }: ActiveAssistant) {
  const { t } = useTranslation();
  const { liveStatus } = useAssistantConversation();
  const isChief = bot.roleKind === "chief-of-staff";
  return (
    <>
      <ProfileButton label={t("assistants.im.editProfile")} bot={bot} avatar={avatar} size={72} />
      <h3 dir="auto">{bot.name}</h3>
      {liveStatus ? (
        <p className="assistant-status" data-tone={liveStatus.tone}>
          {t(liveStatus.label)}
        </p>
      ) : (
        <p dir="auto">{summary || (isChief && t("assistants.defaultSubtitle"))}</p>
      )}
    </>
  );
}

function Inbox({ bot }: { bot: PersonalBot }) {
  const { bots, refresh } = useAssistants();
  if (!isMainAssistant(bot, bots)) return null;
  return <InboxHandleButton bot={bot} onClaimed={() => void refresh()} />;
}

interface RowProps {
  icon: IconName;
  label: string;
  count?: number;
  onClick: () => void;
}

const Row = ({ icon, label, count = 0, onClick }: RowProps) => (
  <button type="button" onClick={onClick}>
    <Icon name={icon} />
    <span>{label}</span>
    <span className="figure">{count > 0 && count}</span>
    <Icon name="chevronRight" />
  </button>
);

/** Where what the assistant is can be changed. */
function Rows({ bot }: { bot: PersonalBot }) {
  const { store } = useWorkspace();
  const { t } = useTranslation();
  const { openEditor } = useAssistants();
  const { dutiesCount, memoryCount } = useRemembered();
  return (
    <div className="info-rows">
      <Row
        icon="sliders"
        label={t("schedule.instructions")}
        onClick={() => openEditor(bot, "instructions")}
      />
      <Row
        icon="clock"
        label={t("assistants.tasksTitle")}
        count={dutiesCount}
        onClick={() => openEditor(bot, "automations")}
      />
      <Row
        icon="brain"
        label={t("mcp.connector.memory")}
        count={memoryCount}
        onClick={() => openEditor(bot, "memory")}
      />
      <Row
        icon="message"
        label={t("mates.channelsEntry")}
        onClick={() => store.ui.setUi({ settingsOpen: true, settingsTab: "mates" })}
      />
    </div>
  );
}

/** Two lists of what lies in the conversation. */
function Shared() {
  const { t } = useTranslation();
  const [tab, setTab] = useState<"pinned" | "media">("pinned");
  const pinned = usePinnedTurns();
  const chat = useWorkspaceValue((snapshot) => snapshot.chat);
  const media = useMemo(() => (chat ? threadMedia(chat, t("activity.file")) : noMedia), [chat, t]);
  const tabs = [
    ["pinned", "assistants.im.pinned", pinned.length],
    ["media", "assistants.im.infoMedia", media.length],
  ] as const;
  return (
    <>
      <div className="segmented" role="tablist" aria-label={t("assistants.im.infoTitle")}>
        {tabs.map(([id, label, count]) => (
          <button
            key={id}
            type="button"
            role="tab"
            aria-selected={id === tab}
            onClick={() => setTab(id)}
          >
            {t(label)}
            {count > 0 && <span className="segmented-count">{count}</span>}
          </button>
        ))}
      </div>
      {tab === "pinned" ? (
        <Entries empty={t("assistants.im.infoNoStarred")}>
          {pinned.map((turn) => (
            <Entry
              key={turn.id}
              turnId={turn.id}
              icon="pin"
              text={turnSummary(turn)}
              time={formatClockTime(turn.completedAt ?? turn.startedAt)}
            />
          ))}
        </Entries>
      ) : (
        <Entries empty={t("assistants.im.infoNoMedia")}>
          {media.map(({ key, turnId, icon, name, time }) => (
            <Entry
              key={key}
              turnId={turnId}
              icon={icon}
              text={name}
              time={assistantDayLabel(time, t)}
            />
          ))}
        </Entries>
      )}
    </>
  );
}

const Entries = ({ empty, children }: { empty: string; children: readonly ReactNode[] }) => (
  <div className="info-list">
    {children.length > 0 ? children : <p className="info-empty">{empty}</p>}
  </div>
);

interface EntryProps {
  turnId: string;
  icon: IconName;
  text: string;
  time: string;
}

function Entry({ turnId, icon, text, time }: EntryProps) {
  const { jumpToTurn } = useThreadActions();
  const { setInfoOpen } = useAssistantConversation();
  const jump = () => {
    jumpToTurn(turnId);
    if (matchMedia(coversConversation).matches) setInfoOpen(false);
  };
  return (
    <button type="button" onClick={jump}>
      <Icon name={icon} />
      <span dir="auto">{text}</span>
      <time>{time}</time>
    </button>
  );
}
