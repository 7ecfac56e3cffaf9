import type { MouseEvent, ReactNode } from "react";
import { Icon } from "../../../kit/icons/icon.tsx";
import type { IconName } from "../../../kit/icons/icon.tsx";
import "./detail-row.css";

interface DetailRowProps {
  icon: IconName | Exclude<ReactNode, string>;
  children: ReactNode;
  /** Says more of it; it gives way first where the row is narrow. */
  note?: ReactNode;
  figure?: ReactNode;
  /** Opens what the row names. */
  onOpen?: (() => void) | undefined;
  /** The address of a website that the row leads to. */
  href?: string | undefined;
  label?: string | undefined;
  tooltip?: string | undefined;
  /** Whether the canvas shows it at the moment. */
  isCurrent?: boolean | undefined;
  /** Says what the step was about, in full: the row around it needn't say it, too. */
  isHead?: boolean | undefined;
}

/** One thing in an open step: a file, a page, a match. */
export function DetailRow(props: DetailRowProps) {
  const { icon, children, note, figure, onOpen, href, label, tooltip } = props;
  const classes = props.isHead ? "detail-row detail-head" : "detail-row";
  const content = (
    <>
      {typeof icon === "string" ? <Icon name={icon as IconName} /> : icon}
      <span className="detail-words">
        <span className="detail-name">{children}</span>
        {note && <span className="detail-note">{note}</span>}
      </span>
      {figure != null && <span className="detail-figure">{figure}</span>}
      {onOpen && <Icon name="openArtifact" className="detail-opens" />}
    </>
  );
  if (!onOpen) {
    return (
      <div className={classes} data-tooltip={tooltip}>
        {content}
      </div>
    );
  }
  const marks = { className: classes, "aria-label": label, "data-tooltip": tooltip };
  const follow = (event: MouseEvent) => {
    event.preventDefault();
    onOpen();
  };
  if (href !== undefined) {
    return (
      <a {...marks} href={href} onClick={follow}>
        {content}
      </a>
    );
  }
  return (
    <button type="button" {...marks} aria-current={props.isCurrent || undefined} onClick={onOpen}>
      {content}
    </button>
  );
}

/** Words that a machine reads too: a path, a pattern. */
export const PathText = ({ children }: { children: string }) => <code dir="ltr">{children}</code>;

interface FieldsProps {
  fields: readonly { label: string; value: ReactNode }[];
}

/** Names of values, each with its value. */
export function DetailFields({ fields }: FieldsProps) {
  if (fields.length === 0) return null;
  return (
    <dl className="detail-fields">
      {fields.map(({ label, value }, index) => (
        // oxlint-disable-next-line react/no-array-index-key -- two values may have one name
        <div key={index}>
          <dt>{label}</dt>
          <dd dir="auto">{value}</dd>
        </div>
      ))}
    </dl>
  );
}
