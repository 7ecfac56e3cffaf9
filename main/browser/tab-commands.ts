import { textOf } from "@zundra/protocol/values";
import { resolveBrowserAddress } from "./browser-address.ts";
import type { BrowserTab } from "./browser-tab.ts";
import { isolatedWorld, pauseMedia } from "./page-scripts.ts";

type Command = (tab: BrowserTab, argument: unknown) => unknown;

const widthOf = (value: unknown) =>
  Number.isFinite(value) && Number(value) > 200 ? Number(value) : 0;

function find(tab: BrowserTab, query: string): void {
  tab.setFind({ active: true, query, activeMatchOrdinal: 0, matches: 0 });
  if (query) tab.view.find(query);
  else tab.view.endFind();
  tab.publish();
}

function findAgain(tab: BrowserTab, argument: unknown, backward: boolean): void {
  const query = textOf(argument) || tab.find.query;
  if (!query) return;
  tab.setFind({ active: true, query });
  tab.view.find(query, { backward, again: true });
}

/** What the bar above a page can do, and the keys and the menu in it. */
const commands: Readonly<Record<string, Command>> = {
  navigate: (tab, text) => tab.load(resolveBrowserAddress(text)),
  back: ({ view }) => view.canGoBack && view.back(),
  forward: ({ view }) => view.canGoForward && view.forward(),
  reload: (tab) => tab.reload(),
  "reload-anew": (tab) => tab.reload({ bypassCache: true }),
  stop: (tab) => tab.stop(),
  // What is typed after an address or a search is meant for the page.
  focus: (tab) => tab.takeKeyboard(),
  "toggle-mute": (tab) => tab.setMuted(!tab.view.muted),
  "set-muted": (tab, muted) => tab.setMuted(Boolean(muted)),
  "pause-media"(tab) {
    if (tab.automation) return;
    const where = { world: isolatedWorld, allFrames: true };
    if (tab.hasDocument) tab.view.run(pauseMedia, where).catch(() => {});
    tab.muteWhileHidden();
  },
  "zoom-in": ({ zoom }) => zoom.step("in"),
  "zoom-out": ({ zoom }) => zoom.step("out"),
  "zoom-reset": ({ zoom }) => zoom.set(1),
  "set-zoom": ({ zoom }, factor) =>
    Number.isFinite(factor) ? zoom.set(Number(factor)) : zoom.step("out"),
  "fit-width": ({ zoom }) => zoom.fitWidth(),
  "fit-desktop": ({ zoom, width }, panel) => zoom.fitDesktop(widthOf(panel) || width),
  find: (tab, query) => find(tab, textOf(query)),
  "find-next": (tab, query) => findAgain(tab, query, false),
  "find-prev": (tab, query) => findAgain(tab, query, true),
  "find-stop"(tab) {
    tab.view.endFind();
    tab.setFind(undefined);
    tab.publish();
  },
};

/** An unknown command does nothing. */
export function runCommand(tab: BrowserTab, name: string, argument?: unknown): unknown {
  return Object.hasOwn(commands, name) ? commands[name]?.(tab, argument) : undefined;
}
