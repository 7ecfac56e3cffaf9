import type { ReactNode } from "react";
import "./page-pieces.css";

interface PageHeaderProps {
  title: ReactNode;
  intro?: ReactNode;
  action?: ReactNode;
}

export function PageHeader({ title, intro, action }: PageHeaderProps) {
  return (
    <header className="page-header">
      <div className="page-header-text">
        <h2>{title}</h2>
        {intro && <p>{intro}</p>}
      </div>
      {action && <div className="page-header-action">{action}</div>}
    </header>
  );
}

export function Card({ children, className = "" }: { children: ReactNode; className?: string }) {
  return <div className={`card ${className}`.trimEnd()}>{children}</div>;
}

export function Badge({ children, tone = "" }: { children: ReactNode; tone?: string }) {
  return <span className={`badge ${tone}`.trimEnd()}>{children}</span>;
}

interface ProgressProps {
  label: string;
  /** In percent; without it nobody knows how much is left. */
  value?: number | undefined;
  /** It tells how full something is, and not how far work has got. */
  isMeter?: boolean;
}

export function Progress({ label, value, isMeter }: ProgressProps) {
  const percent = value === undefined ? undefined : Math.max(0, Math.min(Math.round(value), 100));
  return (
    <div
      className="progress"
      role={isMeter ? "meter" : "progressbar"}
      aria-label={label}
      aria-valuemin={0}
      aria-valuemax={100}
      aria-valuenow={percent}
    >
      <span style={percent === undefined ? undefined : { width: `${percent}%` }} />
    </div>
  );
}

interface EmptyStateProps {
  title?: ReactNode;
  /** What to do about it. */
  action?: ReactNode;
  children?: ReactNode;
  className?: string;
}

/** Says why there is nothing, in the place where something would be. */
export function EmptyState({ title, action, children, className = "" }: EmptyStateProps) {
  return (
    <div className={`empty-state ${className}`.trimEnd()}>
      {title && <strong>{title}</strong>}
      {children && <p>{children}</p>}
      {action}
    </div>
  );
}

interface SwitchProps {
  label: string;
  checked: boolean;
  disabled?: boolean;
  onChange: (checked: boolean) => void;
}

export function Switch({ label, checked, disabled, onChange }: SwitchProps) {
  return (
    <input
      type="checkbox"
      // oxlint-disable-next-line jsx-a11y/role-has-required-aria-props -- a check box tells it itself
      role="switch"
      className="switch"
      aria-label={label}
      checked={checked}
      disabled={disabled}
      onChange={(event) => onChange(event.target.checked)}
    />
  );
}
