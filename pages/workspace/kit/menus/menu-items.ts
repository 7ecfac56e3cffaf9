import type { IconName } from "../../facts/icons/icon-drawings.ts";

export interface MenuPoint {
  x: number;
  y: number;
}

/** A function is asked again at every drawing, so that the menu shows what is true by then. */
export type MenuItems = readonly MenuRow[] | (() => readonly MenuRow[]);

export interface Submenu {
  title: string;
  items: MenuItems;
  status?: string | undefined;
  statusLabel?: string | undefined;
}

/** A row that can be chosen. */
export interface MenuItem {
  id?: string | undefined;
  label?: string | undefined;
  /** Its tooltip. */
  title?: string | undefined;
  description?: string | undefined;
  /** The description may take several lines. */
  stackedDescription?: boolean | undefined;
  icon?: IconName | undefined;
  /** An agent, shown with its mark. */
  brand?: string | undefined;
  /** A file, shown with the icon of its kind. */
  filePath?: string | undefined;
  webSource?: { url: string; label?: string; chatId?: string } | undefined;
  tone?: string | undefined;
  badge?: string | undefined;
  shortcut?: string | undefined;
  statusDot?: string | undefined;
  statusLabel?: string | undefined;
  statusTag?: string | undefined;
  /** There is something new behind it; the text says so to those who don't see the dot. */
  unseenLabel?: string | undefined;
  indent?: boolean | undefined;
  /** Present: the item is one of a choice. */
  checked?: boolean | undefined;
  /** What is chosen lies in the submenu. */
  activeChild?: boolean | undefined;
  submenu?: Submenu | undefined;
  disabled?: boolean | undefined;
  /** A long label keeps its end, where file names differ. */
  middleTruncate?: boolean | undefined;
  keepOpen?: boolean | undefined;
  action?: (() => unknown) | undefined;
}

export interface Choice {
  value: string;
  label: string;
}

/** Tabs above a list. */
export interface SegmentedRow {
  label: string;
  value: string;
  options: readonly (Choice & { count?: number })[];
  onChange: (value: string) => void;
  summary?: { added: number; removed: number } | undefined;
  subfilter?:
    | {
        label: string;
        value: string;
        options: readonly Choice[];
        onChange: (value: string) => void;
      }
    | undefined;
}

export interface SliderModel {
  label: string;
  value: string;
  /** From the least to the most. */
  options: readonly Choice[];
  defaultValue?: string | undefined;
  onChange: (value: string) => unknown;
  autoToggle?:
    | { checked: boolean; label: string; tooltip?: string; onToggle: (checked: boolean) => unknown }
    | undefined;
}

export interface HeadingRow {
  heading: string;
  headingIcon?: IconName | undefined;
  headingStatus?: "online" | "offline" | undefined;
  headingStatusLabel?: string | undefined;
}

/** A row that only tells something. */
export interface InfoRow {
  info: true;
  brand?: string | undefined;
  icon?: IconName | undefined;
  label: string;
  description?: string | undefined;
  badge?: string | undefined;
}

/** A row that stands by itself; the field that makes it one tells which. */
export type StandaloneRow =
  | { separator: true }
  | HeadingRow
  | { emptyText: string }
  | { segmented: SegmentedRow }
  | { slider: SliderModel }
  | InfoRow;

export type MenuRow = MenuItem | StandaloneRow;

const standaloneFields = ["separator", "heading", "emptyText", "segmented", "slider", "info"];

export const isItem = (row: MenuRow): row is MenuItem =>
  !standaloneFields.some((field) => field in row);

export const rowsOf = (items: MenuItems): readonly MenuRow[] =>
  typeof items === "function" ? items() : items;

export const sliderOf = (rows: readonly MenuRow[]): SliderModel | undefined =>
  rows.find((row): row is { slider: SliderModel } => "slider" in row)?.slider;

/** Items that follow each other belong together; every other row stands alone. */
export function groupRows(rows: readonly MenuRow[]): (readonly MenuItem[] | StandaloneRow)[] {
  const groups: (MenuItem[] | StandaloneRow)[] = [];
  for (const row of rows) {
    const last = groups.at(-1);
    if (!isItem(row)) groups.push(row);
    else if (Array.isArray(last)) last.push(row);
    else groups.push([row]);
  }
  return groups;
}

const newProjectIds = [
  "project:new",
  "project:none",
  "project:new-cloud",
  "project:new-local",
  "project:new-git",
];

export const isProjectMenu = (rows: readonly MenuRow[]): boolean =>
  rows.some((row) => isItem(row) && newProjectIds.includes(row.id ?? ""));

/**
 * In a list of projects the way to a new one stays in sight: only what comes before the first
 * separator scrolls.
 */
export function splitFixedRows(
  rows: readonly MenuRow[],
): { scrolling: readonly MenuRow[]; fixed: readonly MenuRow[] } | undefined {
  const hasNew = rows.some((row) => isItem(row) && row.id === "project:new");
  const separator = rows.findIndex((row) => "separator" in row);
  if (!hasNew || separator < 0) return undefined;
  return { scrolling: rows.slice(0, separator), fixed: rows.slice(separator) };
}

/** A long label in two parts, of which the second is always shown. */
export function splitLabel(label: string): { head: string; tail: string } | undefined {
  // By whole characters: half of one would show as a box.
  const characters = Array.from(label);
  if (characters.length <= 22) return undefined;
  const kept = Math.min(14, Math.max(10, Math.floor(0.38 * characters.length)));
  return { head: characters.slice(0, -kept).join(""), tail: characters.slice(-kept).join("") };
}

/** The parts of a badge such as "+12 -3"; nothing for any other text. */
export function diffParts(badge: string): string[] | undefined {
  return /^[+-]\d+(?:\s+[+-]\d+)?$/.test(badge) ? badge.split(/\s+/) : undefined;
}

export const hasCjkIdeographs = (text: string): boolean =>
  /[\u3400-\u9fff\uf900-\ufaff]/.test(text);
