import { Callout, type CalloutTone } from "../kit/callout.tsx";
import type { Notice } from "../store/snapshot.ts";
import { useWorkspace } from "../store/workspace-context.tsx";
import { WayBackNotice } from "./way-back-notice.tsx";

const warnings = new Set([
  "storage-quota",
  "credits-exhausted-all",
  "credits-exhausted-api",
  "workspace-sync",
]);

function noticeTone({ tone, kind, error }: Notice): CalloutTone {
  if (tone) return tone as CalloutTone;
  if (warnings.has(kind ?? "")) return "warning";
  return error ? "error" : "info";
}

/** The one line in which the workspace speaks: in the settings while they are open. */
export function NoticeBar({ inSettings = false }) {
  const { store, snapshot } = useWorkspace();
  const { notice, settingsOpen } = snapshot;
  if (settingsOpen !== inSettings) return null;
  if (!notice) return inSettings ? null : <WayBackNotice />;
  const { message, action, autoDismiss } = notice;
  const open = ({ tab, section }: NonNullable<Notice["action"]>) =>
    store.ui.setUi({
      settingsOpen: true,
      settingsTab: tab,
      settingsSection: section || null,
    });
  return (
    <Callout
      className="notice"
      tone={noticeTone(notice)}
      action={action && { label: action.label, onClick: () => open(action) }}
      onDismiss={autoDismiss ? undefined : store.notices.clearNotice}
    >
      {message}
    </Callout>
  );
}
