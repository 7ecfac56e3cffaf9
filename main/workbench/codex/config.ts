import { join } from "node:path";
import { defaultModelId, modelCatalog, resolveGeminiModel } from "@zundra/protocol/models";
import { isRecord } from "@zundra/protocol/values";
import { parse, stringify } from "smol-toml";
import { permissionConfigForEngine } from "../permissions/permission-modes.ts";
import { resourceHook } from "./resource-hook.ts";

/** What the Codex tool is told in its home's `config.toml`. */
export interface CodexConfiguration {
  home: string;
  /** Where models come from when the tool works on Gemini; without it, from the user's own account. */
  gateway?: { port: number; modelCatalog: string } | undefined;
  /** Answers in the place of the maker's service. */
  makerUrl?: string | undefined;
  /** The user's tool servers, as tables of the same language. */
  toolServers: string;
  /** What the file holds now. */
  previous?: string | undefined;
}

/** What the tool writes into the file itself: its switches for skills. */
const ownTables = ["skills"];

export function codexConfig(configuration: CodexConfiguration): string {
  const { home, gateway, makerUrl, toolServers, previous } = configuration;
  const kept = tablesToKeep(previous);
  const keys = {
    ...(gateway && { model_catalog_json: gateway.modelCatalog }),
    ...(makerUrl && { openai_base_url: makerUrl }),
    cli_auth_credentials_store: "file",
    mcp_oauth_credentials_store: "file",
    ...(gateway && {
      model: defaultModelId,
      model_provider: "zundra",
      model_context_window: 1_048_576,
      model_auto_compact_token_limit: 800_000,
      model_reasoning_effort: "medium",
      web_search: "live",
    }),
    default_permissions: "folder-read",
    suppress_unstable_features_warning: true,
    // Each look above the chat's folder takes a sandbox of its own. Threads in a repository look there.
    project_root_markers: [],
    // For threads that nobody listens to any more.
    thread_unload_delay_secs: 60,
    analytics: { enabled: false },
    features: {
      default_mode_request_user_input: true,
      // Of sandboxes that have a network: without it they reach every host, and what listens on this computer.
      network_proxy: true,
      // The tool would begin turns by itself, without end.
      goals: false,
      // Users' plugins come as skills and tool servers, for every agent. With its own, the tool would call its
      // maker and GitHub at each start, and run hooks.
      plugins: false,
      // Without a network the tool waits until it is back. The gateway does so itself: its own absence is final.
      unbounded_connection_retries: !gateway,
    },
    hooks: resourceHook(home),
    tools: { update_plan: { enabled: true } },
    // Commands could otherwise use the gateway, and the user would pay. The other one is for the tool alone.
    shell_environment_policy: { exclude: ["ZUNDRA_KEY", "RUST_LIB_BACKTRACE"] },
    ...(gateway && {
      model_providers: {
        zundra: {
          name: "Zundra",
          base_url: `http://127.0.0.1:${gateway.port}/v1`,
          env_key: "ZUNDRA_KEY",
        },
      },
    }),
    ...kept,
  };
  // Commands run inside of the sandbox, and so does the part of the tool that starts them.
  const readable = [join(home, ".engine-bundle"), join(home, "skills")];
  return [stringify(keys), permissionConfigForEngine(readable), toolServers].join("\n\n");
}

/** Trust in folders is not kept: their own settings could then run programs. */
function tablesToKeep(previous = ""): Record<string, unknown> {
  try {
    const entries = Object.entries(parse(previous));
    return Object.fromEntries(entries.filter(([name]) => ownTables.includes(name)));
  } catch {
    return {};
  }
}

const toolSwitches = [
  "features.shell_tool",
  "features.multi_agent",
  "features.skill_search",
  "features.tool_suggest",
  "features.apps",
  "features.plugins",
  "features.view_image",
  "tools.update_plan.enabled",
];

/** Takes its tools from one thread, the user's tool servers included. */
export function toollessConfig(toolServers: string): Record<string, unknown> {
  const { mcp_servers: servers } = parse(toolServers);
  const names = isRecord(servers) ? Object.keys(servers) : [];
  const switches = [...toolSwitches, ...names.map((name) => `mcp_servers.${name}.enabled`)];
  return { web_search: "disabled", ...Object.fromEntries(switches.map((name) => [name, false])) };
}

interface ModelTemplate {
  supported_reasoning_levels: { effort: string }[];
  [more: string]: unknown;
}

/** Tells the tool of every Gemini model what `template` tells of one. */
export function codexModelCatalog(template: unknown): { models: object[] } {
  if (!isRecord(template) || !Array.isArray(template.supported_reasoning_levels)) {
    throw new Error("The description of models for Codex is damaged.");
  }
  const { supported_reasoning_levels: levels, ...common } = template as ModelTemplate;
  const models = [resolveGeminiModel("auto")!, ...modelCatalog].map((model, priority) => ({
    ...common,
    slug: model.id,
    display_name: model.displayName,
    description: model.description,
    priority,
    default_reasoning_level: model.defaultThinking,
    supported_reasoning_levels: levels.filter(({ effort }) =>
      model.thinkingLevels.some((level) => level === effort),
    ),
    context_window: model.contextWindow,
    max_context_window: model.contextWindow,
  }));
  return { models };
}
