import { itemsForChat } from "@zundra/protocol/chat-list";
import type { ProjectRecord } from "@zundra/protocol/records/projects";
import { summarizeArtifacts } from "../facts/artifacts/artifact-groups.ts";
import { stageItemsOfChat } from "../canvas/chat-items.ts";
import { OfflineDeviceChip } from "./offline-device-chip.tsx";
import { useActiveAssistant } from "../kit/assistants/assistants-context.ts";
import { useAssistantThread } from "../kit/assistants/thread-context.ts";
import { IconButton } from "../kit/icon-button.tsx";
import { Icon } from "../kit/icons/icon.tsx";
import { hasCjkIdeographs } from "../kit/menus/menu-items.ts";
import { useWorkspaceMenus } from "../menus/use-workspace-menus.ts";
import { referencePathTooltip } from "../facts/paths/references.ts";
import { projectKindIcon } from "../facts/icons/project-kind-icon.ts";
import { withVisibleMarks } from "../facts/visible-marks.ts";
import { useChatProject } from "../store/projects/use-chat-project.ts";
import { attentionClass, attentionOf } from "../sidebar/attention.ts";
import { useTranslation } from "../store/language.tsx";
import { useWorkspace, useWorkspaceValue } from "../store/workspace-context.tsx";
import { isStageShown, stageItem, toggleStage } from "./stage-target.ts";

/** What a closed sidebar leaves behind. */
function CollapsedControls() {
  const { store } = useWorkspace();
  const { t } = useTranslation();
  const attention = useWorkspaceValue(attentionOf);
  const hasAttention = attentionClass(attention) !== "";
  return (
    <div className="collapsed-controls">
      <span className="sidebar-bell">
        <IconButton
          icon="sidebar"
          className={`sidebar-open-btn${attentionClass(attention)}`}
          label={t("sidebar.open")}
          onClick={() => store.ui.showSidebar(true)}
        />
        {hasAttention && <span className="sidebar-bell-dot" />}
      </span>
      <IconButton icon="compose" label={t("sidebar.newChat")} onClick={store.chats.newChat} />
    </div>
  );
}

/** The only computer with the project's files is away, and the cloud works on its copy of them. */
function isCloudCopy({ kind, storageMode, replicas = [] }: Partial<ProjectRecord> = {}): boolean {
  const [replica, ...others] = replicas;
  const isShared = kind === "desktop" && storageMode !== "local";
  return isShared && replica !== undefined && !replica.online && others.length === 0;
}

/** Where the open chat works. */
function ProjectLabel() {
  const { t } = useTranslation();
  const context = useChatProject();
  if (!context) return null;
  const { name, cwd, project } = context;
  const isCopy = isCloudCopy(project);
  const place = project?.remoteUrl ?? referencePathTooltip(cwd, name);
  return (
    <>
      <span
        className="toolbar-project"
        data-cjk={hasCjkIdeographs(name) || undefined}
        data-tooltip={isCopy ? t("bridge.offlineSnapshotHint") : place}
      >
        <Icon name={projectKindIcon(project)} />
        <span dir="auto">{withVisibleMarks(name)}</span>
        {isCopy && (
          <span className="project-offline-dot">
            <span className="visually-hidden">{t("bridge.offlineSnapshotHint")}</span>
          </span>
        )}
      </span>
      <span className="toolbar-breadcrumb-sep" aria-hidden="true">
        /
      </span>
    </>
  );
}

/** The chat's exchanges beside it. */
function SideChatButton() {
  const { store, snapshot } = useWorkspace();
  const { t } = useTranslation();
  const { sideQuestions, selected, canvasOpen, canvasItem } = snapshot;
  const own = Object.values(sideQuestions).filter(({ chatId }) => chatId === selected);
  if (own.length === 0) return null;
  const isShown = canvasOpen && canvasItem?.kind === "side-question";
  const label = t(isShown ? "sideQuestion.close" : "sideQuestion.title");
  return (
    <button
      type="button"
      id="sideChatToggleBtn"
      className="icon-button canvas-toolbar-btn side-chat-toolbar-btn"
      aria-label={label}
      data-tooltip={label}
      aria-pressed={isShown}
      onClick={() =>
        isShown ? store.canvas.closeCanvas() : store.sideQuestions.showSideQuestion(0)
      }
    >
      {own.some(({ running }) => running) ? <span className="spinner" /> : <Icon name="message" />}
      <span className="canvas-toolbar-count">{own.length}</span>
    </button>
  );
}

/** The chat's work that begins by itself. */
function ScheduleButton() {
  const { store } = useWorkspace();
  const { t } = useTranslation();
  const count = useWorkspaceValue(
    ({ schedules, selected }) => itemsForChat(schedules, selected).length,
  );
  const isShown = useWorkspaceValue(
    ({ canvasOpen, canvasItem }) => canvasOpen && canvasItem?.kind === "schedule",
  );
  if (count === 0) return null;
  return (
    <button
      type="button"
      id="scheduleToggleBtn"
      className="icon-button canvas-toolbar-btn schedule-toolbar-btn"
      aria-label={t(isShown ? "schedule.closeSidebarCount" : "schedule.openSidebarCount", {
        count,
      })}
      data-tooltip={t(isShown ? "schedule.closeSidebar" : "schedule.openSidebar")}
      aria-pressed={isShown}
      onClick={store.schedules.toggleScheduleSidebar}
    >
      <Icon name="clock" />
      <span className="canvas-toolbar-count" aria-hidden="true">
        {count}
      </span>
    </button>
  );
}

/** What the agent made, beside the chat. */
function StageButton() {
  const { store, snapshot } = useWorkspace();
  const { t } = useTranslation();
  const { canvasOpen, canvasItem, canvasTabs, selected } = snapshot;
  const badgeCount = useWorkspaceValue(
    (now) => summarizeArtifacts(stageItemsOfChat(now), now.chat?.cwd).badgeCount,
  );
  const shown = { canvasOpen, canvasItem, canvasTabs, selected };
  const hasItems = useWorkspaceValue((now) => stageItemsOfChat(now).length > 0);
  if (!hasItems && !stageItem(shown)) return null;
  const isShown = isStageShown(shown);
  const label = t(isShown ? "canvas.close" : "canvas.open");
  return (
    <button
      type="button"
      id="canvasToggleBtn"
      className="icon-button canvas-toolbar-btn"
      aria-label={label}
      data-tooltip={label}
      aria-pressed={isShown}
      onClick={() => toggleStage(store)}
    >
      <Icon name="artifacts" />
      {badgeCount > 0 && <span className="canvas-toolbar-count">{badgeCount}</span>}
    </button>
  );
}

/** Which chat it is, and what can be done with it. */
export function Toolbar() {
  const { t } = useTranslation();
  const { title: titleOf, chatMenu } = useWorkspaceMenus();
  const thread = useAssistantThread();
  const isAssistants = useActiveAssistant() !== null;
  const chatId = useWorkspaceValue(({ chat }) => chat?.id);
  const title = useWorkspaceValue(({ chat }) => titleOf(chat));
  const isWaiting = useWorkspaceValue(({ chat }) => chat?.status === "waiting");
  return (
    <header className="toolbar">
      <div className="toolbar-start">
        <CollapsedControls />
        {thread && <thread.AssistantHeaderContact />}
        {chatId && !isAssistants && (
          <>
            <ProjectLabel />
            <h1
              className="toolbar-title"
              dir="auto"
              data-cjk={hasCjkIdeographs(title) || undefined}
            >
              {withVisibleMarks(title)}
            </h1>
          </>
        )}
      </div>
      <div className="toolbar-actions">
        {thread && <thread.AssistantToolbarActions />}
        {isWaiting && !isAssistants && (
          <span className="status-badge waiting">{t("chat.needsInput")}</span>
        )}
        {!isAssistants && <OfflineDeviceChip />}
        <SideChatButton />
        <ScheduleButton />
        <StageButton />
        {chatId && !isAssistants && (
          <IconButton
            id="chatMenuBtn"
            icon="more"
            label={t("chat.actions")}
            aria-haspopup="menu"
            aria-expanded="false"
            onClick={(event) => chatMenu(chatId, event.currentTarget, "toolbar")}
          />
        )}
      </div>
    </header>
  );
}
