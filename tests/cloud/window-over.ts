import type { Browser } from "playwright-core";
import { onTestFinished } from "vitest";
import {
  type ChatKeeper,
  keptByProgram,
  keptByService,
  type Place,
} from "../doubles/chat-keepers.ts";
import type { PageOptions } from "../doubles/workspace-page.ts";
import { startWorkspaceService } from "../doubles/workspace-service/workspace-service.ts";
import { openWindow, type Window } from "../frame/window.ts";
import { openCloudPage } from "./cloud-page.ts";

type OverOptions = PageOptions & { fill?: (keeper: ChatKeeper) => unknown };

/** The window of a page whose chats are kept in this place. Ada is signed in. */
export async function openWindowOver(
  place: Place,
  browser: Browser,
  { fill, ...options }: OverOptions = {},
): Promise<Window & ChatKeeper> {
  if (place === "this computer") {
    const window = await openWindow(browser, {
      ...options,
      fill: (program) => fill?.(keptByProgram(program)),
    });
    return { ...window, ...keptByProgram(window.program) };
  }
  const service = await startWorkspaceService({ verifyIdToken: async (uid) => ({ uid }) });
  onTestFinished(() => service.close());
  const keeper = keptByService(service);
  fill?.(keeper);
  return { ...(await openCloudPage(browser, service, options)), ...keeper };
}
