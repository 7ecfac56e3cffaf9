import type { BrowserTabState } from "@zundra/protocol/records/browser";
import { settings } from "@zundra/protocol/settings";
import { useEffect, useEffectEvent, useRef } from "react";
import { IconButton } from "../../kit/icon-button.tsx";
import { isShortcutKey, isTextCommand } from "../../kit/shortcut-keys.ts";
import { useMenuHost } from "../../kit/menus/menu-host.tsx";
import { openLayers } from "../../kit/overlay-layers.ts";
import { focusPrompt } from "../../store/composer/focus-prompt.ts";
import { waitsForUser } from "../../store/handovers/handovers.ts";
import { useTranslation } from "../../store/language.tsx";
import { useWorkspace } from "../../store/workspace-context.tsx";
import type { CanvasItem } from "../../facts/artifacts/canvas-item.ts";
import { AddressField } from "./address-field.tsx";
import { goOnInPage } from "../../content/links/go-on-in-page.ts";
import { shieldFacts } from "./shield-facts.ts";
import { shieldMenu, shieldTooltip } from "./shield-menu.ts";

interface WebBarProps {
  item: CanvasItem;
  tab: BrowserTabState;
  /** In pixels; 0 until it was measured. */
  stageWidth: number;
  isFinding: boolean;
  setFinding: (isFinding: boolean) => void;
}

const shortcuts: Readonly<Record<string, string>> = { f: "find", l: "focus-address", w: "close" };

/** What a browser has above its page. */
export function WebBar({ item, tab, stageWidth, isFinding, setFinding }: WebBarProps) {
  const { store, snapshot } = useWorkspace();
  const { t } = useTranslation();
  const address = useRef<HTMLInputElement>(null);
  const { id, url, title, loading, hasDocument, canGoBack, canGoForward, automation } = tab;
  const act = (action: string) => () => store.browser.command(id, action);

  const onShortcut = useEffectEvent((action: string) => {
    // The keyboard is on its way from the page to this one.
    if (action === "find") setFinding(true);
    else if (action === "focus-address") address.current?.focus();
    else if (action === "close") {
      store.canvas.closeCanvasTab(item);
      goOnInPage(store);
    }
  });
  useEffect(
    () =>
      store.api?.browser?.onShortcut?.((pressed) => {
        if (pressed.id === id) onShortcut(pressed.action);
      }),
    [store, id],
  );

  // The same keys, pressed beside the page.
  useEffect(() => {
    const onKeyDown = (event: KeyboardEvent) => {
      const { ctrlKey, metaKey, altKey, shiftKey, defaultPrevented, target } = event;
      if (defaultPrevented || altKey || shiftKey || !(ctrlKey || metaKey)) return;
      if (isTextCommand(event)) return;
      const key = Object.keys(shortcuts).find((each) => isShortcutKey(event, each));
      if (!key || openLayers().length > 0) return;
      const isBeside = target instanceof Element && target.closest(".canvas-panel") !== null;
      // Elsewhere it closes the window.
      if (key === "w" && !isBeside) return;
      event.preventDefault();
      onShortcut(shortcuts[key] ?? "");
    };
    document.addEventListener("keydown", onKeyDown);
    return () => document.removeEventListener("keydown", onKeyDown);
  }, []);

  // Who opens an empty tab knows where to go.
  const isNew = item.url === settings.web.startPage && !item.navigatedUrl;
  const begin = useEffectEvent(() => isNew && address.current?.focus());
  useEffect(() => void begin(), []);

  const askAboutPage = () => {
    store.canvas.quoteCanvasToDraft({ ...item, url, title: title || url });
    focusPrompt();
  };
  return (
    <div
      className="canvas-view-bar canvas-browser-bar"
      data-loading={(loading && hasDocument) || undefined}
    >
      <div className="canvas-bar-group">
        <IconButton
          icon="arrowLeft"
          label={t("browser.back")}
          disabled={!canGoBack}
          onClick={act("back")}
        />
        <IconButton
          icon="arrowRight"
          label={t("browser.forward")}
          disabled={!canGoForward}
          onClick={act("forward")}
        />
        <IconButton
          icon={loading ? "x" : "refresh"}
          label={t(loading ? "browser.stop" : "browser.reload")}
          onClick={act(loading ? "stop" : "reload")}
        />
      </div>
      <AddressField ref={address} tab={tab} stageWidth={stageWidth} />
      {automation && !waitsForUser(snapshot, id) && (
        <button
          type="button"
          className="canvas-agent-btn"
          data-tooltip={t("browser.takeControl")}
          onClick={act("takeover")}
        >
          <span />
          <span>{t("browser.agentOperating")}</span>
        </button>
      )}
      <div className="canvas-bar-group">
        <IconButton
          icon="message"
          label={t("browser.askZundra")}
          disabled={!url}
          onClick={askAboutPage}
        />
        <IconButton
          icon="search"
          label={t("browser.findInPage")}
          aria-pressed={isFinding}
          onClick={() => setFinding(!isFinding)}
        />
        <IconButton icon="download" label={t("browser.downloads")} onClick={act("downloads")} />
        <IconButton icon="external" label={t("browser.openExternal")} onClick={act("external")} />
        <ShieldButton tab={tab} />
      </div>
    </div>
  );
}

/** Pages of this computer have nothing to be protected from. */
function ShieldButton({ tab }: { tab: BrowserTabState }) {
  const { store, snapshot } = useWorkspace();
  const { t } = useTranslation();
  const { openMenu } = useMenuHost();
  const facts = shieldFacts(tab, snapshot.settings.preferences);
  if (facts.isLocal) return null;
  return (
    <IconButton
      icon={facts.isActive ? "shieldCheck" : "shield"}
      label={t("browser.shield")}
      data-tooltip={shieldTooltip(facts, t)}
      aria-haspopup="menu"
      aria-expanded="false"
      onClick={({ currentTarget }) =>
        openMenu(
          currentTarget,
          () => shieldMenu({ store, t, tab: store.browser.tabOf(tab.id) ?? tab }),
          false,
          true,
        )
      }
    />
  );
}
