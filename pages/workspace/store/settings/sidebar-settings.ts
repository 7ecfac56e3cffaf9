import { defaultSidebarWidth } from "../../facts/layout-rules.ts";
import type { SidebarState } from "../snapshot.ts";
import type { StoredSettings } from "./stored-settings.ts";

const texts = (value: unknown): string[] =>
  Array.isArray(value) ? value.filter((entry) => typeof entry === "string") : [];

/** A width that the user may give the sidebar; the usual one for what is no width. */
export function clampSidebarWidth(value: unknown): number {
  const width = Number(value);
  return width > 0 ? Math.max(240, Math.min(384, Math.round(width))) : defaultSidebarWidth();
}

/** Widths that earlier versions stored by themselves. */
const formerDefaults = [256, 268];

/** The width of last time, unless nobody had chosen it. */
export function resolveStoredSidebarWidth(stored: StoredSettings): number {
  const width = Number(stored.read("sidebarWidth"));
  const isChosen = stored.read("sidebarWidthCustomV2") === true;
  const isFormerDefault = !isChosen && (width < 240 || formerDefaults.includes(width));
  return isFormerDefault ? defaultSidebarWidth() : clampSidebarWidth(width);
}

/** The settings of the sidebar that are stored under their own names. */
export const storedSidebarFields = [
  "collapsedProjects",
  "foldedSections",
  "pinnedProjects",
  "pinnedOrder",
  "pinSort",
] as const;

export function firstSidebarState(stored: StoredSettings): SidebarState {
  return {
    sidebarWidth: resolveStoredSidebarWidth(stored),
    sidebarCollapsed: stored.read("sidebarCollapsed") === true,
    collapsedProjects: texts(stored.read("collapsedProjects")),
    foldedSections: texts(stored.read("foldedSections")),
    pinnedProjects: texts(stored.read("pinnedProjects")),
    pinnedOrder: texts(stored.read("pinnedOrder")),
    pinSort: stored.read("pinSort") === "updated" ? "updated" : "manual",
    groupLimits: {},
    search: "",
    searchShown: false,
    archived: false,
    pinnedOnly: false,
    unreadOnly: false,
  };
}
