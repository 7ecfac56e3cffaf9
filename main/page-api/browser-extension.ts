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

const packagePath = (resourcesFolder: string) => join(resourcesFolder, "extensions", name);

/** Whether the extension comes with the program, or can be had somewhere. */
export const hasBrowserExtension = (resourcesFolder: string): boolean =>
  settings.web.appHost !== "" || existsSync(packagePath(resourcesFolder));

/** The extension that lets agents into the user's own browser. A program without it knows where it can be had. */
export const browserExtensionOperations = ({
  application,
  dialogs,
  system,
}: BrowserExtensionOptions): Handlers<"browser:save-extension"> => ({
  async "browser:save-extension"({ window }) {
    const own = packagePath(application.resourcesFolder);
    if (!existsSync(own)) {
      await system.openAddress(`https://${settings.web.appHost}/extensions/${name}`);
      return { saved: false, openedExternal: true };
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
