import type { EventArguments, EventChannel } from "@zundra/protocol/page-api/types";
import { textStart } from "@zundra/protocol/values";
import type { DesktopShell, MenuItem } from "@zundra/shell/desktop-shell";
import type { WebMenuRequest } from "@zundra/shell/views";
import { inBackground } from "../in-background.ts";
import { t } from "../texts.ts";
import { searchAddress, webAddress } from "./browser-address.ts";
import type { BrowserTab } from "./browser-tab.ts";
import { runCommand } from "./tab-commands.ts";

const maximumQuote = 4000;
const maximumSearch = 400;
const shownSearch = 28;

export type TellPage = <Channel extends EventChannel>(
  channel: Channel,
  ...payload: EventArguments<Channel>
) => void;

export interface PageMenuOptions {
  tab: BrowserTab;
  request: WebMenuRequest;
  shell: Pick<DesktopShell, "clipboard" | "system">;
  tell: TellPage;
}

const separator: MenuItem = { type: "separator" };

/** What can be done with what is under the pointer, and with the page. */
export function pageMenu(options: PageMenuOptions): MenuItem[] {
  const groups = [
    linkItems(options),
    imageItems(options),
    selectionItems(options),
    options.request.editable ? editItems(options) : [],
  ];
  return [
    ...groups.flatMap((items) => (items.length > 0 ? [...items, separator] : [])),
    ...pageItems(options),
  ];
}

function linkItems({ tab, request, shell, tell }: PageMenuOptions): MenuItem[] {
  const url = webAddress(request.linkAddress);
  if (!url) return [];
  return [
    {
      label: t("browser.ctx.openLinkNewTab"),
      click: () => tell("browser:open-tab", { sourceId: tab.id, url, background: false }),
    },
    { label: t("browser.ctx.copyLink"), click: () => copy(shell, url) },
    {
      label: t("browser.ctx.openExternal"),
      click: () => inBackground(shell.system.openAddress(url)),
    },
  ];
}

function imageItems({ tab, request, shell }: PageMenuOptions): MenuItem[] {
  const url = webAddress(request.imageAddress);
  if (!url) return [];
  const { view } = tab;
  return [
    {
      label: t("browser.ctx.copyImage"),
      click: () => inBackground(view.copyImageAt(request.x, request.y)),
    },
    { label: t("browser.ctx.copyImageAddress"), click: () => copy(shell, url) },
    { label: t("browser.ctx.saveImage"), click: () => inBackground(view.download(url)) },
  ];
}

function selectionItems({ tab, request, shell, tell }: PageMenuOptions): MenuItem[] {
  const text = request.selectedText.trim();
  if (text === "") return [];
  const words = text.replace(/\s+/g, " ");
  const query = words.length > shownSearch ? `${textStart(words, shownSearch)}…` : words;
  const page = quotedPage(tab);
  const quote = page && { ...page, text: textStart(text, maximumQuote) };
  const url = searchAddress(textStart(text, maximumSearch));
  return [
    {
      label: t("browser.ctx.askZundraSelection"),
      enabled: quote !== undefined,
      click: () => quote && tell("browser:quote", quote),
    },
    { label: t("menu.copy"), click: () => copy(shell, text) },
    {
      label: t("browser.ctx.searchGoogle", { query }),
      click: () => tell("browser:open-tab", { sourceId: tab.id, url, background: false }),
    },
  ];
}

function editItems({ tab, request }: PageMenuOptions): MenuItem[] {
  const { view } = tab;
  return [
    { label: t("menu.undo"), enabled: request.canUndo, click: () => view.edit("undo") },
    { label: t("menu.redo"), enabled: request.canRedo, click: () => view.edit("redo") },
    separator,
    { label: t("menu.cut"), enabled: request.canCut, click: () => view.edit("cut") },
    { label: t("menu.copy"), enabled: request.canCopy, click: () => view.edit("copy") },
    { label: t("menu.paste"), enabled: request.canPaste, click: () => view.edit("paste") },
    {
      label: t("menu.selectAll"),
      enabled: request.canSelectAll,
      click: () => view.edit("selectAll"),
    },
  ];
}

function pageItems({ tab, shell, tell }: PageMenuOptions): MenuItem[] {
  const page = quotedPage(tab);
  const command = (label: string, name: string, enabled = true): MenuItem => ({
    label,
    enabled,
    click: () => !tab.view.destroyed && void runCommand(tab, name),
  });
  return [
    command(t("browser.back"), "back", tab.view.canGoBack),
    command(t("browser.forward"), "forward", tab.view.canGoForward),
    command(t("browser.reload"), "reload"),
    separator,
    {
      label: t("browser.findInPage"),
      click: () => tell("browser:shortcut", { id: tab.id, action: "find" }),
    },
    {
      label: t("browser.ctx.quotePage"),
      enabled: page !== undefined,
      click: () => page && tell("browser:quote", page),
    },
    {
      label: t("browser.ctx.copyPageUrl"),
      enabled: Boolean(page?.url),
      click: () => page && copy(shell, page.url),
    },
    separator,
    command(t("browser.zoomIn"), "zoom-in"),
    command(t("browser.zoomOut"), "zoom-out"),
    command(t("browser.fitWidthHint"), "fit-width"),
    command(t("browser.zoomReset"), "zoom-reset", Math.abs(tab.zoom.factor - 1) > 0.01),
  ];
}

function quotedPage({ id, view, madeAs }: BrowserTab) {
  if (madeAs !== undefined) return { id, url: "", title: madeAs };
  const url = webAddress(view.address);
  return url === undefined ? undefined : { id, url, title: view.title };
}

const copy = ({ clipboard }: PageMenuOptions["shell"], text: string) =>
  inBackground(clipboard.writeText(text));
