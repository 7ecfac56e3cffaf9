import type { ReactNode } from "react";
import { Icon } from "../../../kit/icons/icon.tsx";
import type { IconName } from "../../../kit/icons/icon.tsx";
import "./labelled-line.css";

interface LabelledLineProps {
  icon: IconName;
  title: string;
  tooltip?: string | undefined;
  className?: string | undefined;
  children: ReactNode;
}

/** A few short things with what they are: pages, queries, places. */
export function LabelledLine({ icon, title, tooltip, className, children }: LabelledLineProps) {
  return (
    <div className={["labelled-line", className].filter(Boolean).join(" ")}>
      <Icon name={icon} />
      <p data-tooltip={tooltip}>{title}</p>
      <div>{children}</div>
    </div>
  );
}
