import type { ReactNode } from "react";
import { AgentIcon } from "../icons/agent-icon.tsx";
import { Icon } from "../icons/icon.tsx";
import { turnTabs } from "../turn-tabs.ts";
import type { HeadingRow, InfoRow, SegmentedRow } from "./menu-items.ts";

export function StatusDot({ status, label }: { status: string; label?: string | undefined }) {
  return (
    <span className={`menu-status-dot ${status}`} data-tooltip={label ?? status}>
      <span className="visually-hidden">{label ?? status}</span>
    </span>
  );
}

export function MenuHeading({ row }: { row: HeadingRow }) {
  const { heading, headingIcon, headingStatus, headingStatusLabel } = row;
  return (
    <div className="menu-heading">
      {headingIcon && <Icon name={headingIcon} />}
      <span className="menu-heading-text">{heading}</span>
      {headingStatus === "online" && <StatusDot status="online" label={headingStatusLabel} />}
      {headingStatus === "offline" && <span>{headingStatusLabel ?? headingStatus}</span>}
    </div>
  );
}

export function MenuInfo({ row }: { row: InfoRow }) {
  return (
    <div className="menu-info">
      {row.brand ? <AgentIcon agent={row.brand} /> : row.icon && <Icon name={row.icon} />}
      <span className="menu-text">
        <span className="menu-label">{row.label}</span>
        {row.description && <span className="menu-description">{row.description}</span>}
      </span>
      {row.badge && <span className="badge">{row.badge}</span>}
    </div>
  );
}

/** The added and removed lines of a change. */
function DiffCounts({ added, removed }: { added: number; removed: number }) {
  return (
    <span className="diff-badge">
      {added > 0 && <ins>+{added}</ins>}
      {removed > 0 && <del>−{removed}</del>}
    </span>
  );
}

function Tabs({ label, value, options, onChange }: SegmentedRow) {
  return (
    <div className="segmented" role="tablist" aria-label={label}>
      {options.map((option) => {
        const isSelected = option.value === value;
        return (
          <button
            key={option.value}
            type="button"
            role="tab"
            aria-selected={isSelected}
            tabIndex={isSelected ? 0 : -1}
            onKeyDown={turnTabs}
            onClick={() => {
              if (!isSelected) onChange(option.value);
            }}
          >
            <TabText {...option} />
          </button>
        );
      })}
    </div>
  );
}

const TabText = ({ label, count }: { label: string; count?: number }): ReactNode => (
  <>
    <span className="segmented-label">{label}</span>
    {count !== undefined && <span className="segmented-count">{count}</span>}
  </>
);

export function MenuSegmented({ row }: { row: SegmentedRow }) {
  const { options, summary, subfilter } = row;
  const only = options.length === 1 ? options[0] : undefined;
  return (
    <div className="menu-segmented">
      <div className="menu-segmented-line">
        {only ? (
          <span className="segmented-only">
            <TabText {...only} />
          </span>
        ) : (
          <Tabs {...row} />
        )}
        {summary && summary.added + summary.removed > 0 && <DiffCounts {...summary} />}
      </div>
      {subfilter && (
        <fieldset className="menu-subfilter" aria-label={subfilter.label}>
          {subfilter.options.map(({ value, label }) => (
            <button
              key={value}
              type="button"
              className="chip-button"
              aria-pressed={value === subfilter.value}
              tabIndex={0}
              onClick={() => {
                if (value !== subfilter.value) subfilter.onChange(value);
              }}
            >
              {label}
            </button>
          ))}
        </fieldset>
      )}
    </div>
  );
}
