import { useEffect, useRef } from "react";
import type { KeyboardEvent } from "react";
import { IconButton } from "../../../kit/icon-button.tsx";
import { Icon } from "../../../kit/icons/icon.tsx";
import { useTranslation } from "../../../store/language.tsx";
import { useAssistantConversation } from "../conversation-context.ts";

const filters = [
  ["all", "assistants.im.searchFilterAll"],
  ["pinned", "assistants.im.pinned"],
  ["media", "assistants.im.searchFilterMedia"],
] as const;

export function AssistantSearchBar() {
  return useAssistantConversation().searchOpen && <OpenSearch />;
}

/** What is sought, where, and the way from match to match. */
function OpenSearch() {
  const { t } = useTranslation();
  const search = useAssistantConversation();
  const { searchQuery, searchFilter, searchMatches, nextSearchMatch, prevSearchMatch } = search;
  const field = useRef<HTMLInputElement>(null);
  useEffect(() => {
    const frame = requestAnimationFrame(() => field.current?.focus());
    return () => cancelAnimationFrame(frame);
  }, []);

  const onKeyDown = (event: KeyboardEvent) => {
    if (event.nativeEvent.isComposing) return;
    if (event.key === "Escape") search.setSearchOpen(false);
    else if (event.key !== "Enter") return;
    else if (event.shiftKey) prevSearchMatch();
    else nextSearchMatch();
    event.preventDefault();
    event.stopPropagation();
  };

  const count = searchMatches.size;
  const isSearch = searchQuery.trim() !== "" || searchFilter !== "all";
  const place =
    count > 0 ? `${search.searchIndex + 1} / ${count}` : t("assistants.im.searchNoMatches");
  return (
    <search className="im-search">
      <Icon name="search" />
      <input
        ref={field}
        value={searchQuery}
        aria-label={t("assistants.im.searchPlaceholder")}
        placeholder={t("assistants.im.searchPlaceholder")}
        onChange={({ target }) => search.setSearchQuery(target.value)}
        onKeyDown={onKeyDown}
      />
      <output>{isSearch && place}</output>
      <div className="segmented" role="tablist" aria-label={t("assistants.im.searchChat")}>
        {filters.map(([filter, label]) => (
          <button
            key={filter}
            type="button"
            role="tab"
            aria-selected={filter === searchFilter}
            onClick={() => search.setSearchFilter(filter)}
          >
            {t(label)}
          </button>
        ))}
      </div>
      <IconButton
        icon="chevronUp"
        label={t("browser.findPrev")}
        disabled={count === 0}
        onClick={prevSearchMatch}
      />
      <IconButton
        icon="chevronDown"
        label={t("browser.findNext")}
        disabled={count === 0}
        onClick={nextSearchMatch}
      />
      <IconButton icon="x" label={t("common.close")} onClick={() => search.setSearchOpen(false)} />
    </search>
  );
}
