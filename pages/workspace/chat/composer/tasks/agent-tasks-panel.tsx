import { isChatActive } from "@zundra/protocol/chat-list";
import type { TurnItem } from "@zundra/protocol/records/turn";
import { activityText } from "@zundra/protocol/turn-text";
import { commandLineText } from "../../../facts/tools/command-line.ts";
import { IconButton } from "../../../kit/icon-button.tsx";
import { Icon } from "../../../kit/icons/icon.tsx";
import { ReadingText } from "../../../kit/reading/reading-text.tsx";
import { useTranslation } from "../../../store/language.tsx";
import type { WorkspaceSnapshot } from "../../../store/snapshot.ts";
import { useWorkspace, useWorkspaceValue } from "../../../store/workspace-context.tsx";
import { ComposerPanel } from "../composer-panel.tsx";
import { useDerived } from "../use-composer-state.ts";
import { AgentTaskControls } from "./agent-task-controls.tsx";
import { BackgroundTaskControls } from "./background-task-controls.tsx";
import { useTaskOrders } from "./use-task-orders.ts";
import "./agent-tasks.css";

/** The workers and background tasks among steps, also those of workers. */
function tasksIn(items: readonly TurnItem[] = []): TurnItem[] {
  return items.flatMap((item) => {
    const isTask = item.type === "collaborationAgent" || item.type === "backgroundTask";
    return [...(isTask ? [item] : []), ...tasksIn(item.items)];
  });
}

/** Those of the newest turn that has any: they are still of interest when the talk has gone on. */
function tasksOf({ chat }: WorkspaceSnapshot): { tasks: TurnItem[]; isNow: boolean } {
  const turns = chat?.turns ?? [];
  for (const turn of turns.toReversed()) {
    const tasks = tasksIn(turn.items);
    if (tasks.length > 0) return { tasks, isNow: turn === turns.at(-1) };
  }
  return { tasks: [], isNow: true };
}

const ends: Readonly<Record<string, string>> = {
  completed: "status.done",
  failed: "status.failed",
  interrupted: "status.stopped",
};

const shownSteps = 8;

/** The last things that a worker said and ran. */
function Steps({ items = [] }: { items: readonly TurnItem[] | undefined }) {
  const steps = items.filter(({ type }) => type === "agentMessage" || type === "commandExecution");
  if (steps.length === 0) return null;
  return (
    <div className="task-steps">
      {steps.slice(-shownSteps).map((item) =>
        item.type === "agentMessage" ? (
          <ReadingText key={item.id} as="p" text={activityText(item)} />
        ) : (
          <pre key={item.id} className="task-output" dir="ltr">
            {item.aggregatedOutput || commandLineText(item.command)}
          </pre>
        ),
      )}
    </div>
  );
}

interface TaskProps {
  task: TurnItem;
  chatId: string;
  isActive: boolean;
}

function Task({ task, chatId, isActive }: TaskProps) {
  const { t } = useTranslation();
  const { type, threadId, name, role, status = "", pendingMessages } = task;
  const end = ends[status];
  const pendingCount = Array.isArray(pendingMessages) ? pendingMessages.length : 0;
  return (
    <details className="task" open>
      <summary>
        <Icon name={type === "backgroundTask" ? "terminal" : "bot"} />
        <ReadingText text={name || t("activity.agent")} />
        <ReadingText className="task-role" text={role ?? ""} />
        <span className="task-status" data-status={status}>
          {t(end ?? "status.running")}
        </span>
        <Icon name="chevronDown" className="fold" />
      </summary>
      {type === "backgroundTask" ? (
        <BackgroundTaskControls chatId={chatId} task={task} connected={isActive} />
      ) : threadId ? (
        <AgentTaskControls
          chatId={chatId}
          workerId={threadId}
          active={isActive && !end}
          inspectionError={task.inspectionError}
          pendingCount={pendingCount}
        />
      ) : null}
      <Steps items={task.items} />
    </details>
  );
}

function Tasks() {
  const { store } = useWorkspace();
  const { t } = useTranslation();
  const { tasks, isNow } = useDerived(tasksOf);
  const chatId = useWorkspaceValue(({ chat }) => chat?.id ?? "");
  const isActive = useWorkspaceValue(({ chat }) => chat !== null && isChatActive(chat));
  const refresh = useTaskOrders()?.refresh && (
    <IconButton
      icon="refresh"
      label={t("common.refresh")}
      onClick={() => void store.ui.openTaskPanel()}
    />
  );
  return (
    <ComposerPanel
      title={t("agentTasks.title")}
      closeLabel={t("common.close")}
      onClose={store.ui.closeTaskPanel}
      actions={refresh}
    >
      {tasks.length === 0 && <p>{t("agentTasks.empty")}</p>}
      {tasks.map((task) => (
        <Task
          key={task.threadId ?? task.id}
          task={task}
          chatId={chatId}
          isActive={isActive && isNow}
        />
      ))}
    </ComposerPanel>
  );
}

/** What works beside the agent in the open chat. */
export function AgentTasksPanel() {
  const isOpen = useWorkspaceValue(({ taskPanelOpen }) => taskPanelOpen === true);
  return isOpen ? <Tasks /> : null;
}
