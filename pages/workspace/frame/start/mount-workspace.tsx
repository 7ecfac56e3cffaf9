import { t } from "@zundra/localization/strings";
import { flushSync } from "react-dom";
import { createRoot } from "react-dom/client";
import { keepFocus } from "../../kit/focus/keep-focus.ts";
import { IconSprite } from "../../kit/icons/icon-sprite.ts";
import { type ClientProfile, clientProfileOf } from "../../store/page/client-profile.ts";
import { applyStoredAppearance, isAppearance } from "../../store/settings/appearance.ts";
import type { WorkspaceApi } from "../../store/workspace-api.ts";
import {
  createWorkspaceController,
  type WorkspaceController,
  type WorkspaceControllerOptions,
} from "../../store/workspace-controller.ts";
import { WorkspaceRoot } from "../../store/workspace-root.tsx";
import { markDocument } from "./mark-document.ts";
import { pageQuery } from "./page-query.ts";
import { startPresenceReporter } from "./presence-reporter.ts";
import { WorkspaceApp } from "./workspace-app.tsx";
import type { LoadShell } from "./workspace-gate.tsx";

export interface MountOptions extends WorkspaceControllerOptions {
  loadShell: LoadShell;
}

const thisClient = (): ClientProfile =>
  clientProfileOf({
    client: document.documentElement.dataset.client,
    system: navigator.platform,
    width: window.innerWidth,
    hasCoarsePointer: matchMedia("(pointer: coarse)").matches,
  });

/** Makes a bare page the running workspace. */
export function mountWorkspace(
  api: WorkspaceApi | undefined,
  { loadShell, clientProfile = thisClient(), ...options }: MountOptions,
): WorkspaceController {
  IconSprite();
  markDocument(clientProfile, api);
  keepFocus();
  const theme = pageQuery("theme");
  applyStoredAppearance(theme);

  const store = createWorkspaceController(api, {
    translate: t,
    storage: api?.workspaceStorage,
    ...options,
    clientProfile,
  });
  const booting = store.boot({
    module: pageQuery("module"),
    chat: pageQuery("chat"),
    appearance: isAppearance(theme) ? theme : undefined,
  });
  paintWorkspace(store, loadShell, booting);
  startPresenceReporter(store);
  return store;
}

/** How long the first paint waits for the workspace of last time, in milliseconds. */
const patience = 32;

/** A workspace that is at hand is shown at once, without the start-up screen before it. */
function paintWorkspace(
  store: WorkspaceController,
  loadShell: LoadShell,
  booting: Promise<void>,
): void {
  const container = document.getElementById("root");
  if (!container) throw new Error("The page has no place for the workspace.");
  const root = createRoot(container);
  let isPainted = false;
  const paint = () => {
    if (isPainted) return;
    isPainted = true;
    flushSync(() =>
      root.render(
        <WorkspaceRoot store={store}>
          <WorkspaceApp loadShell={loadShell} />
        </WorkspaceRoot>,
      ),
    );
  };
  const giveUp = () => {
    isPainted = true;
    root.render(
      <p className="start-page" role="alert">
        {t("ui.88667ed9e9b5")}
      </p>,
    );
  };

  if (store.api?.cachedWorkspace) setTimeout(paint, patience);
  else paint();
  booting.then(paint, giveUp);
}
