import { mkdtempSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { run } from "@zundra/system/run";
import { onTestFinished } from "vitest";
import { codexEnvironment, realCodex } from "../real-codex.ts";

/** A home for one test in which Codex's models come from the gateway at `address`. */
export async function codexHome(address: string): Promise<string> {
  const home = mkdtempSync(join(tmpdir(), "zundra-codex-home-"));
  onTestFinished(() => rmSync(home, { recursive: true, force: true }));
  const catalog = join(home, "models.json");
  writeFileSync(catalog, JSON.stringify({ models: [await geminiModel()] }));
  const config = `
    model_catalog_json = "${catalog}"
    model = "gemini-4-neon"
    model_provider = "zundra"
    [features]
    goals = false
    [model_providers.zundra]
    name = "Zundra"
    base_url = "${address}/v1"
    env_key = "ZUNDRA_KEY"
  `;
  writeFileSync(join(home, "config.toml"), config);
  return home;
}

/** One of the tool's own models under another name: it then gives this one the same tools. */
async function geminiModel(): Promise<object> {
  const { executable } = await realCodex();
  const { stdout } = await run(executable, ["debug", "models"], {
    env: codexEnvironment(),
    timeoutMs: 30_000,
    maximumBytes: 2 ** 26,
  });
  const { models } = JSON.parse(stdout.toString()) as { models: { slug: string }[] };
  const template = models.find(({ slug }) => slug === "gpt-5.5");
  return { ...template, slug: "gemini-4-neon", supports_search_tool: false, upgrade: null };
}
