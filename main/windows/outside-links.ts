import type { PageContents, SystemServices } from "@zundra/shell/desktop-shell";
import { checkedExternalAddress } from "../desktop/external-addresses.ts";
import { inBackground } from "../in-background.ts";
import { embedFailure, embedLink } from "./embed-links.ts";

/**
 * Links of framed pages that want a window of their own open in the user's browser, but for those of players and
 * maps, which the page itself opens. Only a click leads there; other addresses than those of the web are dropped.
 */
export function openLinksOutside(
  contents: PageContents,
  system: Pick<SystemServices, "openAddress">,
): void {
  contents.onFrameFailed((failure) => {
    const told = embedFailure(failure);
    if (told) contents.send("app:embed-failed", told);
  });
  contents.onWindowRequested((asked, frame) => {
    const url = frame && embedLink(frame, asked);
    if (url) {
      contents.send("app:embed-open-link", { frameName: frame.name, url });
      return;
    }
    let address: string;
    try {
      address = checkedExternalAddress(asked);
    } catch {
      return;
    }
    inBackground(system.openAddress(address));
  });
}
