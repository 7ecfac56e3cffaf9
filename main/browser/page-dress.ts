import type { WebPage } from "@zundra/shell/views";
import { browserScrollbars, isolatedWorld } from "./page-scripts.ts";
import type { WebBrowserShield } from "./shield.ts";

/** What every page of the web gets from the browser: its scroll bars, and no advertising. */
export class PageDress {
  readonly shield: WebBrowserShield;

  constructor(shield: WebBrowserShield) {
    this.shield = shield;
  }

  /** `isNew` before the page's own scripts have done much. */
  dress(page: WebPage, address: string, { isNew = false } = {}): void {
    const styles = `${browserScrollbars}\n${this.shield.cosmeticStylesForUrl(address)}`;
    page.addStyle(styles).catch((error: unknown) => {
      if (!page.destroyed) console.warn("Zundra could not style the webpage scrollbars.", error);
    });
    this.runScripts(page, address, { isNew });
  }

  /** The page may have become another without a new document. */
  runScripts(page: WebPage, address: string, { isNew = false } = {}): void {
    const skipper = this.shield.youtubeIsolatedSkipperForUrl(address);
    if (skipper) page.run(skipper, { world: isolatedWorld }).catch(() => {});
    const scriptlets = isNew ? this.shield.mainWorldScriptletsForUrl(address) : "";
    if (scriptlets) page.run(scriptlets, { world: "page" }).catch(() => {});
  }
}
