import type { Dialogs } from "@zundra/shell/desktop-shell";
import type { ComputerParts } from "../computer/computer-parts.ts";
import { t } from "../texts.ts";
import type { HandlersOf } from "./handlers.ts";

/** Where the user looks for applications, and how their files end. */
const choices = {
  darwin: { defaultPath: "/Applications", extensions: ["app"] },
  win32: { extensions: ["exe", "lnk"] },
};

/** Other applications, as agents may use them. Pages find nothing of it where there are no `parts`. */
export function computerOperations(
  parts: ComputerParts | undefined,
  dialogs: Dialogs,
): HandlersOf<"computer"> {
  const here = () => {
    if (!parts) throw new Error("Computer Use is unavailable on this host.");
    return parts;
  };
  return {
    "computer:status": () => here().permissions.status(),
    "computer:request-permission": (_page, kind) => here().permissions.request(kind),
    "computer:open-settings": (_page, kind) => here().permissions.openSettings(kind),
    "computer:windows": () => here().use.listWindows(),
    "computer:list-apps": () => here().apps.list(),
    async "computer:pick-app"({ window }) {
      const { apps, platform } = here();
      const { extensions, ...place } = choices[platform];
      const filters = [{ name: t("computer.installedAppsSection"), extensions }];
      const [path] = (await dialogs.chooseFiles(window.window, { ...place, filters })) ?? [];
      return path === undefined ? null : apps.at(path);
    },
    async "computer:handover-answer"({ window }, chatId, id, decision) {
      if (window.chatId !== chatId) throw new Error("Computer handover owner mismatch.");
      return here().use.resolveHandover(chatId, id, decision);
    },
  };
}
