import { initZundraDeckPlayer } from "./deck-player.ts";
import { followChartSizes } from "./echarts-size.ts";
import { installHtmlNavigation } from "./link-bridge.ts";
import type { PreviewOptions } from "../../canvas-messages.ts";
import { reportChartState, reportErrors, reportSize } from "./reporters.ts";
import { standInForStorage } from "./storage-shim.ts";

/** The first script of every preview: what a page expects of a browser, and what we hear of it. */

const options = JSON.parse(document.currentScript?.dataset.options ?? "{}") as PreviewOptions;
const root = document.documentElement;
root.dataset.theme = options.theme;
root.classList.toggle("dark", options.theme === "dark");
root.dataset.inline = String(options.inline);

// Without network the browser would end every preview as soon as one began to call another browser.
if (!options.hasNetwork) {
  Reflect.deleteProperty(globalThis, "RTCPeerConnection");
  Reflect.deleteProperty(globalThis, "webkitRTCPeerConnection");
}

installHtmlNavigation(options.id, options.fragment);
initZundraDeckPlayer();
standInForStorage();
followChartSizes();
reportChartState();
reportErrors();
reportSize();
