import { ChatDetailsPanel } from "../conversation/chat-details-panel.tsx";
import { OfflineComposerNotice } from "../devices/offline-composer-notice.tsx";
import { HandoverCards } from "../handovers/handover-cards.tsx";
import { useAssistantThread } from "../kit/assistants/thread-context.ts";
import { InlineRequests } from "../requests/inline-requests.tsx";
import { CloudConflictNotice } from "./cloud-conflict-notice.tsx";
import { CodeSearchPanel } from "./code-search-panel.tsx";
import { ComposerBox } from "./composer-box.tsx";
import { ComposerStatus } from "./composer-status.tsx";
import { DraftNotice } from "./draft-notice.tsx";
import { GoalBar } from "./goal-bar.tsx";
import { ReplicaNotice } from "./replica-notice.tsx";
import { StorageNotice } from "./storage-notice.tsx";
import { AgentTasksPanel } from "./tasks/agent-tasks-panel.tsx";
import "./composer.css";

/** Where the user writes, with everything that docks to it. */
export function Composer() {
  const thread = useAssistantThread();
  return (
    <footer className="composer">
      <div className="composer-stack">
        {!thread && (
          <>
            <ChatDetailsPanel />
            <CodeSearchPanel />
            <GoalBar />
          </>
        )}
        <AgentTasksPanel />
        <InlineRequests />
        <HandoverCards />
        <StorageNotice />
        <ReplicaNotice />
        <OfflineComposerNotice />
        <DraftNotice />
        {thread && <thread.AssistantEntitlementBanner />}
      </div>
      <ComposerBox />
      <ComposerStatus />
      <CloudConflictNotice />
    </footer>
  );
}
