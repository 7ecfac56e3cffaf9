import type { ReactNode } from "react";
import { useTranslation } from "../store/language.tsx";
import { IconButton } from "./icon-button.tsx";
import { Icon } from "./icons/icon.tsx";
import type { IconName } from "./icons/icon.tsx";
import "./callout.css";

export type CalloutTone = "info" | "success" | "warning" | "error";

const icons: Readonly<Record<CalloutTone, IconName>> = {
  info: "info",
  success: "check",
  warning: "alert",
  error: "alert",
};

interface CalloutProps {
  tone?: CalloutTone;
  /** Without it an error is read out at once, anything else when there is time. */
  role?: "alert" | "status" | "note";
  /** Where it leads to, if anywhere. */
  action?: { label: string; onClick: () => void } | undefined;
  /** What can be done about it at once. */
  buttons?: readonly { label: string; onClick: () => void }[];
  onDismiss?: (() => void) | undefined;
  /** With "notice" it is the one line in which the workspace speaks. */
  className?: "callout" | "notice";
  children: ReactNode;
}

/** One thing that the user should know, where it matters. */
export function Callout({
  tone = "info",
  role = tone === "error" ? "alert" : "status",
  action,
  buttons = [],
  onDismiss,
  className = "callout",
  children,
}: CalloutProps) {
  const { t } = useTranslation();
  return (
    <div className={tone === "info" ? className : `${className} ${tone}`} role={role}>
      <Icon name={icons[tone]} />
      <div className="notice-text">{children}</div>
      {action && (
        <button type="button" className="notice-action" onClick={action.onClick}>
          {action.label}
          <Icon name="chevronRight" />
        </button>
      )}
      {buttons.map(({ label, onClick }) => (
        <button key={label} type="button" className="notice-action" onClick={onClick}>
          {label}
        </button>
      ))}
      {onDismiss && <IconButton icon="x" label={t("common.dismiss")} onClick={onDismiss} />}
    </div>
  );
}
