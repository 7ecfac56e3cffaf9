import { useContext, useMemo } from "react";
import type { MouseEvent, ReactNode } from "react";
import { DisclosureContext, useDisclosure } from "../../../content/disclosure.ts";
import type { ActivityState } from "../../../content/turn-text.ts";
import { Icon } from "../../../kit/icons/icon.tsx";
import type { IconName } from "../../../kit/icons/icon.tsx";
import { inWrittenOrder } from "../../../kit/reading/written-order.ts";
import { useTranslation } from "../../../store/language.tsx";
import { RowContext } from "./row-open.ts";
import { withVisibleMarks } from "../../../facts/visible-marks.ts";
import "./activity.css";

export type RowStatus = ActivityState | "partial" | "empty";

export interface ActivityRowProps {
  id?: string | undefined;
  icon: IconName;
  title: string;
  /** What it was about: a file, a command, a query. */
  subtitle?: string | undefined;
  /** The subtitle is written for a machine. */
  isCode?: boolean | undefined;
  /** Opens what the subtitle names. */
  onSubtitleClick?: (() => void) | undefined;
  /** How much, or from where. */
  meta?: ReactNode;
  /** Without one nothing is said of how it went. */
  status?: RowStatus | undefined;
  className?: string | undefined;
  /** What an open row shows; without it there is nothing to open. */
  children?: ReactNode;
}

/** One step of an agent: a row of the log that opens. */
export function ActivityRow({ id, className = "", status, children, ...line }: ActivityRowProps) {
  const { expand } = useContext(DisclosureContext);
  const detailId = id || line.title;
  const [isOpen, toggle] = useDisclosure(`activity:${detailId}`);
  const around = useMemo(() => ({ isOpen, detailId }), [isOpen, detailId]);
  const classes = `activity ${className}`.trimEnd();
  const hasBody = children != null && children !== false && children !== "";
  const content = <RowLine {...line} status={status} opens={hasBody} />;
  if (!hasBody) {
    return (
      <div className={classes} data-status={status}>
        <div className="activity-line">{content}</div>
      </div>
    );
  }
  const onClick = (event: MouseEvent) => {
    event.preventDefault();
    toggle();
    if (!isOpen) expand();
  };
  return (
    <details className={classes} data-status={status} data-detail={detailId} open={isOpen}>
      <summary className="activity-line" onClick={onClick}>
        {content}
      </summary>
      {isOpen && (
        <div className="activity-body">
          <RowContext value={around}>
            {typeof children === "string" ? <p className="activity-text">{children}</p> : children}
          </RowContext>
        </div>
      )}
    </details>
  );
}

type RowLineProps = Omit<ActivityRowProps, "id" | "className" | "children"> & { opens: boolean };

function RowLine({ icon, title, subtitle, meta, status, opens, ...about }: RowLineProps) {
  return (
    <>
      <Icon name={icon} />
      <span
        className={subtitle ? "activity-title" : "activity-title is-alone"}
        data-tooltip={title}
        data-tooltip-overflow="self"
      >
        {title}
      </span>
      {subtitle && <Subtitle text={subtitle} {...about} />}
      <span className="activity-meta">
        {meta}
        <StatusWord status={status} />
      </span>
      <span className="activity-outcome">
        <StatusMark status={status} />
        {opens && <Icon name="chevronDown" className="fold" />}
      </span>
    </>
  );
}

interface SubtitleProps extends Pick<ActivityRowProps, "isCode" | "onSubtitleClick"> {
  text: string;
}

function Subtitle({ text, isCode, onSubtitleClick }: SubtitleProps) {
  // What a machine reads in order is shown in order.
  const shown = isCode ? inWrittenOrder(text) : withVisibleMarks(text);
  const marks = {
    className: "activity-subtitle",
    "data-tooltip": shown,
    "data-tooltip-overflow": "self",
  };
  const words = isCode ? <code dir="ltr">{shown}</code> : <bdi>{shown}</bdi>;
  if (!onSubtitleClick) return <span {...marks}>{words}</span>;
  const onClick = (event: MouseEvent) => {
    // The row around it would open.
    event.preventDefault();
    event.stopPropagation();
    onSubtitleClick();
  };
  return (
    // oxlint-disable-next-line jsx-a11y/click-events-have-key-events, jsx-a11y/no-static-element-interactions -- a short cut: what is in the row opens it by keyboard, too
    <span {...marks} data-opens="" onClick={onClick}>
      {words}
    </span>
  );
}

/** Said where it isn't plain from the mark; a tick and a spinner are told to those who hear the page. */
function StatusWord({ status }: { status: RowStatus | undefined }) {
  const { t } = useTranslation();
  if (!status) return null;
  const isPlain = status === "done" || status === "running";
  return (
    <span className={isPlain ? "visually-hidden" : "activity-status"}>{t(`status.${status}`)}</span>
  );
}

function StatusMark({ status }: { status: RowStatus | undefined }) {
  if (status === "running") return <span className="spinner activity-mark" />;
  if (status === "done") return <Icon name="check" className="activity-mark" />;
  const isWrong = status === "failed" || status === "partial";
  return isWrong ? <Icon name="alert" className="activity-mark" /> : null;
}
