import type { ReactNode } from "react";
import { Icon } from "../../kit/icons/icon.tsx";

interface DisclosureProps {
  title: string;
  count?: number;
  /** At first. */
  isOpen?: boolean;
  children: ReactNode;
}

/** One line that folds out. */
export function Disclosure({ title, count, isOpen, children }: DisclosureProps) {
  return (
    <details className="settings-disclosure" open={isOpen}>
      <summary>
        {title}
        {count !== undefined && <span>{count}</span>}
        <Icon name="chevronDown" className="fold" />
      </summary>
      <div className="settings-disclosure-body">{children}</div>
    </details>
  );
}
