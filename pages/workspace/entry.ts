import type { PageApi } from "@zundra/protocol/page-api/types";
import { developmentReloadGuard, isDevelopmentPage } from "./frame/start/development-reload.ts";
import { pageQuery } from "./frame/start/page-query.ts";
import { resolveWorkspaceApi } from "./frame/start/workspace-api.ts";
import { applyStoredAppearance } from "./store/settings/appearance.ts";
import "./kit/base.css";
import "./kit/controls.css";
import "./frame/start/start.css";

declare global {
  interface Window {
    /** The line to the main process, which published it before any script of the page ran. */
    readonly zundra?: PageApi;
  }
}

/** The development server may still be building what the page asks for, in milliseconds. */
const buildTime = 600;

async function loadWorkspaceRoot() {
  try {
    return await import("./frame/start/workspace-root.ts");
  } catch (error) {
    if (!isDevelopmentPage()) throw error;
    await new Promise((resolve) => setTimeout(resolve, buildTime));
    // The page goes away; it needn't say that something failed.
    if (developmentReloadGuard()) return new Promise<never>(() => {});
    throw error;
  }
}

/** The start-up screen, until there is more to draw it with. */
function showSpinner(container: Element | null): void {
  const screen = document.createElement("div");
  const spinner = document.createElement("span");
  screen.className = "start-page";
  spinner.className = "spinner start-spinner";
  screen.append(spinner);
  container?.append(screen);
}

async function start(): Promise<void> {
  const [api, root] = await Promise.all([resolveWorkspaceApi(window.zundra), loadWorkspaceRoot()]);
  await root.speakStoredLanguage();
  root.mountWorkspace(api, { loadShell: root.loadDesktopShell });
  // From now on a part that can't be fetched is one that the page asks for later.
  window.addEventListener("vite:preloadError", (event) => {
    if (developmentReloadGuard()) event.preventDefault();
  });
}

const container = document.getElementById("root");
applyStoredAppearance(pageQuery("theme"));
showSpinner(container);
start().catch((error: unknown) => {
  console.error("[zundra] the page could not start", error);
  if (!container) return;
  container.role = "alert";
  container.className = "start-page";
  container.textContent = "Zundra workspace could not be initialized. Reload to try again.";
});
