import type { MouseEvent } from "react";
import { AgentIcon } from "../icons/agent-icon.tsx";
import { FileIcon } from "../icons/file-icon.tsx";
import { Icon } from "../icons/icon.tsx";
import { diffParts, hasCjkIdeographs, splitLabel } from "./menu-items.ts";
import type { MenuItem } from "./menu-items.ts";
import { StatusDot } from "./menu-row-views.tsx";
import { WebSourceText } from "../sources/web-source.tsx";

interface MenuItemProps {
  item: MenuItem;
  /** The item's own submenu is open beside the menu. */
  isOpen: boolean;
  /** In a list of files the tooltip and the description of an item tell its place. */
  inSwitcher: boolean;
  onChoose: (item: MenuItem, event: MouseEvent<HTMLElement>) => void;
  onEnter: (item: MenuItem, element: HTMLElement) => void;
}

function LeadingMark({ item }: { item: MenuItem }) {
  if (item.brand) return <AgentIcon agent={item.brand} />;
  if (item.filePath) return <FileIcon filePath={item.filePath} />;
  return item.icon ? <Icon name={item.icon} /> : null;
}

function Label({ item }: { item: MenuItem }) {
  const label = item.label ?? "";
  const parts = item.middleTruncate ? splitLabel(label) : undefined;
  const isCjk = hasCjkIdeographs(label) || undefined;
  if (!parts) {
    return (
      <span className="menu-label" data-cjk={isCjk}>
        {label}
      </span>
    );
  }
  return (
    <span className="menu-label split" dir="auto" data-cjk={isCjk}>
      <span className="menu-label-head">{parts.head}</span>
      <span>{parts.tail}</span>
    </span>
  );
}

function Badge({ text }: { text: string }) {
  const parts = diffParts(text);
  if (!parts) return <span className="menu-badge">{text}</span>;
  return (
    <span className="diff-badge">
      {parts.map((part) =>
        part.startsWith("-") ? (
          <del key={part}>−{part.slice(1)}</del>
        ) : (
          <ins key={part}>{part}</ins>
        ),
      )}
    </span>
  );
}

/** The tooltip; where it would only repeat the label, it shows only if the label is cut off. */
function tooltipOf(item: MenuItem, inSwitcher: boolean) {
  if (item.webSource) {
    const { label = item.label ?? "", url } = item.webSource;
    return { "data-tooltip": `${label}\n${url}`.trim(), "data-tooltip-side": "right" };
  }
  const label = item.label ?? "";
  const isSplit = inSwitcher && item.middleTruncate && splitLabel(label) !== undefined;
  const repeats = !item.title || item.title === label || isSplit;
  return {
    "data-tooltip": item.title || label,
    "data-tooltip-side": "right",
    "data-tooltip-overflow": repeats ? ".menu-label, .menu-label-head" : undefined,
  };
}

export function MenuItemView({ item, isOpen, inSwitcher, onChoose, onEnter }: MenuItemProps) {
  const { label = "", submenu, checked, badge, statusDot, statusLabel } = item;
  const isChoice = checked !== undefined;
  const classes = [
    "menu-item",
    item.tone,
    item.indent && "indent",
    item.activeChild && "active-child",
    item.stackedDescription && "stacked",
  ];
  const details = [item.title, badge].filter(Boolean).join(", ");

  return (
    <button
      type="button"
      className={classes.filter(Boolean).join(" ")}
      role={isChoice ? "menuitemradio" : "menuitem"}
      aria-checked={checked}
      aria-disabled={item.disabled || undefined}
      aria-haspopup={submenu && "menu"}
      aria-expanded={submenu && isOpen}
      aria-label={item.middleTruncate && splitLabel(label) ? label : undefined}
      aria-description={(inSwitcher && details) || undefined}
      data-menu-id={item.id}
      onClick={(event) => {
        if (!item.disabled) onChoose(item, event);
      }}
      onPointerEnter={(event) => onEnter(item, event.currentTarget)}
      {...(isOpen ? {} : tooltipOf(item, inSwitcher))}
    >
      <LeadingMark item={item} />
      {item.webSource ? (
        <WebSourceText source={item.webSource} />
      ) : (
        <span className="menu-text">
          <Label item={item} />
          {item.description && <span className="menu-description">{item.description}</span>}
        </span>
      )}
      {item.unseenLabel && <StatusDot status="unseen" label={item.unseenLabel} />}
      {badge && <Badge text={badge} />}
      {item.shortcut && <span className="menu-shortcut">{item.shortcut}</span>}
      {statusDot && <StatusDot status={statusDot} label={statusLabel} />}
      {item.statusTag && <span className="badge">{item.statusTag}</span>}
      {submenu && <Icon name="chevronRight" className="menu-arrow" />}
      {isChoice && <Icon name="check" className="menu-check" />}
    </button>
  );
}
