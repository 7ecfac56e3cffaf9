import type { ReactNode } from "react";

interface ScrollGroupProps {
  label: string;
  className?: string;
  /** Off where nothing can be scrolled. */
  focusable?: boolean;
  children: ReactNode;
}

/** What may be wider than its place. It can be scrolled by keyboard, too. */
export function ScrollGroup({ label, className, focusable = true, children }: ScrollGroupProps) {
  return (
    <div
      // oxlint-disable-next-line jsx-a11y/prefer-tag-over-role -- a fieldset is for forms
      role="group"
      className={className}
      // oxlint-disable-next-line jsx-a11y/no-noninteractive-tabindex -- so that arrow keys scroll it
      tabIndex={focusable ? 0 : undefined}
      aria-label={label}
    >
      {children}
    </div>
  );
}
