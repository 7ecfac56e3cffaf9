import * as z from "zod/mini";
import {
  type Customization,
  customizationKindSchema,
  customizationSchema,
  extensionsSnapshotSchema,
  localSettingsSchema,
  type PermissionRules,
  type ToolServerInput,
} from "../../records/extensions.ts";
import { record } from "../../records/record.ts";
import { flag, id, input, nothing, path } from "../arguments.ts";
import { call } from "../members.ts";

const tracked = { tracked: true } as const;
const revision = { revision: z.nullish(id) };
const name = { name: id };

/** Skills, tool servers, plugins and permission rules. */
export const extensions = {
  /** Brings this device's extensions into the account's cloud workspace. */
  syncCloud: call(
    "extensions:sync-cloud",
    [],
    record({
      /** This device's id. */
      source: z.string(),
      errors: z.array(z.string()),
      /** By entry id: the skill's local path. */
      paths: z.record(z.string(), z.string()),
    }),
  ),
  /** What agents may do without asking. */
  localSettings: call("local-settings:read", [], localSettingsSchema),
  /** Refuses when the rules have changed since `revision`. */
  saveLocalSettings: call(
    "local-settings:save",
    [{ permissions: input<PermissionRules>() }, revision],
    localSettingsSchema,
  ),
  /** The user's own agents, rules and hooks. */
  customizations: call("customizations:list", [], z.array(customizationSchema)),
  saveCustomization: call(
    "customizations:save",
    [{ entry: input<Customization>() }],
    customizationSchema,
  ),
  removeCustomization: call(
    "customizations:remove",
    [{ kind: customizationKindSchema }, name, revision],
    nothing,
  ),
  /** To ask a tool server, an agent has to start it: "new" are those that nobody has asked yet. */
  list: call(
    "extensions:list",
    [{ ask: z.nullish(z.enum(["new", "failed"])) }],
    extensionsSnapshotSchema,
  ),
  addMcp: call("extensions:add-mcp", [{ server: input<ToolServerInput>() }], nothing, tracked),
  removeMcp: call("extensions:remove-mcp", [name], nothing),
  /** True once the browser shows the page to sign in. */
  loginMcp: call("extensions:mcp-login", [name], z.literal(true)),
  /** Without a source the user picks a folder; false when cancelled. */
  addMarketplace: call(
    "extensions:marketplace",
    [{ source: z.nullish(path) }],
    z.boolean(),
    tracked,
  ),
  /** Ends the fetching of a repository that is being added. */
  cancelMarketplace: call("extensions:cancel-marketplace", [{ source: path }], nothing),
  /** By its folder, or by its name. */
  removeMarketplace: call("extensions:remove-marketplace", [{ marketplace: path }], nothing),
  /** Afterwards the list tells what the plugin brings, which lies outside of its marketplace. */
  fetchPlugin: call("extensions:fetch-plugin", [{ pluginId: id }], nothing),
  installPlugin: call(
    "extensions:install-plugin",
    [name, { marketplacePath: path }],
    nothing,
    tracked,
  ),
  /** The user picks a folder; false when cancelled. */
  importSkill: call("extensions:import-skill", [], z.boolean(), tracked),
  removeSkill: call("extensions:remove-skill", [{ path }], nothing),
  setMcpEnabled: call("extensions:mcp-enabled", [name, { enabled: flag }], nothing),
  setSkillEnabled: call("extensions:skill-enabled", [{ path }, { enabled: flag }], nothing),
  uninstallPlugin: call("extensions:uninstall-plugin", [{ pluginId: id }], nothing, tracked),
};
