import { readFileSync } from "node:fs";
import { join } from "node:path";
import { modelCatalog } from "@zundra/protocol/models";
import { parse } from "smol-toml";
import { expect, test } from "vitest";
import { codexConfig, codexModelCatalog } from "./config.ts";

test("the tool's configuration keeps what the tool wrote, but never its trust in folders", () => {
  const previous = `
    model = "old"
    [projects."/somewhere"]
    trust_level = "trusted"
    [mcp_servers.removed]
    command = "old"
    [[skills.config]]
    path = "/skills/a/SKILL.md"
    enabled = false`;
  const toolServers = '[mcp_servers.mine]\nenabled = true\ncommand = "serve"\n';
  const gateway = { port: 4000, modelCatalog: "/home/models.json" };
  const text = codexConfig({ home: "/home", gateway, toolServers, previous });
  expect(parse(text)).toMatchObject({
    model_provider: "zundra",
    model_providers: { zundra: { base_url: "http://127.0.0.1:4000/v1" } },
    default_permissions: "folder-read",
    features: { goals: false, plugins: false },
    shell_environment_policy: { exclude: ["ZUNDRA_KEY", "RUST_LIB_BACKTRACE"] },
    mcp_servers: { mine: { command: "serve" } },
    skills: { config: [{ path: "/skills/a/SKILL.md", enabled: false }] },
    permissions: { "folder-read": { filesystem: { "/home/.engine-bundle": "read" } } },
  });
  expect(text).not.toMatch(/trust_level|removed|"old"/);

  const native = codexConfig({ home: "/home", toolServers: "", previous: "no [ configuration" });
  expect(parse(native)).not.toHaveProperty("model_provider");
  // A plugin that the tool has by itself could run hooks.
  const withPlugin = codexConfig({ home: "/home", toolServers, previous: "[plugins.mine]" });
  expect(parse(withPlugin)).not.toHaveProperty("plugins");
});

test("the tool learns of every Gemini model, each with its own levels", () => {
  const path = join(import.meta.dirname, "../../../resources/codex-model-template.json");
  const { models } = codexModelCatalog(JSON.parse(readFileSync(path, "utf8")));
  expect(models).toHaveLength(modelCatalog.length + 1);
  expect(models[0]).toMatchObject({ slug: "auto", supports_search_tool: false });
  const levels = models.map(
    (model) =>
      (model as { supported_reasoning_levels: object[] }).supported_reasoning_levels.length,
  );
  expect(levels.slice(1)).toEqual(modelCatalog.map(({ thinkingLevels }) => thinkingLevels.length));
});
