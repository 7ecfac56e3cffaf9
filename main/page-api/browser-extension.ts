import { existsSync } from "node:fs";
import { copyFile } from "node:fs/promises";
import { join } from "node:path";
import { settings } from "@zundra/protocol/settings";
import type { Application, Dialogs, SystemServices } from "@zundra/shell/desktop-shell";
import type { Handlers } from "./handlers.ts";

const name = "zundra-browser-extension.zip";

export interface BrowserExtensionOptions {
  application: Pick<Application, "resourcesFolder" | "downloadsFolder">;
  dialogs: Pick<Dialogs, "chooseSavePath">;
  system: Pick<SystemServices, "openAddress" | "revealFile">;
}

/** The extension that lets agents into the user's own browser. A program without it knows where it can be had. */
export const browserExtensionOperations = ({
  application,
  dialogs,
  system,
}: BrowserExtensionOptions): Handlers<"browser:save-extension"> => ({
  async "browser:save-extension"({ window }) {
    const own = join(application.resourcesFolder, "extensions", name);
    if (!existsSync(own)) {
      const { appHost } = settings.web;
      if (appHost) await system.openAddress(`https://${appHost}/extensions/${name}`);
      return { saved: false, openedExternal: appHost !== "" };
    }
    const path = await dialogs.chooseSavePath(window.window, {
      defaultPath: join(application.downloadsFolder, name),
      filters: [{ name: "ZIP Archive", extensions: ["zip"] }],
    });
    if (!path) return { saved: false };
    await copyFile(own, path);
    system.revealFile(path);
    return { saved: true, path };
  },
});
