import { agentList, agentNameFor } from "@zundra/protocol/agents";
import type { SearchReply } from "@zundra/protocol/records/search";
import { useEffect, useId, useMemo, useRef, useState } from "react";
import type { KeyboardEvent } from "react";
import { useAssistants } from "../../kit/assistants/assistants-context.ts";
import { Dialog } from "../../kit/dialog.tsx";
import { IconButton } from "../../kit/icon-button.tsx";
import { Icon } from "../../kit/icons/icon.tsx";
import { useWorkspaceMenus } from "../../menus/use-workspace-menus.ts";
import { useExtensionsInventory } from "../../settings/tools/use-extensions-inventory.ts";
import { useTranslation } from "../../store/language.tsx";
import { useWorkspace, useWorkspaceValue } from "../../store/workspace-context.tsx";
import {
  extensionEntries,
  type PaletteEntry,
  paletteActions,
  scheduleEntries,
  settingsEntries,
} from "./palette-entries.ts";
import { mateEntries } from "./mate-entries.tsx";
import { PaletteList } from "./palette-list.tsx";
import {
  categories,
  type Category,
  entriesIn,
  isLocalCategory,
  matchingEntries,
  paletteRows,
} from "./palette-rows.ts";
import type { PaletteRow } from "./result-rows.tsx";
import { useSearch } from "./use-search.ts";
import "./search.css";

const longestQuery = 512;

const categoryTitles: Readonly<Record<Category, string>> = {
  all: "search.all",
  chats: "search.chat",
  project: "shell.projects",
  mates: "assistants.title",
  attachment: "search.attachment",
  schedules: "schedule.title",
  actions: "search.actions",
};

/** What is asked for, and which page of it. */
interface Wish {
  text: string;
  category: Category;
  agent?: string | undefined;
  includeArchived: boolean;
  offset: number;
  attempt: number;
}

interface PartProps {
  wish: Wish;
  change: (changes: Partial<Wish>) => void;
}

function countOf(
  category: Category,
  reply: SearchReply | undefined,
  entries: readonly PaletteEntry[],
): number {
  if (isLocalCategory(category)) return entriesIn(category, entries).length;
  if (!reply || category === "all") return 0;
  const { chat, message, attachment, project } = reply.counts;
  return { chats: chat + message, attachment, project }[category];
}

interface TabsProps extends PartProps {
  reply: SearchReply | undefined;
  entries: readonly PaletteEntry[];
}

function Tabs({ wish, change, reply, entries }: TabsProps) {
  const { t } = useTranslation();
  const hasSchedules = useWorkspaceValue(({ schedules }) => schedules.length > 0);
  const { loadedUid } = useAssistants();
  const offered = categories.filter(
    (category) =>
      (category !== "schedules" || hasSchedules) && (category !== "mates" || loadedUid !== null),
  );
  return (
    <div className="search-tabs" role="toolbar" aria-label={t("search.filters")}>
      {offered.map((category) => {
        const count = wish.text.trim() ? countOf(category, reply, entries) : 0;
        return (
          <button
            key={category}
            type="button"
            className="chip-button"
            aria-pressed={category === wish.category}
            onClick={() => change({ category })}
          >
            {t(categoryTitles[category])}
            {count > 0 && <span>{count}</span>}
          </button>
        );
      })}
    </div>
  );
}

function Footer({ wish, change, reply }: PartProps & { reply: SearchReply | undefined }) {
  const { t } = useTranslation();
  const { category, text, agent, includeArchived } = wish;
  const ids = [undefined, ...agentList.map(({ id }) => id)];
  const nextAgent = ids[(ids.findIndex((id) => id === agent) + 1) % ids.length];
  const missing = reply?.incomplete ?? 0;
  return (
    <footer className="search-footer">
      <span>↑↓ {t("search.navigate")}</span>
      <span>⏎ {t("search.open")}</span>
      {!isLocalCategory(category) && (
        <>
          {missing > 0 && <span>{t("search.incomplete", { count: missing })}</span>}
          <span className="search-footer-filters">
            {!text.trim() && (
              <button
                type="button"
                className="chip-button"
                data-tooltip={t("search.archived")}
                aria-pressed={includeArchived}
                onClick={() => change({ includeArchived: !includeArchived })}
              >
                {t("search.archivedShort")}
              </button>
            )}
            <button
              type="button"
              className="chip-button"
              data-tooltip={t("search.agent")}
              aria-pressed={agent !== undefined}
              onClick={() => change({ agent: nextAgent })}
            >
              {agent ? agentNameFor(agent) : t("search.allAgents")}
            </button>
          </span>
        </>
      )}
    </footer>
  );
}

/** Finds chats, messages, files and projects, and does whatever the program can do. */
export function WorkspaceSearchPalette({ close }: { close: () => void }) {
  const { store } = useWorkspace();
  const { t } = useTranslation();
  const menus = useWorkspaceMenus();
  const title = useId();
  const field = useRef<HTMLInputElement>(null);
  const [wish, setWish] = useState<Wish>(() => {
    const text = store.getSnapshot().search;
    return { text, category: "all", includeArchived: false, offset: 0, attempt: 0 };
  });
  const [active, setActive] = useState(0);
  /** Enter was pressed before it was known what there is to choose from. */
  const isEntered = useRef(false);

  const { text, category, agent, includeArchived, offset, attempt } = wish;
  const question = {
    text,
    // Whoever looks for a word wants to find it.
    includeArchived: includeArchived || text.trim() !== "",
    kind: category === "all" || isLocalCategory(category) ? undefined : category,
    agent,
  };
  const { reply, isCurrent, isLoading, hasFailed } = useSearch(question, offset, attempt);
  const current = isCurrent ? reply : undefined;

  const extensions = useExtensionsInventory();
  const assistants = useAssistants();
  const withArchived = question.includeArchived;
  const all = useMemo(() => {
    const tools = { store, menus, t, close };
    return [
      ...mateEntries({ assistants, includeArchived: withArchived, t, close }),
      ...scheduleEntries(tools),
      ...paletteActions(tools),
      ...settingsEntries(tools),
      ...extensionEntries(extensions, tools),
    ];
  }, [store, menus, t, close, extensions, assistants, withArchived]);
  const entries = matchingEntries(all, text);
  const rows = paletteRows({ category, query: text, entries, reply, isCurrent });
  const place = Math.max(0, Math.min(active, rows.length - 1));
  const isLocal = isLocalCategory(category);
  // The first results may be none, and others follow.
  const isSettled = isLocal || hasFailed || (isCurrent && (rows.length > 0 || !isLoading));

  const choose = (row: PaletteRow | undefined) => {
    if (!row) return;
    if ("entry" in row) row.entry.run();
    else void store.chats.openSearchResult(row.result);
  };
  useEffect(() => {
    if (!isEntered.current || !isSettled) return;
    isEntered.current = false;
    choose(rows[place]);
  });

  const change = (changes: Partial<Wish>) => {
    setWish({ ...wish, offset: 0, ...changes });
    if (!changes.offset) setActive(0);
    isEntered.current = false;
    field.current?.focus({ preventScroll: true });
  };
  const onKeyDown = (event: KeyboardEvent) => {
    if (event.nativeEvent.isComposing) return;
    const { key } = event;
    const step = { ArrowDown: 1, ArrowUp: -1 }[key];
    if (step) setActive(rows.length > 0 ? (place + step + rows.length) % rows.length : 0);
    else if (key !== "Enter") return;
    else if (isSettled || active > 0) choose(rows[place]);
    else isEntered.current = true;
    event.preventDefault();
  };

  return (
    <Dialog
      className="workspace-search"
      overlayClassName="search-overlay"
      labelledBy={title}
      onClose={close}
    >
      <h2 id={title} className="visually-hidden">
        {t("search.title")}
      </h2>
      <div className="search-input-row">
        <Icon name="search" />
        <input
          ref={field}
          id="chatSearch"
          data-autofocus
          role="combobox"
          aria-autocomplete="list"
          aria-expanded="true"
          aria-controls="searchResults"
          aria-activedescendant={rows.length > 0 ? `search-result-${place}` : undefined}
          aria-label={t("search.title")}
          placeholder={t("search.placeholder")}
          autoComplete="off"
          spellCheck={false}
          maxLength={longestQuery}
          // Without a text it would run left to right in every language.
          dir={text ? "auto" : undefined}
          value={text}
          onChange={(event) => change({ text: event.currentTarget.value })}
          onKeyDown={onKeyDown}
        />
        {text ? (
          <IconButton icon="x" label={t("search.clear")} onClick={() => change({ text: "" })} />
        ) : (
          <button
            type="button"
            className="search-escape"
            aria-label={t("common.close")}
            onClick={close}
          >
            <kbd>Esc</kbd>
          </button>
        )}
      </div>
      <Tabs wish={wish} change={change} reply={current} entries={entries} />
      <PaletteList
        rows={rows}
        active={place}
        query={text}
        isLoading={isLoading && !isLocal}
        hasFailed={hasFailed && !isLocal}
        hasMore={
          !isLocal && text.trim() !== "" && (current?.results.length ?? 0) < (current?.total ?? 0)
        }
        onPoint={setActive}
        onChoose={choose}
        onMore={() => change({ offset: current?.results.length ?? 0 })}
        onRetry={() => change({ attempt: attempt + 1 })}
      />
      <Footer wish={wish} change={change} reply={current} />
    </Dialog>
  );
}
