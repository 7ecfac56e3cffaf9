import type { FolderEntry } from "./messages.ts";

export type SortOrder = "name" | "newest";

/** Folders come first; numbers in names count as numbers. */
export function sortEntries(
  entries: readonly FolderEntry[],
  order: SortOrder,
  language: string,
): FolderEntry[] {
  const { compare } = new Intl.Collator(language, { numeric: true });
  return entries.toSorted(
    (a, b) =>
      Number(b.folder) - Number(a.folder) ||
      (order === "newest" ? (b.modified ?? 0) - (a.modified ?? 0) : 0) ||
      compare(a.name, b.name),
  );
}

export interface EntryFilter {
  withHidden: boolean;
  foldersOnly: boolean;
  /** All files, if absent. */
  extensions: readonly string[] | undefined;
}

export function filterEntries(
  entries: readonly FolderEntry[],
  { withHidden, foldersOnly, extensions }: EntryFilter,
): FolderEntry[] {
  const endings = extensions?.map((extension) => `.${extension.toLowerCase()}`);
  return entries.filter(({ name, folder }) => {
    if (!withHidden && name.startsWith(".")) return false;
    if (folder || foldersOnly) return folder;
    return !endings || endings.some((ending) => name.toLowerCase().endsWith(ending));
  });
}
