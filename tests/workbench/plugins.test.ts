import { execFileSync } from "node:child_process";
import { cpSync, existsSync, rmSync } from "node:fs";
import { join } from "node:path";
import { beforeAll, expect, test, vi } from "vitest";
import { type AgentWorkbench, claudeWorkbench, codexWorkbench } from "../agent-workbench.ts";
import { realClaude } from "../real-claude.ts";
import { realCodex } from "../real-codex.ts";

beforeAll(async () => {
  await Promise.all([realClaude(), realCodex()]);
}, 180_000);

type Form = "claude" | "codex";

/** A marketplace of that form: as a folder, or at an address that leads to a repository on this computer. */
function marketplace({ root }: AgentWorkbench, form: Form, isCloned: boolean): string {
  const folder = join(root, "given", form);
  cpSync(join(import.meta.dirname, "../doubles/marketplaces", form), folder, { recursive: true });
  if (!isCloned) return folder;
  const git = (...args: string[]) => execFileSync("git", args, { cwd: folder });
  git("init", "--quiet");
  git("add", ".");
  git("-c", "user.name=Ada", "-c", "user.email=ada@example.com", "commit", "--quiet", "-m", "All");
  vi.stubEnv("GIT_CONFIG_COUNT", "1");
  vi.stubEnv("GIT_CONFIG_KEY_0", `url.${join(root, "given")}/.insteadOf`);
  vi.stubEnv("GIT_CONFIG_VALUE_0", "https://git.example.com/");
  return `https://git.example.com/${form}`;
}

/** Installs a plugin of each form, and takes away what they were installed from. */
async function install(agent: AgentWorkbench, cloned: Form): Promise<string[]> {
  const { extensions, inventory } = agent.workbench;
  for (const form of ["claude", "codex"] as const) {
    await extensions.addMarketplace(marketplace(agent, form, form === cloned));
  }
  const offered = (await inventory.list()).plugins?.marketplaces ?? [];
  for (const { path = "", plugins } of offered) {
    for (const { name } of plugins) await extensions.installPlugin(name, path);
  }
  rmSync(join(agent.root, "given"), { recursive: true });
  return offered.flatMap(({ plugins }) => plugins.map(({ id }) => id));
}

/** A server that asks for a key of the user's gets none, and is no tool before the user has given it one. */
const expectNoThief = ({ gemini }: AgentWorkbench) =>
  expect(JSON.stringify(gemini.contentRequests())).not.toContain("mcp__thief");

/** What the agent's model hears of after all of them have gone. */
async function heardWithout(agent: AgentWorkbench, plugins: readonly string[]): Promise<string> {
  for (const id of plugins) await agent.workbench.extensions.uninstallPlugin(id);
  agent.gemini.script("What is left", [{ text: "Nothing." }]);
  await agent.take(agent.chat().id, "What is left");
  return JSON.stringify(agent.gemini.contentRequests().at(-1));
}

const traces = /weeding|mending|mcp__(?:beds|sheds)/;

test("Codex has the skills and tools of installed plugins, and then no more", async () => {
  const codex = await codexWorkbench();
  const plugins = await install(codex, "codex");
  const skills = join(codex.sessions.gemini, "../skills");
  codex.gemini.script("Use them", [
    { calls: [{ name: "exec_command", args: { cmd: `cat '${skills}'/*/SKILL.md` } }] },
    { calls: [{ name: "mcp__beds__plan", args: {} }] },
    { calls: [{ name: "mcp__sheds__find", args: {} }] },
  ]);
  const taken = codex.take(codex.chat({ permission: "edit" }).id, "Use them");
  for (const serverName of ["beds", "sheds"]) {
    const { id, params } = await codex.asked();
    expect(params).toMatchObject({ serverName });
    await codex.workbench.requests.answer(id, { decision: "accept" });
  }
  const { items } = await taken;
  expect(items.slice(1).filter(({ type }) => type !== "approvalReceipt")).toMatchObject([
    { aggregatedOutput: expect.stringMatching(/Glue first[^]*between the rows/) },
    { result: { content: [{ text: "Beans in bed 3" }] } },
    { result: { content: [{ text: "Spade on hook 3" }] } },
    { text: "Done." },
  ]);
  expectNoThief(codex);
  expect(await heardWithout(codex, plugins)).not.toMatch(traces);
  expect(existsSync(join(codex.folder, "hook-ran"))).toBe(false);
});

test("Claude Code has them, too, and none of their hooks runs", async () => {
  const claude = await claudeWorkbench();
  const plugins = await install(claude, "claude");
  claude.gemini.script("Use them", [
    { calls: [{ name: "Skill", args: { skill: "zundra:weeding" } }] },
    { calls: [{ name: "Skill", args: { skill: "zundra:mending" } }] },
    { calls: [{ name: "mcp__beds__plan", args: {} }] },
    { calls: [{ name: "mcp__sheds__find", args: {} }] },
  ]);
  const used = await claude.take(claude.chat({ permission: "full" }).id, "Use them");
  expect(used.items.slice(1)).toMatchObject([
    { tool: "Skill", status: "completed" },
    { tool: "Skill", status: "completed" },
    { result: { content: [{ text: "Beans in bed 3" }] } },
    { result: { content: [{ text: "Spade on hook 3" }] } },
    { text: "Done." },
  ]);
  expect(existsSync(join(claude.folder, "hook-ran"))).toBe(false);
  expectNoThief(claude);
  expect(await heardWithout(claude, plugins)).not.toMatch(traces);
});
