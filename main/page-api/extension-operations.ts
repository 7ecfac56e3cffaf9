import { UserError } from "@zundra/protocol/user-error";
import type { DesktopShell } from "@zundra/shell/desktop-shell";
import { t } from "../texts.ts";
import type { Workbench } from "../workbench/workbench.ts";
import type { Handlers } from "./handlers.ts";

type ExtensionChannel =
  | "extensions:list"
  | "extensions:add-mcp"
  | "extensions:remove-mcp"
  | "extensions:mcp-enabled"
  | "extensions:mcp-login"
  | "extensions:import-skill"
  | "extensions:remove-skill"
  | "extensions:skill-enabled"
  | "extensions:marketplace"
  | "extensions:cancel-marketplace"
  | "extensions:remove-marketplace"
  | "extensions:fetch-plugin"
  | "extensions:install-plugin"
  | "extensions:uninstall-plugin"
  | "customizations:list"
  | "customizations:save"
  | "customizations:remove";

/** The tool servers and skills that the user gives to all agents. */
export function extensionOperations(
  {
    extensions,
    inventory,
    customizations,
  }: Pick<Workbench, "extensions" | "inventory" | "customizations">,
  { dialogs, system }: Pick<DesktopShell, "dialogs" | "system">,
): Handlers<ExtensionChannel> {
  return {
    "extensions:list": (_page, ask) => inventory.list(ask),
    "customizations:list": () => customizations.list(),
    "customizations:save": (_page, entry) => customizations.save(entry),
    "customizations:remove": (_page, kind, name, revision) =>
      customizations.remove(kind, name, revision),
    "extensions:add-mcp": (_page, server) => extensions.addMcp(server),
    "extensions:remove-mcp": (_page, name) => extensions.removeMcp(name),
    "extensions:mcp-enabled": (_page, name, enabled) => extensions.setMcpEnabled(name, enabled),
    async "extensions:mcp-login"(_page, name) {
      const address = await extensions.connectMcp(name);
      if (!address.startsWith("https://")) throw new UserError("error.insecureSignIn");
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
    async "extensions:marketplace"(page, source) {
      const title = t("dialog.chooseMarketplace");
      const [place] = source?.trim()
        ? [source.trim()]
        : ((await dialogs.chooseFiles(page.window.window, { title, folders: true })) ?? []);
      page.checkAccount();
      if (place) await extensions.addMarketplace(place);
      return place !== undefined;
    },
    "extensions:cancel-marketplace": (_page, source) => extensions.cancelMarketplace(source),
    "extensions:remove-marketplace": (_page, place) => extensions.removeMarketplace(place),
    "extensions:fetch-plugin": (_page, id) => extensions.fetchPlugin(id),
    "extensions:install-plugin": (_page, name, path) => extensions.installPlugin(name, path),
    "extensions:uninstall-plugin": (_page, id) => extensions.uninstallPlugin(id),
    "extensions:remove-skill": (_page, path) => extensions.removeSkill(path),
    "extensions:skill-enabled": (_page, path, enabled) => extensions.setSkillEnabled(path, enabled),
  };
}
