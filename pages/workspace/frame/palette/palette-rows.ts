import type { SearchReply, SearchResult } from "@zundra/protocol/records/search";
import type { PaletteEntry } from "./palette-entries.ts";
import type { PaletteRow } from "./result-rows.tsx";
import { queryTest } from "./search-terms.ts";

export const categories = [
  "all",
  "chats",
  "project",
  "mates",
  "attachment",
  "schedules",
  "actions",
] as const;
export type Category = (typeof categories)[number];

/** What needs no search: the page knows it itself. */
type LocalCategory = "actions" | "mates" | "schedules";

export const isLocalCategory = (category: Category): category is LocalCategory =>
  category === "actions" || category === "mates" || category === "schedules";

const categoryOf = ({ section }: PaletteEntry): LocalCategory =>
  section === "mates" || section === "schedules" ? section : "actions";

export const entriesIn = (
  category: LocalCategory,
  entries: readonly PaletteEntry[],
): PaletteEntry[] => entries.filter((entry) => categoryOf(entry) === category);

type Results = readonly SearchResult[];

const resultRow = (result: SearchResult): PaletteRow => {
  const { kind } = result;
  return { section: kind === "message" || kind === "chat" ? "chats" : kind, result };
};

const entryRow = (entry: PaletteEntry): PaletteRow => ({ section: entry.section, entry });

/** Together in their groups, which stand in the order of their best results. */
function grouped(rows: readonly PaletteRow[]): PaletteRow[] {
  const sections = [...new Set(rows.map(({ section }) => section))];
  return sections.flatMap((section) => rows.filter((row) => row.section === section));
}

/** What there is to go on with before anything is typed. */
function beginning(entries: readonly PaletteEntry[], results: Results): PaletteRow[] {
  const first = (kind: SearchResult["kind"], count: number) =>
    results.filter((result) => result.kind === kind).slice(0, count);
  const recent = [...first("chat", 5), ...first("attachment", 4), ...first("project", 4)];
  return [
    ...entries.filter(({ isPrimary }) => isPrimary).map(entryRow),
    ...entriesIn("mates", entries).slice(0, 3).map(entryRow),
    ...recent.map(resultRow),
    ...entriesIn("schedules", entries).slice(0, 2).map(entryRow),
  ];
}

export const matchingEntries = (
  entries: readonly PaletteEntry[],
  query: string,
): PaletteEntry[] => {
  const matches = queryTest(query);
  return entries.filter(({ title, keywords }) => matches(`${title} ${keywords}`));
};

export interface RowsInput {
  category: Category;
  query: string;
  /** Of which all match the query. */
  entries: readonly PaletteEntry[];
  reply: SearchReply | undefined;
  /** Otherwise it answers an earlier question, and what still fits stands in. */
  isCurrent: boolean;
}

export function paletteRows({
  category,
  query,
  entries,
  reply,
  isCurrent,
}: RowsInput): PaletteRow[] {
  if (isLocalCategory(category)) return entriesIn(category, entries).map(entryRow);
  const matches = queryTest(query);
  const found = (reply?.results ?? []).filter(
    (result) =>
      isCurrent ||
      (matches(`${result.title} ${result.snippet}`) &&
        (category === "all" || resultRow(result).section === category)),
  );
  if (category !== "all") return found.map(resultRow);
  if (!query.trim()) return beginning(entries, found);
  const some = (...sections: PaletteEntry["section"][]) =>
    entries.filter(({ section }) => sections.includes(section)).slice(0, 4);
  return [
    ...grouped(found.map(resultRow)),
    ...[
      ...some("mates"),
      ...some("schedules").slice(0, 3),
      ...some("actions"),
      ...some("settings"),
      ...some("mcp", "skills", "plugins"),
    ].map(entryRow),
  ];
}
