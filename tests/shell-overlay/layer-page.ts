import type { Browser, BrowserContextOptions, Frame, Page } from "playwright-core";
import type { ShellWindow } from "../../packages/shell/src/desktop-shell.ts";
import type { FromPage, ToLayer } from "../../packages/shell/src/in-page/messages.ts";
import { LayerLine } from "../../packages/shell/src/layer-line.ts";
import type { PageLayer } from "../../packages/shell/src/page-layer.ts";
import { isolatedScript, lineWorld } from "../../packages/shell/src/page/page-scripts.ts";

const address = "https://app.zundra.invalid/";

/** Nothing that the layer draws may need what a page's policy can forbid. */
const policy = "default-src 'none'; script-src 'unsafe-inline' 'unsafe-eval'";

/** A page as the shell shows it, with the line that menus and dialogs are built on. */
export interface LayerPage {
  page: Page;
  window: ShellWindow;
  layer: PageLayer;
  /** The browser's protocol, in a session of the page. */
  sendToPage: (method: string, parameters?: Record<string, unknown>) => Promise<unknown>;
  /** Resolves when the page has heard all that it was told. */
  told: () => Promise<unknown>;
  /** The frame that menus and dialogs are drawn in, once there is one. */
  overlay: () => Promise<Frame>;
}

export async function openLayerPage(
  browser: Browser,
  body: string,
  options: BrowserContextOptions = {},
): Promise<LayerPage> {
  const context = await browser.newContext({ viewport: { width: 900, height: 640 }, ...options });
  const page = await context.newPage();
  const html = `<!doctype html><html lang="en"><title>Page</title><body>${body}</body></html>`;
  const headers = { "content-type": "text/html", "content-security-policy": policy };
  await page.route(address, (route) => route.fulfill({ headers, body: html }));

  const session = await context.newCDPSession(page);
  const sendToPage: LayerPage["sendToPage"] = (method, parameters) =>
    session.send(method as "Runtime.evaluate", parameters as { expression: string });
  let world: string | undefined;
  let told: Promise<unknown> | undefined;
  const line = {
    toLayer(message: ToLayer) {
      const expression = `shellLine.layer(${JSON.stringify(JSON.stringify(message))})`;
      const place = { expression, uniqueContextId: world };
      told = sendToPage("Runtime.evaluate", place).catch(() => undefined);
    },
  };
  const layer = new LayerLine(() => ({ line, crashed: false }));
  const window = { id: 1, isDestroyed: () => page.isClosed() };
  const shellWindow = window as unknown as ShellWindow;

  const { frameTree } = await session.send("Page.getFrameTree");
  session.on("Runtime.executionContextCreated", ({ context: { name, uniqueId, auxData } }) => {
    const { frameId } = auxData as { frameId: string };
    if (name === lineWorld && frameId === frameTree.frame.id) world = uniqueId;
  });
  session.on("Runtime.executionContextsCleared", () => {
    world = undefined;
    layer.left(shellWindow);
  });
  const ready = new Promise<unknown>((resolve) => layer.onMessage(resolve));
  session.on("Runtime.bindingCalled", ({ payload }) => {
    const message = JSON.parse(payload) as FromPage;
    if (message.kind === "layer" || message.kind === "layer-answer") {
      layer.receive(message, shellWindow);
    }
  });
  await session.send("Page.enable");
  await session.send("Runtime.enable");
  await session.send("Runtime.addBinding", { name: "tellShell", executionContextName: lineWorld });
  await session.send("Page.addScriptToEvaluateOnNewDocument", {
    worldName: lineWorld,
    source: isolatedScript([new URL(address).origin]),
  });
  await page.goto(address);
  await ready;
  return {
    page,
    window: shellWindow,
    layer,
    sendToPage,
    told: async () => told,
    overlay: async () => page.frames()[1] ?? page.waitForEvent("frameattached"),
  };
}
