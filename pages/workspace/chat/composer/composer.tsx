import { useAssistantThread } from "../../kit/assistants/thread-context.ts";
import { HandoverCards } from "../requests/handovers/handover-cards.tsx";
import { InlineRequests } from "../requests/inline-requests.tsx";
import { CodeSearchPanel } from "./code-search-panel.tsx";
import { ComposerBox } from "./composer-box.tsx";
import { ComposerStatus } from "./composer-status.tsx";
import { ChatDetailsPanel } from "./context/chat-details-panel.tsx";
import { GoalBar } from "./goal-bar.tsx";
import { CloudConflictNotice } from "./notices/cloud-conflict-notice.tsx";
import { DraftNotice } from "./notices/draft-notice.tsx";
import { OfflineComposerNotice } from "./notices/offline-composer-notice.tsx";
import { ReplicaNotice } from "./notices/replica-notice.tsx";
import { StorageNotice } from "./notices/storage-notice.tsx";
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
