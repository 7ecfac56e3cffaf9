import { useLayoutEffect, useRef } from "react";
import { Icon } from "../../kit/icons/icon.tsx";
import { useTranslation } from "../../store/language.tsx";
import { type PaletteRow, rowKey, SearchResultRow } from "./result-rows.tsx";

const groupTitles: Readonly<Record<PaletteRow["section"], string>> = {
  actions: "search.quickActions",
  settings: "settings.title",
  mcp: "settings.mcp",
  skills: "settings.skills",
  plugins: "settings.plugins",
  mates: "assistants.title",
  schedules: "schedule.title",
  chats: "search.chat",
  attachment: "search.attachment",
  project: "shell.projects",
};

interface PaletteListProps {
  rows: readonly PaletteRow[];
  /** The place of the active row. */
  active: number;
  query: string;
  /** The program is looking. */
  isLoading: boolean;
  hasFailed: boolean;
  /** There is more than the rows show. */
  hasMore: boolean;
  onPoint: (index: number) => void;
  onChoose: (row: PaletteRow) => void;
  onMore: () => void;
  onRetry: () => void;
}

/** Rows that follow each other in one section, each with its place. */
function groupsOf(rows: readonly PaletteRow[]) {
  const groups: { section: PaletteRow["section"]; places: number[] }[] = [];
  for (const [place, { section }] of rows.entries()) {
    const last = groups.at(-1);
    if (last?.section === section) last.places.push(place);
    else groups.push({ section, places: [place] });
  }
  return groups;
}

export function PaletteList(props: PaletteListProps) {
  const { rows, active, query, isLoading, hasMore, onPoint, onChoose, onMore } = props;
  const { t } = useTranslation();
  const list = useRef<HTMLDivElement>(null);
  useLayoutEffect(() => {
    const row = list.current?.querySelector(`#search-result-${active}`);
    row?.scrollIntoView({ block: "nearest" });
  }, [active]);

  return (
    <div ref={list} className="workspace-search-results">
      <div
        id="searchResults"
        // oxlint-disable-next-line jsx-a11y/prefer-tag-over-role -- its rows are more than texts
        role="listbox"
        aria-label={t("search.results")}
        aria-busy={isLoading}
      >
        {groupsOf(rows).map(({ section, places }) => (
          // oxlint-disable-next-line jsx-a11y/prefer-tag-over-role -- a field set can't be in a list
          <div key={`${section}:${places[0]}`} role="group" aria-label={t(groupTitles[section])}>
            <div className="search-group" aria-hidden="true">
              {t(groupTitles[section])}
            </div>
            {places.map((place) => {
              const row = rows[place];
              return (
                row && (
                  <SearchResultRow
                    key={rowKey(row)}
                    row={row}
                    index={place}
                    query={query}
                    isActive={place === active}
                    onPoint={() => onPoint(place)}
                    onChoose={() => onChoose(row)}
                  />
                )
              );
            })}
          </div>
        ))}
      </div>
      {rows.length === 0 && <Nothing {...props} />}
      {hasMore && (
        <button type="button" className="button text" disabled={isLoading} onClick={onMore}>
          {t(isLoading ? "search.searching" : "search.more")}
        </button>
      )}
    </div>
  );
}

/** Why there is no row. */
function Nothing({ isLoading, hasFailed, onRetry }: PaletteListProps) {
  const { t } = useTranslation();
  if (isLoading) return <output className="search-state">{t("search.searching")}</output>;
  if (hasFailed) {
    return (
      <p className="search-state" role="alert">
        {t("search.failed")}
        <button type="button" className="button text" onClick={onRetry}>
          {t("search.retry")}
        </button>
      </p>
    );
  }
  return (
    <output className="search-state">
      <Icon name="search" />
      <strong>{t("search.noResults")}</strong>
      <span>{t("search.tryAnother")}</span>
    </output>
  );
}
