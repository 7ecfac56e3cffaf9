import * as z from "zod/mini";
import { record } from "./record.ts";

/** A saved tool server. Of its environment and headers, pages learn the names alone. */
const managedToolServerSchema = record({
  name: z.string(),
  enabled: z.boolean(),
  url: z.optional(z.string()),
  command: z.optional(z.string()),
  args: z.optional(z.array(z.string())),
  envKeys: z.array(z.string()),
  headerKeys: z.array(z.string()),
  oauthConnected: z.boolean(),
  /** It is the one that the program offers under that name, not another of the user's. */
  isOffered: z.optional(z.boolean()),
});
export type ManagedToolServer = z.infer<typeof managedToolServerSchema>;

/** A plugin's server that is off until the user has filled its open places, such as "${TOKEN}". */
const waitingServerSchema = record({
  name: z.string(),
  url: z.optional(z.string()),
  command: z.optional(z.string()),
  args: z.optional(z.array(z.string())),
  env: z.optional(z.record(z.string(), z.string())),
  headers: z.optional(z.record(z.string(), z.string())),
  needs: z.array(z.string()),
});
export type WaitingServer = z.infer<typeof waitingServerSchema>;

const catalogueSkillSchema = record({
  id: z.string(),
  icon: z.string(),
  titleKey: z.string(),
  descKey: z.string(),
  badgeKey: z.optional(z.string()),
  category: z.optional(z.string()),
  path: z.string(),
  enabled: z.boolean(),
});
export type CatalogueSkill = z.infer<typeof catalogueSkillSchema>;

const skillSchema = record({
  id: z.string(),
  name: z.string(),
  description: z.string(),
  path: z.string(),
  enabled: z.boolean(),
});

const pluginSkillSchema = record({
  ...skillSchema.shape,
  pluginId: z.string(),
  pluginTitleKey: z.optional(z.string()),
  pluginTitle: z.optional(z.string()),
  badgeKey: z.optional(z.string()),
  marketplaceName: z.optional(z.string()),
});
export type PluginSkill = z.infer<typeof pluginSkillSchema>;

/** What a plugin gives to all agents once it is installed, as the user reads it before. */
const pluginContentsSchema = record({
  skills: z.array(record({ name: z.string(), description: z.string() })),
  /** Each with its address, or with its whole command and the variables that change what it does. */
  servers: z.array(
    record({
      name: z.string(),
      url: z.optional(z.string()),
      command: z.optional(z.string()),
      args: z.optional(z.array(z.string())),
      env: z.optional(z.record(z.string(), z.string())),
      /** What the user has to give before it runs, by name. */
      needs: z.optional(z.array(z.string())),
    }),
  ),
  /** How many of these stay out. */
  hooks: z.number(),
  commands: z.number(),
  agents: z.number(),
});
export type PluginContents = z.infer<typeof pluginContentsSchema>;

const curatedPluginSchema = record({
  id: z.string(),
  icon: z.string(),
  titleKey: z.string(),
  descKey: z.string(),
  badgeKey: z.optional(z.string()),
  includesKey: z.optional(z.string()),
  oauthId: z.optional(z.string()),
  connected: z.optional(z.boolean()),
  installed: z.boolean(),
  skillIds: z.array(z.string()),
  mcpNames: z.array(z.string()),
  brings: z.optional(pluginContentsSchema),
});
export type CuratedPlugin = z.infer<typeof curatedPluginSchema>;

/** A server that can be switched on by its id. */
const connectorSchema = record({
  id: z.string(),
  icon: z.string(),
  titleKey: z.string(),
  descKey: z.string(),
  /** Either started on this computer, or reached over HTTPS. */
  target: z.optional(record({ command: z.optional(z.string()), url: z.optional(z.string()) })),
});
export type Connector = z.infer<typeof connectorSchema>;

const looks = z.optional(
  record({ displayName: z.optional(z.string()), shortDescription: z.optional(z.string()) }),
);

const marketplacePluginSchema = record({
  id: z.string(),
  name: z.string(),
  marketplacePath: z.optional(z.string()),
  interface: looks,
  installed: z.boolean(),
  /** Only what is "AVAILABLE", or says nothing, can be installed. */
  availability: z.optional(z.string()),
  brings: z.optional(pluginContentsSchema),
});
export type MarketplacePlugin = z.infer<typeof marketplacePluginSchema>;

const marketplaceSchema = record({
  name: z.string(),
  /** Its folder; of a repository, the copy on this computer. */
  path: z.optional(z.string()),
  /** Of the repository. */
  address: z.optional(z.string()),
  interface: looks,
  isCustomMarketplace: z.optional(z.boolean()),
  plugins: z.array(marketplacePluginSchema),
});
export type Marketplace = z.infer<typeof marketplaceSchema>;

/** What an agent found when it last asked a tool server. */
const toolServerStatusSchema = record({
  name: z.string(),
  url: z.optional(z.string()),
  /** By name. */
  tools: z.optional(z.record(z.string(), z.unknown())),
  /** "notLoggedIn", "oAuth", "bearerToken", "unsupported" or another; absent while nobody has asked. */
  authStatus: z.optional(z.string()),
  /** It didn't start or answer. */
  hasFailed: z.optional(z.boolean()),
  /** Why, in the agent's words. */
  problem: z.optional(z.string()),
});
export type ToolServerStatus = z.infer<typeof toolServerStatusSchema>;

/** Every skill, tool server and plugin, whichever agent or folder it comes from. */
export const extensionsSnapshotSchema = record({
  /**
   * What servers said of themselves, and those that came with plugins. Null is what couldn't be read, here and
   * below: `errors` has a sentence for it.
   */
  mcp: z.nullable(record({ data: z.array(toolServerStatusSchema) })),
  plugins: z.nullable(record({ marketplaces: z.array(marketplaceSchema) })),
  managedMcp: z.array(managedToolServerSchema),
  waitingMcp: z.optional(z.array(waitingServerSchema)),
  sharedSkills: z.array(record({ path: z.string() })),
  runtimeSkills: z.array(catalogueSkillSchema),
  curatedSkills: z.array(catalogueSkillSchema),
  pluginSkills: z.array(pluginSkillSchema),
  importedSkills: z.array(skillSchema),
  /** What an agent brings itself. */
  systemSkills: z.array(
    record({ id: z.string(), agent: z.string(), titleKey: z.string(), descKey: z.string() }),
  ),
  curatedPlugins: z.array(curatedPluginSchema),
  officialMcp: z.array(connectorSchema),
  /** "cloud": told by the workspace service alone, without a program on this computer. */
  transport: z.optional(z.string()),
  /** Connectors that need such a program then. */
  localOnly: z.optional(z.array(z.string())),
  /** Without it nothing leads to Google Workspace. */
  googleWorkspaceOffered: z.boolean(),
  googleWorkspaceConnected: z.boolean(),
  /** What could not be loaded, in words. */
  errors: z.array(z.string()),
});
export type ExtensionsSnapshot = z.infer<typeof extensionsSnapshotSchema>;

/** A tool server to add, or to put in the place of one with the same name. */
export interface ToolServerInput {
  name: string;
  /** A remote server; or `command` and `args` for one that runs here. */
  url?: string;
  command?: string;
  args?: string[];
  env?: Record<string, string>;
  headers?: Record<string, string>;
  enabled?: boolean;
  /** Keep what is saved, since pages never see the values. */
  preserveEnv?: boolean;
  preserveHeaders?: boolean;
}

export const customizationKindSchema = z.enum(["agents", "rules", "hooks"]);

/** An agent, a set of rules or the hooks that the user wrote. */
export const customizationSchema = record({
  kind: customizationKindSchema,
  name: z.string(),
  content: z.string(),
  /** Of the text that was loaded; absent for a new one. */
  revision: z.optional(z.string()),
  mainAgent: z.optional(z.boolean()),
});
export type Customization = z.infer<typeof customizationSchema>;

/** Rules such as "command(git push)". */
const permissionRulesSchema = record({
  allow: z.array(z.string()),
  ask: z.array(z.string()),
  deny: z.array(z.string()),
});
export type PermissionRules = z.infer<typeof permissionRulesSchema>;

export const localSettingsSchema = record({
  permissions: permissionRulesSchema,
  /** Absent while nothing was saved. */
  revision: z.optional(z.nullable(z.string())),
});
export type LocalSettings = z.infer<typeof localSettingsSchema>;
