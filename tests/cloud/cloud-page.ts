import { testSettings } from "@zundra/protocol/settings";
import type { Browser } from "playwright-core";
import { CloudDevice } from "../doubles/cloud-device.ts";
import { MainProcess, signedIn } from "../doubles/main-process.ts";
import { ProgramDouble } from "../doubles/program-double.ts";
import { openWorkspacePage, type PageOptions } from "../doubles/workspace-page.ts";
import type { Window } from "../frame/window.ts";
import type { WorkspaceService } from "../doubles/workspace-service/workspace-service.ts";

/** A page in a browser without the program, whose account is kept by the workspace service. Ada is signed in. */
export async function openCloudPage(
  browser: Browser,
  service: WorkspaceService,
  options: PageOptions & { fill?: (main: MainProcess) => unknown } = {},
): Promise<Window> {
  const { cloud } = testSettings;
  const { url } = service;
  const device = new CloudDevice(service);
  const { calendarHost } = testSettings.web;
  const main = new MainProcess({}, { ...cloud, calendarHost, origin: url, streamOrigin: url });
  const program = new ProgramDouble(main);
  main.answer({
    "identity:status": () => ({
      ...signedIn(),
      configured: true,
      appearance: "system",
      appVersion: "1.0.0",
    }),
    "zundra:workspace-request": (_uid, path, method, body, key) =>
      device.request(path, method, body, key ?? undefined),
  });
  options.fill?.(main);
  // The service answers on this computer.
  const permissions = ["local-network-access"];
  const page = await openWorkspacePage(browser, main, { permissions, ...options });
  await page.locator("#app").waitFor();
  return { page, main, program };
}
