import type { BrowserTabState } from "@zundra/protocol/records/browser";
import { type Ref, useState } from "react";
import { Icon } from "../../kit/icons/icon.tsx";
import { useTranslation } from "../../store/language.tsx";
import { useWorkspace } from "../../store/workspace-context.tsx";
import { describeWebUrl } from "./shield-facts.ts";

interface AddressFieldProps {
  ref: Ref<HTMLInputElement>;
  tab: BrowserTabState;
  stageWidth: number;
}

/** Where the page is, and where to go from there. */
export function AddressField({ ref, tab, stageWidth }: AddressFieldProps) {
  const { browser } = useWorkspace().store;
  const { t } = useTranslation();
  const { id, url, loading, hasDocument, error } = tab;
  const [isWriting, setWriting] = useState(false);
  const [written, setWritten] = useState<string>();
  // Nobody loses what they write because a page goes on by itself, and no page goes on below the address of another.
  const [last, setLast] = useState({ url, loading });
  if (last.url !== url || last.loading !== loading) {
    setLast({ url, loading });
    if (!isWriting && (last.url !== url || !loading)) setWritten(undefined);
  }
  const value = written ?? url;
  return (
    <form
      className="canvas-bar-field"
      onSubmit={(event) => {
        event.preventDefault();
        browser.command(id, "navigate", value);
        setWriting(false);
        // The field keeps the focus: without a page to take it, what is typed stays here and out of the chat.
        if (!hasDocument || error) setWritten(undefined);
        browser.command(id, "focus");
      }}
    >
      <Icon name={/^https:/i.test(url) ? "lock" : "globe"} />
      <input
        ref={ref}
        aria-label={t("browser.address")}
        placeholder={t("browser.addressPlaceholder")}
        spellCheck={false}
        autoComplete="off"
        dir="ltr"
        value={value}
        onChange={({ target }) => {
          setWriting(true);
          setWritten(target.value);
        }}
        onFocus={({ target }) => {
          setWriting(true);
          // The click that brings the focus would put the caret somewhere.
          const shown = target.value;
          target.select();
          requestAnimationFrame(() => {
            // Selecting brings the focus back, also from where the same click has led it.
            const isHere = document.activeElement === target;
            if (isHere && target.value === shown) target.select();
          });
        }}
        onBlur={() => setWriting(false)}
        onKeyDown={(event) => {
          if (event.key !== "Escape" || event.nativeEvent.isComposing || written === undefined)
            return;
          event.preventDefault();
          event.stopPropagation();
          setWritten(undefined);
        }}
      />
      <ZoomPill tab={tab} stageWidth={stageWidth} />
    </form>
  );
}

/** Narrower than this, a page that is made for a desk has too little room; in pixels. */
const deskWidth = 940;

/** The one thing that would help one to read the page. */
function ZoomPill({ tab, stageWidth }: Pick<AddressFieldProps, "tab" | "stageWidth">) {
  const { browser } = useWorkspace().store;
  const { t } = useTranslation();
  const { id, url, zoomFactor, hasHorizontalOverflow, hasDocument, loading, error } = tab;
  const isZoomed = Math.abs(zoomFactor - 1) > 0.01;
  const isAtRest = hasDocument && !loading && !error;
  const isNarrow = stageWidth > 0 && stageWidth < deskWidth;
  if (isZoomed) {
    return (
      <button
        type="button"
        className="chip-button"
        data-tooltip={t("browser.zoomReset")}
        onClick={() => browser.command(id, "zoom-reset")}
      >
        {`${Math.round(zoomFactor * 100)}%`}
      </button>
    );
  }
  const isForDesk = isNarrow && isAtRest && !describeWebUrl(url).isLocal;
  if (!hasHorizontalOverflow && !isForDesk) return null;
  return (
    <button
      type="button"
      className="chip-button"
      data-tooltip={t("browser.fitWidthHint")}
      onClick={() =>
        hasHorizontalOverflow
          ? browser.command(id, "fit-width")
          : browser.command(id, "fit-desktop", stageWidth)
      }
    >
      {t("browser.fitWidth")}
    </button>
  );
}
