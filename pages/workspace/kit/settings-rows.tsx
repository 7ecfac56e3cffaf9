import { useId } from "react";
import type { ReactNode } from "react";
import "./settings-rows.css";

interface SettingsGroupProps {
  id?: string;
  title?: ReactNode;
  note?: ReactNode;
  /** What can be done with the whole group. */
  action?: ReactNode;
  children: ReactNode;
}

export function SettingsGroup({ id, title, note, action, children }: SettingsGroupProps) {
  const titleId = useId();
  return (
    <section id={id} className="settings-group" aria-labelledby={title ? titleId : undefined}>
      {(title || action) && (
        <header className="settings-group-header">
          {title && <h3 id={titleId}>{title}</h3>}
          {action}
        </header>
      )}
      {children}
      {note && <p className="settings-note">{note}</p>}
    </section>
  );
}

interface SettingsRowProps {
  id?: string;
  /** Where its buttons are called like those of other rows, tells whoever hears the page whose they are. */
  name?: string;
  /** What it is about is switched off. */
  isInactive?: boolean;
  /** What kind of thing it is about. */
  icon?: ReactNode;
  title?: ReactNode;
  description?: ReactNode;
  control?: ReactNode;
  /** What a press on its texts does. One of its buttons does the same. */
  onPress?: (() => void) | undefined;
  children?: ReactNode;
}

export function SettingsRow({ id, name, isInactive, icon, title, ...props }: SettingsRowProps) {
  const { description, control, onPress, children } = props;
  return (
    <div
      id={id}
      className={isInactive ? "settings-row is-inactive" : "settings-row"}
      role={name && "group"}
      aria-label={name}
    >
      {icon}
      {/* oxlint-disable-next-line jsx-a11y/click-events-have-key-events jsx-a11y/no-static-element-interactions -- the button has both */}
      <div className="settings-row-main" onClick={onPress}>
        {title && <div className="settings-row-title">{title}</div>}
        {description && <div className="settings-row-description">{description}</div>}
        {children}
      </div>
      {control && <div className="settings-row-control">{control}</div>}
    </div>
  );
}
