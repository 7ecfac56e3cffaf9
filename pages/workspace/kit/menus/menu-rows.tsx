import { Fragment } from "react";
import type { MouseEvent, ReactNode } from "react";
import { MenuItemView } from "./menu-item-view.tsx";
import { groupRows, splitFixedRows } from "./menu-items.ts";
import type { MenuItem, MenuRow, StandaloneRow } from "./menu-items.ts";
import { MenuHeading, MenuInfo, MenuSegmented } from "./menu-row-views.tsx";

export interface MenuRowsProps {
  rows: readonly MenuRow[];
  /** The item whose submenu is open beside the menu. */
  openItem?: MenuItem | undefined;
  inSwitcher: boolean;
  /** The role of items that belong together: what lies around them may be no menu itself. */
  groupRole: "group" | "menu";
  /** What a slider's row shows. */
  slider?: ReactNode;
  onChoose: (item: MenuItem, event: MouseEvent<HTMLElement>) => void;
  onEnter: (item: MenuItem, element: HTMLElement) => void;
}

const isSameItem = (item: MenuItem, other: MenuItem | undefined) =>
  item === other || (item.id !== undefined && item.id === other?.id);

function Standalone({ row, slider }: { row: StandaloneRow; slider: ReactNode }) {
  if ("separator" in row) return <hr className="menu-separator" />;
  if ("heading" in row) return <MenuHeading row={row} />;
  if ("emptyText" in row) return <div className="menu-empty">{row.emptyText}</div>;
  if ("segmented" in row) return <MenuSegmented row={row.segmented} />;
  if ("slider" in row) return slider;
  return <MenuInfo row={row} />;
}

function RowList({
  rows,
  openItem,
  inSwitcher,
  groupRole,
  slider,
  onChoose,
  onEnter,
}: MenuRowsProps) {
  return groupRows(rows).map((group, index) =>
    Array.isArray(group) ? (
      // oxlint-disable-next-line react/no-array-index-key -- rows have no other name, and no state
      <div key={index} className="menu-group" role={groupRole}>
        {group.map((item: MenuItem, position) => (
          <MenuItemView
            key={item.id ?? position}
            item={item}
            isOpen={isSameItem(item, openItem)}
            inSwitcher={inSwitcher}
            onChoose={onChoose}
            onEnter={onEnter}
          />
        ))}
      </div>
    ) : (
      // oxlint-disable-next-line react/no-array-index-key -- as above
      <Fragment key={index}>
        <Standalone row={group as StandaloneRow} slider={slider} />
      </Fragment>
    ),
  );
}

/** The rows of a menu or submenu. */
export function MenuRows(props: MenuRowsProps) {
  const split = splitFixedRows(props.rows);
  if (!split) return <RowList {...props} />;
  return (
    <>
      <div className="menu-scroll">
        <RowList {...props} rows={split.scrolling} />
      </div>
      <div className="menu-fixed">
        <RowList {...props} rows={split.fixed} />
      </div>
    </>
  );
}
