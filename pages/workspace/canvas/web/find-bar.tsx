import type { BrowserTabState } from "@zundra/protocol/records/browser";
import { useEffect, useEffectEvent, useRef, useState } from "react";
import { IconButton } from "../../kit/icon-button.tsx";
import { Icon } from "../../kit/icons/icon.tsx";
import { useTranslation } from "../../store/language.tsx";
import { useWorkspace } from "../../store/workspace-context.tsx";

interface FindBarProps {
  tab: BrowserTabState;
  /** Another one leads back to the field. */
  searches: number;
  close: () => void;
}

/** Finds words in the page. */
export function FindBar({ tab, searches, close }: FindBarProps) {
  const { browser } = useWorkspace().store;
  const { t } = useTranslation();
  const { id, find } = tab;
  const [text, setText] = useState(find?.query ?? "");
  const field = useRef<HTMLInputElement>(null);
  const begin = useEffectEvent((_search: number) => {
    field.current?.focus();
    field.current?.select();
  });
  useEffect(() => begin(searches), [searches]);
  useEffect(() => () => browser.command(id, "find-stop"), [browser, id]);

  // Escape in the page ends the search there, and what has shown it goes as well.
  const wasFinding = useRef(false);
  const isFinding = find !== undefined;
  const follow = useEffectEvent((isNow: boolean) => {
    if (wasFinding.current && !isNow && document.activeElement !== field.current) close();
    wasFinding.current = isNow;
  });
  useEffect(() => follow(isFinding), [isFinding]);

  const step = (action: "find-next" | "find-prev") => {
    if (text) browser.command(id, action, text);
  };
  const matches = find?.matches ?? 0;
  return (
    <search className="canvas-view-bar canvas-find-bar">
      <div className="canvas-bar-field">
        <Icon name="search" />
        <input
          ref={field}
          aria-label={t("browser.findInPage")}
          placeholder={t("browser.findPlaceholder")}
          spellCheck={false}
          value={text}
          onChange={({ target }) => {
            setText(target.value);
            browser.command(id, "find", target.value);
          }}
          onKeyDown={(event) => {
            if (event.nativeEvent.isComposing) return;
            if (event.key === "Enter") step(event.shiftKey ? "find-prev" : "find-next");
            else if (event.key !== "Escape") return;
            else close();
            event.preventDefault();
            event.stopPropagation();
          }}
        />
        {text && (
          <output className="canvas-find-count" data-empty={matches === 0 || undefined}>
            {matches === 0 ? "0/0" : `${find?.activeMatchOrdinal}/${matches}`}
          </output>
        )}
      </div>
      <div className="canvas-bar-group">
        <IconButton
          icon="chevronUp"
          label={t("browser.findPrev")}
          disabled={!text || matches === 0}
          onClick={() => step("find-prev")}
        />
        <IconButton
          icon="chevronDown"
          label={t("browser.findNext")}
          disabled={!text || matches === 0}
          onClick={() => step("find-next")}
        />
        <IconButton icon="x" label={t("common.close")} onClick={close} />
      </div>
    </search>
  );
}
