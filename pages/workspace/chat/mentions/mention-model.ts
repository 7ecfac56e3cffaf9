import type { Translate } from "@zundra/localization/strings";
import { timeValue } from "@zundra/protocol/chat-list";
import { parseLineQuery, rankPathMatch } from "@zundra/protocol/mentions";
import type { PersonalBot } from "@zundra/protocol/records/assistants";
import type { ContextCandidate } from "@zundra/protocol/records/files";
import type { ProjectRecord } from "@zundra/protocol/records/projects";
import { useMemo } from "react";
import type { DeviceRow } from "../../facts/devices/device-rows.ts";
import { formatRelativeTime } from "../../kit/time/relative-time.ts";
import { useTranslation } from "../../store/language.tsx";
import type { ChatRow } from "../../store/snapshot.ts";
import type { MentionItem, MentionModel, MentionSection, MentionTabId } from "./mention-items.ts";
import {
  byPlace,
  mentionedDevices,
  mentionedFiles,
  type MentionedFiles,
  mentionedMates,
  mentionedPlaces,
  type MentionedPlaces,
  newestFirst,
} from "./mention-lists.ts";
import type { ChangedFileEntry } from "./recent-changed-files.ts";

export interface MentionInput {
  /** What is typed behind the "@"; null while no mention is. */
  mentionQuery: string | null;
  selectedTab: MentionTabId;
  /** Which projects the user has opened or closed. */
  projectExpandOverrides?: ReadonlyMap<string, boolean>;
  currentChatId: string | null | undefined;
  chats: readonly ChatRow[];
  /** Assistants that can be addressed; absent where none can. */
  mates?: readonly PersonalBot[] | undefined;
  projects: readonly ProjectRecord[];
  /** Those of the account; absent where it has none but this. */
  devices?: readonly DeviceRow[] | undefined;
  /** What the program has found for the query. */
  mentionFiles: readonly ContextCandidate[];
  /** What was made or changed in the chat. */
  chatCanvasFiles: readonly Pick<ChangedFileEntry, "id" | "label" | "path" | "detail">[];
  /** The chat's folder. */
  activeCwd?: string | null | undefined;
  now?: number;
}

/** Milliseconds in which something counts as recent. */
const recentWindow = 14 * 24 * 60 * 60_000;
const mostRecent = 8;
const mostRecentFiles = 6;
const mostMatches = 14;
const openedByItself = 5;

interface Lists extends MentionedPlaces, MentionedFiles {
  mates: readonly MentionItem[];
  devices: readonly MentionItem[];
}

/** Words before a colon that say what is looked for. */
const categories: readonly [RegExp, MentionTabId][] = [
  [/^(?:files|folders)$/i, "files"],
  [/^(?:mates?|assistants?)$/i, "mates"],
  [/^(?:projects?|devices?)$/i, "projects"],
  [/^(?:chats?|conversation)$/i, "chats"],
];

interface Query {
  tab: MentionTabId | undefined;
  /** In lower case; "" when only a tab is chosen. */
  text: string;
  kind: "skill" | "agent" | undefined;
}

function readQuery(typed: string): Query {
  const [, category = "", rest = ""] = /^([a-z]+):([^]*)$/i.exec(typed) ?? [];
  const tab = categories.find(([pattern]) => pattern.test(category))?.[1];
  const [, kind] = /^(skill|agent)s?$/i.exec(category) ?? [];
  const { query } = parseLineQuery(tab || kind ? rest : typed);
  const text = query.trim().toLocaleLowerCase();
  return { tab, text, kind: kind?.toLowerCase() as Query["kind"] };
}

/** Lower is better; a match in what surrounds an item counts less than one in its own name. */
function rankOf(
  { kind, label, detail, path, projectName, bot }: MentionItem,
  text: string,
): number {
  const around = {
    assistant: bot && rankPathMatch(bot.slug, text) + 1,
    conversation: projectName && rankPathMatch(projectName, text) + 4,
    project: path && rankPathMatch(path, text) + 3,
    file: detail && rankPathMatch(detail, text) + 2,
  };
  const outer = kind in around ? around[kind as keyof typeof around] : undefined;
  return Math.min(rankPathMatch(label, text), outer || Infinity);
}

function matches(pool: readonly MentionItem[], text: string): MentionItem[] {
  return pool
    .map((item) => ({ item, rank: text ? rankOf(item, text) : 0 }))
    .filter(({ rank }) => rank < Infinity)
    .toSorted((a, b) => a.rank - b.rank || newestFirst(a.item, b.item))
    .slice(0, mostMatches)
    .map(({ item }) => item);
}

function searched(lists: Lists, tab: MentionTabId): readonly MentionItem[] {
  const { mates, devices, conversations, projects, artifacts, files } = lists;
  if (tab === "mates") return mates;
  if (tab === "files") return [...artifacts, ...files];
  if (tab === "chats") return conversations;
  if (tab === "projects") {
    return [...devices, ...projects, ...conversations.filter((item) => item.projectId)];
  }
  return [...mates, ...devices, ...projects, ...conversations, ...artifacts, ...files];
}

function recentSections(lists: Lists, now: number, t: Translate): MentionSection[] {
  const all = [...lists.mates, ...lists.projects, ...lists.conversations].toSorted(newestFirst);
  const fresh = all.filter(({ updatedAt }) => now - timeValue(updatedAt) <= recentWindow);
  const recent = (fresh.length >= 3 ? fresh : all).slice(0, mostRecent);
  const files = [...lists.artifacts, ...lists.files.toSorted(byPlace)].slice(0, mostRecentFiles);
  const label = recent.length > 0 ? t("composer.attachFiles") : undefined;
  return [
    { key: "recent", items: recent },
    { key: "recent-files", label, items: files },
  ];
}

function fileSections({ artifacts, files }: Lists, t: Translate): MentionSection[] {
  const placed = files.toSorted(byPlace).slice(0, 20);
  const hasBoth = artifacts.length > 0 && placed.length > 0;
  return [
    {
      key: "chat-artifacts",
      label: hasBoth ? t("canvas.title") : undefined,
      items: artifacts.slice(0, hasBoth ? 12 : 16),
    },
    {
      key: hasBoth ? "workspace-files" : "files",
      label: hasBoth ? t("canvas.workspaceFiles") : undefined,
      items: placed,
    },
  ];
}

/** The projects, each with its chats below it where it is open, and the devices that have them. */
function projectRows(
  { projects, byProject, devices }: Lists,
  overrides: ReadonlyMap<string, boolean> | undefined,
  t: Translate,
) {
  const expandedProjectIds = new Set<string>();
  let opened = 0;
  const items = projects.slice(0, 24).flatMap((project): MentionItem[] => {
    const own = byProject.get(project.id) ?? [];
    const chosen = overrides?.get(project.id);
    const expanded = own.length > 0 && (chosen ?? opened < openedByItself);
    if (!expanded) return [{ ...project, expanded }];
    if (chosen === undefined) opened += 1;
    expandedProjectIds.add(project.id);
    const nested = own.slice(0, 8).map((item) => ({ ...item, nestedUnderProjectId: project.id }));
    return [{ ...project, expanded }, ...nested];
  });
  const sections: MentionSection[] = [
    { key: "projects", items },
    { key: "devices", label: t("devices.other"), items: [...devices] },
  ];
  return { expandedProjectIds, sections };
}

type Rows = Pick<MentionModel, "sections"> & Partial<Pick<MentionModel, "expandedProjectIds">>;

function rowsFor(tab: MentionTabId, lists: Lists, input: MentionInput, t: Translate): Rows {
  if (tab === "projects") return projectRows(lists, input.projectExpandOverrides, t);
  if (tab === "mates") return { sections: [{ key: tab, items: lists.mates.slice(0, 20) }] };
  if (tab === "files") return { sections: fileSections(lists, t) };
  if (tab === "recent") return { sections: recentSections(lists, input.now ?? Date.now(), t) };
  const alone = lists.conversations.filter(({ projectId }) => !projectId).slice(0, 20);
  return { sections: [{ key: "standalone-chats", items: alone }] };
}

function tabsOf(
  { hasMates, hasFiles }: Record<`has${string}`, boolean>,
  t: Translate,
): MentionModel["tabs"] {
  return [
    { id: "recent", label: t("mentions.recent") },
    ...(hasMates ? [{ id: "mates" as const, label: t("assistants.title") }] : []),
    { id: "projects", label: t("shell.projects") },
    { id: "chats", label: t("sidebar.chats") },
    ...(hasFiles ? [{ id: "files" as const, label: t("composer.attachFiles") }] : []),
  ];
}

/** Skills and helpers show only when they are asked for. */
const isOrdinary = ({ kind }: MentionItem) => kind !== "skill" && kind !== "agent";

const noPlaces: MentionedPlaces = { conversations: [], projects: [], byProject: new Map() };

/** What the list of mentions shows for what is typed behind the "@". */
export function mentionModel(
  input: MentionInput,
  places: MentionedPlaces,
  t: Translate,
): MentionModel {
  const { mentionQuery, selectedTab, activeCwd, now } = input;
  const { artifacts, files } = mentionedFiles(input.chatCanvasFiles, input.mentionFiles);
  const hasFiles = !!activeCwd || artifacts.length > 0 || files.length > 0;
  const tabs = tabsOf({ hasMates: (input.mates ?? []).length > 0, hasFiles }, t);
  const closed = { tabs, activeTab: "recent", expandedProjectIds: new Set<string>() } as const;
  if (mentionQuery === null) return { ...closed, sections: [], items: [], hasQuery: false };

  const query = readQuery(mentionQuery);
  const wanted = query.kind ? "recent" : (query.tab ?? selectedTab);
  const activeTab = tabs.some(({ id }) => id === wanted) ? wanted : "recent";
  const isOfKind = ({ kind }: MentionItem) => kind === query.kind;
  const mates = mentionedMates(input.mates ?? [], input.chats);
  const devices = mentionedDevices(input.devices ?? [], t);
  const lists = { ...places, mates, devices, artifacts, files: files.filter(isOrdinary) };

  const pool = query.kind ? files.filter(isOfKind) : searched(lists, activeTab);
  const found = { key: "matches", label: t("mentions.matches"), items: [] as MentionItem[] };
  const isSearch = query.text !== "" || query.kind !== undefined;
  if (isSearch) found.items = matches(pool, query.text);
  const rows: Rows = isSearch ? { sections: [found] } : rowsFor(activeTab, lists, input, t);

  const told = (item: MentionItem): MentionItem => ({
    ...item,
    label: item.label || t("sidebar.newChat"),
    timeLabel: formatRelativeTime(item.updatedAt, now),
  });
  const sections = rows.sections
    .filter(({ items }) => items.length > 0)
    .map((section) => ({ ...section, items: section.items.map(told) }));
  const items = sections.flatMap((section) => section.items);
  return { ...closed, ...rows, activeTab, sections, items, hasQuery: query.text !== "" };
}

export function useMentionModel(input: MentionInput): MentionModel {
  const { t } = useTranslation();
  const { chats, projects, currentChatId } = input;
  const isOpen = input.mentionQuery !== null;
  // Thousands of chats are looked through once for a mention, not at each of its letters.
  const places = useMemo(
    () => (isOpen ? mentionedPlaces(chats, projects, currentChatId) : noPlaces),
    [isOpen, chats, projects, currentChatId],
  );
  return mentionModel(input, places, t);
}
