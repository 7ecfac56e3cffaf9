import type { ReactNode } from "react";
import { Icon, type IconName } from "../../../kit/icons/icon.tsx";

interface ComposerNoticeProps {
  icon?: IconName;
  isAlert?: boolean;
  /** The buttons that settle it. */
  actions?: ReactNode;
  children: ReactNode;
}

/** Why the next message may not go as expected, beside what can be done about it. */
export const ComposerNotice = ({
  icon = "info",
  isAlert = false,
  actions,
  children,
}: ComposerNoticeProps) => (
  <div className="composer-notice" role={isAlert ? "alert" : "status"}>
    <Icon name={icon} />
    <span>{children}</span>
    {actions && <span className="composer-notice-actions">{actions}</span>}
  </div>
);
