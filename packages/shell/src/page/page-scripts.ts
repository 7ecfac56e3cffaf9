import bridge from "../in-page/bridge.ts?script";
import line from "../in-page/line.ts?script";
import type { BridgeFacts } from "../in-page/messages.ts";
import overlay from "../in-page/overlay/overlay.ts?script";
import refuseWindows from "../in-page/refuse-windows.ts?script";

/** What runs in every frame of a page before anything else does. */
export interface PageScripts {
  /** For the isolated world; it must come first. */
  isolated: string;
  /** For the frame's own world. */
  own: string;
}

/** The name of the isolated world in every frame where the line to the main process ends. */
export const lineWorld = "shell";

/** The origins are those of the program's own pages. */
export const isolatedScript = (origins: readonly string[], frameExits = "") => `(() => {
const origins = ${JSON.stringify(origins)};
const frameExits = ${JSON.stringify(frameExits)};
${line}
if (window !== window.top) return;
${overlay}
})();`;

/**
 * Only the top frame of the program's pages gets the bridge. What halts the page is written here: a
 * build takes such statements out of modules, and renames what the main process looks for in them.
 */
export function pageWorldScript(facts: BridgeFacts, bridgeScript: string): string {
  return `(() => {
${refuseWindows}
const facts = ${JSON.stringify(facts)};
if (window !== window.top || !facts.origins.includes(location.origin)) return;
const halt = (file) => { let path = ""; debugger; return path; };
const transport = (() => {
${bridge}
return script;
})();
((transport) => {
${bridgeScript}
})(transport);
})();`;
}
