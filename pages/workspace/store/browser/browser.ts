import type { Translate } from "@zundra/localization/strings";
import type { EventArguments } from "@zundra/protocol/page-api/types";
import type { BrowserTabState, MadePage } from "@zundra/protocol/records/browser";
import type { CanvasItem } from "../../facts/artifacts/canvas-item.ts";
import { browserViewKey, upsertCanvasTab } from "../../facts/artifacts/canvas-items.ts";
import { setSourceTitles } from "../../facts/links/source-titles.ts";
import type { Canvas } from "../canvas/canvas.ts";
import { shownItem } from "../canvas/canvas-tabs.ts";
import { focusPrompt } from "../composer/focus-prompt.ts";
import type { Notices } from "../notices.ts";
import type { WorkspaceSnapshot } from "../snapshot.ts";
import type { WorkspaceApi } from "../workspace-api.ts";
import type { WorkspaceState } from "../workspace-state.ts";
import {
  agentsPage,
  newBrowserTab,
  stateOfTab,
  type WebTabState,
  withTabState,
} from "./browser-tabs.ts";

export interface BrowserOptions {
  api: WorkspaceApi | undefined;
  state: WorkspaceState;
  translate: Translate;
  notices: Pick<Notices, "notifyError" | "setNotice">;
  canvas: Pick<Canvas, "openCanvas" | "closeCanvasTab" | "quoteCanvasToDraft">;
}

interface TabOptions {
  chatId?: string | undefined;
  title?: string;
  /** Behind what is shown. */
  background?: boolean;
}

/** What isn't known before the page has an answer. */
const unknownTab = (id: string, url: string): BrowserTabState => ({
  id,
  url,
  title: "",
  automation: false,
  loading: true,
  hasDocument: false,
  canGoBack: false,
  canGoForward: false,
  audible: false,
  muted: false,
  zoomFactor: 1,
});

const idsOf = ({ canvasTabs, selected }: WorkspaceSnapshot) =>
  canvasTabs.filter(({ kind }) => kind === "web").map((item) => browserViewKey(item, selected));

/**
 * Pages of the web beside the chat. Each has a tab in the canvas, and lives in the main process under the id that
 * `browserTabIdFor` gives.
 */
export class Browser {
  readonly #options: BrowserOptions;
  /** As the main process has told them. They change often, and only their own bar shows all of it. */
  readonly #tabs = new Map<string, BrowserTabState>();
  readonly #listeners = new Set<() => void>();

  constructor(options: BrowserOptions) {
    this.#options = options;
    options.state.addRule({ act: (now, before) => this.#quietenLeft(now, before) });
  }

  /** Without a browser of its own the program has nothing that leads to web pages. */
  get isThere(): boolean {
    return this.#options.api?.browser?.open !== undefined;
  }

  readonly browserTabIdFor = (item: CanvasItem): string =>
    browserViewKey(item, this.#options.state.getSnapshot().selected);

  readonly subscribe = (listener: () => void): (() => void) => {
    this.#listeners.add(listener);
    return () => void this.#listeners.delete(listener);
  };

  readonly tabOf = (id: string): BrowserTabState | undefined => this.#tabs.get(id);

  /** Gives the new tab; nothing where the system's browser has opened the address. */
  readonly openBrowserTab = (
    address: string,
    { chatId, title, background = false }: TabOptions = {},
  ): CanvasItem | undefined => {
    const { api, state, notices, canvas } = this.#options;
    if (!this.isThere) {
      api?.app?.openExternal?.(address).catch(notices.notifyError);
      return undefined;
    }
    const snapshot = state.getSnapshot();
    const { selected, canvasTabs, projectPreviews } = snapshot;
    const tab = newBrowserTab(address, chatId ?? selected ?? undefined, title);
    if (background && shownItem(snapshot)) {
      state.commit({ canvasTabs: upsertCanvasTab(canvasTabs, tab, selected, projectPreviews) });
      void this.openPage(tab.id, address);
    } else canvas.openCanvas(tab, "preview");
    return tab;
  };

  /** Brings what a page tells to every tab that shows it. */
  readonly syncBrowserTabState = (id: string, told: WebTabState): void => {
    const { state } = this.#options;
    const { canvasItem, canvasTabs, selected } = state.getSnapshot();
    const follow = (item: CanvasItem) =>
      item.kind === "web" && browserViewKey(item, selected) === id
        ? withTabState(item, told)
        : item;
    const item = canvasItem && follow(canvasItem);
    const tabs = canvasTabs.map(follow);
    const isNews = tabs.some((tab, place) => tab !== canvasTabs[place]);
    if (item === canvasItem && !isNews) return;
    state.commit({ canvasTabs: isNews ? tabs : canvasTabs, canvasItem: item });
  };

  /** Brings the page to life, or finds it as it was left. False when it can't be opened. */
  readonly openPage = (id: string, address: string): Promise<boolean> =>
    this.#open(id, address, (api) => api.open?.(id, address));

  /** The same for a page that an agent made. */
  readonly openMadePage = (id: string, page: MadePage): Promise<boolean> =>
    this.#open(id, "", (api) => api.openMade?.(id, page));

  /** What can't be done is told, and the page stays as it is. */
  readonly command = (id: string, action: string, argument?: unknown): void => {
    const { api, notices } = this.#options;
    const done = api?.browser?.command?.(
      id,
      action,
      ...((argument === undefined ? [] : [argument]) as [unknown?]),
    );
    done?.catch(notices.notifyError);
  };

  readonly closePage = (id: string): void => {
    this.#tabs.delete(id);
    this.#options.api?.browser?.close?.(id).catch(() => undefined);
  };

  readonly chatDeleted = (chatId: string): void => {
    if (!this.isThere) return;
    for (const kind of ["web:chat", "web-tab"]) this.closePage(`${kind}:${chatId}:*`);
  };

  readonly tabChanged = (tab: BrowserTabState): void => {
    this.#keep(tab);
    this.#offerToWatch(tab);
    this.syncBrowserTabState(tab.id, stateOfTab(tab));
    this.#learnTitle(tab);
  };

  /** A page wants another one beside it. */
  readonly tabRequested = ({ url, background }: EventArguments<"browser:open-tab">[0]): void => {
    if (url) this.openBrowserTab(url, { background });
  };

  /** The user has chosen "Ask Zundra" in the menu of a page. */
  readonly pageQuoted = ({
    url,
    title: given,
    text,
  }: Pick<EventArguments<"browser:quote">[0], "url" | "title" | "text">): void => {
    const { state, canvas } = this.#options;
    const { canvasItem, selected } = state.getSnapshot();
    // Without an address it's what stands in the shown file.
    if (!url && canvasItem) {
      canvas.quoteCanvasToDraft(canvasItem, text);
      focusPrompt();
      return;
    }
    const shown = canvasItem?.kind === "web" ? canvasItem : undefined;
    const title = given.trim() || shown?.title || url;
    const page: CanvasItem = shown ?? {
      id: `web:${url}`,
      kind: "web",
      title,
      ...(selected && { chatId: selected }),
    };
    canvas.quoteCanvasToDraft({ ...page, url, title }, text);
    focusPrompt();
  };

  /** Pressed while the keyboard was in a page. The others are for the bar of the page. */
  readonly shortcutPressed = ({ id, action }: EventArguments<"browser:shortcut">[0]): void => {
    if (action !== "close-tab") return;
    const { canvasItem, canvasTabs } = this.#options.state.getSnapshot();
    const tabs = canvasTabs.length > 0 || !canvasItem ? canvasTabs : [canvasItem];
    const tab = tabs.find((item) => item.kind === "web" && this.browserTabIdFor(item) === id);
    if (tab) this.#options.canvas.closeCanvasTab(tab);
  };

  readonly fileCame = ({ name }: EventArguments<"browser:downloaded">[0]): void => {
    const { notices, translate: t } = this.#options;
    notices.setNotice(t("toolAction.browserDownloaded", { name }));
  };

  forgetAccount(): void {
    this.#tabs.clear();
  }

  async #open(
    id: string,
    address: string,
    ask: (api: NonNullable<WorkspaceApi["browser"]>) => Promise<BrowserTabState> | undefined,
  ): Promise<boolean> {
    const { api } = this.#options;
    if (!this.#tabs.has(id)) this.#keep(unknownTab(id, address));
    const before = this.#tabs.get(id);
    try {
      const opened = api?.browser && (await ask(api.browser));
      if (!opened) throw new Error("The program has no browser.");
      // What the page has told meanwhile is newer.
      if (this.#tabs.get(id) === before) this.tabChanged(opened);
      return true;
    } catch {
      this.#fail(id, address);
      return false;
    }
  }

  #keep(tab: BrowserTabState): void {
    this.#tabs.set(tab.id, tab);
    for (const listener of this.#listeners) listener();
  }

  #fail(id: string, address: string): void {
    const { translate } = this.#options;
    this.#keep({
      ...(this.#tabs.get(id) ?? unknownTab(id, address)),
      loading: false,
      error: translate("canvas.webUnavailableHint"),
    });
  }

  /** A page in which an agent works gets a tab, which takes no other's place. */
  #offerToWatch({ id, url, chatId, automation }: BrowserTabState): void {
    const { state } = this.#options;
    const { canvasItem, canvasTabs, selected, projectPreviews } = state.getSnapshot();
    const isKnown = [canvasItem, ...canvasTabs].some((item) => item?.browserTabId === id);
    if (!automation || !chatId || chatId !== selected || isKnown) return;
    const tab = agentsPage(id, url, chatId);
    state.commit({ canvasTabs: upsertCanvasTab(canvasTabs, tab, selected, projectPreviews) });
  }

  /** The list of sources then names the page as it calls itself. */
  #learnTitle({ id, url, title, hasDocument, loading, error }: BrowserTabState): void {
    const { api, state } = this.#options;
    if (!api || !hasDocument || loading || error || !title) return;
    const { canvasItem, canvasTabs, selected } = state.getSnapshot();
    const item = [...canvasTabs, ...(canvasItem ? [canvasItem] : [])].find(
      (tab) => tab.kind === "web" && browserViewKey(tab, selected) === id,
    );
    const chatId = item?.chatId ?? selected;
    if (item && chatId) setSourceTitles(api, chatId, url, title);
  }

  /** Nobody looks for what plays in a closed panel, or beside another chat. */
  #quietenLeft(now: WorkspaceSnapshot, before: WorkspaceSnapshot): void {
    const isLeft = now.selected !== before.selected || (before.canvasOpen && !now.canvasOpen);
    if (!isLeft || !this.isThere) return;
    // With its first message a new chat gets a name, and keeps its pages.
    const kept = now.canvasOpen ? idsOf(now) : [];
    for (const id of idsOf(before)) {
      if (this.#tabs.has(id) && !kept.includes(id)) this.command(id, "pause-media");
    }
  }
}
