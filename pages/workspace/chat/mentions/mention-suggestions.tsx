import { useLayoutEffect, useRef } from "react";
import type { MouseEvent } from "react";
import { useTranslation } from "../../store/language.tsx";
import type { MentionItem, MentionModel, MentionSection, MentionTabId } from "./mention-items.ts";
import { MentionRow } from "./mention-row.tsx";
import "./composer-suggest.css";

export interface MentionSuggestionsProps {
  model: MentionModel;
  /** The place of the active row in `model.items`. */
  activeIndex: number;
  /** Each higher number brings the active row into view. */
  scrollTrigger?: number;
  loading?: boolean;
  error?: string;
  /** There was more to find than is shown. */
  partial?: boolean;
  onSelectTab: (tab: MentionTabId) => void;
  onToggleProject: (projectId: string, isExpanded: boolean) => void;
  onBrowseFolder?: (item: MentionItem) => void;
  onHoverIndex: (index: number) => void;
  onPick: (item: MentionItem) => void;
}

/** The text field keeps the focus, whatever is pressed here. */
const keepFocus = (event: MouseEvent) => event.preventDefault();

/** What a mention can stand for, above the text field in which it is typed. */
export function MentionSuggestions(props: MentionSuggestionsProps) {
  const { model, scrollTrigger = 0 } = props;
  const { t } = useTranslation();
  const list = useRef<HTMLDivElement>(null);

  useLayoutEffect(() => {
    if (scrollTrigger === 0) return;
    list.current?.querySelector("[aria-selected=true]")?.scrollIntoView({ block: "nearest" });
  }, [scrollTrigger]);

  return (
    <div
      className="composer-suggest"
      data-suggest-mode="mention"
      role="presentation"
      onMouseDown={keepFocus}
    >
      <Tabs model={model} onSelect={props.onSelectTab} />
      <div
        ref={list}
        id="composer-context-options"
        className="suggest-list"
        // oxlint-disable-next-line jsx-a11y/prefer-tag-over-role -- its rows are more than texts
        role="listbox"
        // For who scrolls with keys alone; in the text field, Tab takes the active row.
        tabIndex={0}
        aria-label={t("composer.files")}
      >
        {model.sections.map((section) => (
          <Section key={section.key} section={section} props={props} />
        ))}
      </div>
      <State {...props} />
    </div>
  );
}

interface TabsProps {
  model: MentionModel;
  onSelect: (tab: MentionTabId) => void;
}

/** The arrow keys of the text field change them, too. */
function Tabs({ model: { tabs, activeTab }, onSelect }: TabsProps) {
  return (
    <div className="suggest-tabs" role="tablist">
      {tabs.map(({ id, label }) => (
        <button
          key={id}
          type="button"
          role="tab"
          className="chip-button"
          aria-selected={id === activeTab}
          tabIndex={-1}
          onMouseDown={() => onSelect(id)}
        >
          <span>{label}</span>
        </button>
      ))}
    </div>
  );
}

interface SectionProps {
  section: MentionSection;
  props: MentionSuggestionsProps;
}

function Section({ section, props }: SectionProps) {
  const { model, activeIndex } = props;
  const { key, label, items } = section;
  const inTree = key === "projects" && items.some(({ chatCount }) => chatCount);
  return (
    // oxlint-disable-next-line jsx-a11y/prefer-tag-over-role -- a field set can't be in a list
    <div className="suggest-section" role="group" aria-label={label}>
      {label && (
        <div className="suggest-heading" aria-hidden="true">
          {label}
        </div>
      )}
      {items.map((item) => {
        const index = model.items.indexOf(item);
        return (
          <MentionRow
            {...props}
            key={`${item.kind}:${item.id}`}
            item={item}
            index={index}
            tab={model.activeTab}
            isActive={index === activeIndex}
            inTree={inTree}
          />
        );
      })}
    </div>
  );
}

/** What is to be said of the list itself. */
function State({ model, loading, error, partial }: MentionSuggestionsProps) {
  const { t } = useTranslation();
  const isEmpty = model.items.length === 0;
  const canRefine = partial && (model.hasQuery || model.activeTab === "files");
  return (
    <>
      {loading ? (
        <output className="suggest-state">
          <span className="spinner" />
          {t("mentions.searching")}
        </output>
      ) : error ? (
        <p className="suggest-state" role="alert">
          {error}
        </p>
      ) : (
        isEmpty && <p className="suggest-state">{t("mentions.noMatches")}</p>
      )}
      {canRefine && <p className="suggest-state">{t("mentions.refine")}</p>}
    </>
  );
}
