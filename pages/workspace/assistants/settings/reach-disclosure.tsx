import type { ReactNode } from "react";
import { Icon, type IconName } from "../../kit/icons/icon.tsx";
import { useWorkspaceValue } from "../../store/workspace-context.tsx";

interface ReachDisclosureProps {
  /** Links to this part of the settings open it. */
  id: string;
  icon: IconName;
  title: string;
  description: string;
  /** What one should know without opening it. */
  note?: string | undefined;
  children: ReactNode;
}

/** A row that folds out. */
export function ReachDisclosure({ id, icon, title, description, ...props }: ReachDisclosureProps) {
  const isAsked = useWorkspaceValue(({ settingsSection }) => settingsSection === id);
  return (
    <details id={id} className="reach-disclosure" open={isAsked || undefined}>
      <summary className="settings-row">
        <Icon name={icon} />
        <div className="settings-row-main">
          <div className="settings-row-title">{title}</div>
          <div className="settings-row-description">{description}</div>
        </div>
        {props.note && <span className="settings-note">{props.note}</span>}
        <Icon name="chevronDown" className="fold" />
      </summary>
      <div className="reach-panel">{props.children}</div>
    </details>
  );
}
