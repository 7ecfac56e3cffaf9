import type { DesktopShell } from "@zundra/shell/desktop-shell";
import { t } from "../texts.ts";
import type { Extensions } from "../workbench/extensions/extensions.ts";
import type { Handlers } from "./handlers.ts";

type ExtensionChannel =
  | "extensions:add-mcp"
  | "extensions:remove-mcp"
  | "extensions:mcp-enabled"
  | "extensions:mcp-login"
  | "extensions:import-skill"
  | "extensions:remove-skill"
  | "extensions:skill-enabled";

/** The tool servers and skills that the user gives to all agents. */
export function extensionOperations(
  extensions: Extensions,
  { dialogs, system }: Pick<DesktopShell, "dialogs" | "system">,
): Handlers<ExtensionChannel> {
  return {
    "extensions:add-mcp": (_page, server) => extensions.addMcp(server),
    "extensions:remove-mcp": (_page, name) => extensions.removeMcp(name),
    "extensions:mcp-enabled": (_page, name, enabled) => extensions.setMcpEnabled(name, enabled),
    async "extensions:mcp-login"(_page, name) {
      const address = await extensions.connectMcp(name);
      if (!address.startsWith("https://")) throw new Error(t("error.insecureSignIn"));
      await system.openAddress(address);
      return true as const;
    },
    async "extensions:import-skill"(page) {
      const title = t("dialog.chooseSkill");
      const options = { title, message: "SKILL.md", folders: true };
      const [folder] = (await dialogs.chooseFiles(page.window.window, options)) ?? [];
      page.checkAccount();
      if (folder) extensions.importSkill(folder);
      return folder !== undefined;
    },
    "extensions:remove-skill": (_page, path) => extensions.removeSkill(path),
    "extensions:skill-enabled": (_page, path, enabled) => extensions.setSkillEnabled(path, enabled),
  };
}
