import type { PageContents, SystemServices } from "@zundra/shell/desktop-shell";
import { checkedExternalAddress } from "../desktop/external-addresses.ts";
import { inBackground } from "../in-background.ts";

/**
 * Links of framed pages that want a window of their own open in the user's browser. Only a click leads there; other
 * addresses than those of the web are dropped.
 */
export function openLinksOutside(
  contents: PageContents,
  system: Pick<SystemServices, "openAddress">,
): void {
  contents.onWindowRequested((asked) => {
    let address: string;
    try {
      address = checkedExternalAddress(asked);
    } catch {
      return;
    }
    inBackground(system.openAddress(address));
  });
}
