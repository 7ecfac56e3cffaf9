import { mkdtempSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { run } from "@zundra/system/run";
import { onTestFinished } from "vitest";
import { codexConfig, codexModelCatalog } from "../../main/workbench/codex/config.ts";
import { codexEnvironment, realCodex } from "../real-codex.ts";

/** The program's own home for Codex, for one test, with the gateway at `address`. */
export async function codexHome(address: string): Promise<string> {
  const home = mkdtempSync(join(tmpdir(), "zundra-codex-home-"));
  onTestFinished(() => rmSync(home, { recursive: true, force: true }));
  const modelCatalog = join(home, "models.json");
  writeFileSync(modelCatalog, JSON.stringify(codexModelCatalog(await modelTemplate())));
  const gateway = { port: Number(new URL(address).port), modelCatalog };
  writeFileSync(join(home, "config.toml"), codexConfig({ home, gateway, toolServers: "" }));
  return home;
}

/** One of the tool's own models: Gemini's then get the same tools. */
async function modelTemplate(): Promise<unknown> {
  const { executable } = await realCodex();
  const { stdout } = await run(executable, ["debug", "models"], {
    env: codexEnvironment(),
    timeoutMs: 30_000,
    maximumBytes: 2 ** 26,
  });
  const { models } = JSON.parse(stdout.toString()) as { models: { slug: string }[] };
  const template = models.find(({ slug }) => slug === "gpt-5.5");
  return { ...template, supports_search_tool: false, upgrade: null };
}
