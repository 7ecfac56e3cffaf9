import { execFileSync } from "node:child_process";
import { existsSync, mkdirSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { beforeAll, expect, test } from "vitest";
import { type AgentWorkbench, claudeWorkbench, codexWorkbench } from "../agent-workbench.ts";
import { realClaude } from "../real-claude.ts";
import { realCodex } from "../real-codex.ts";

beforeAll(async () => {
  await Promise.all([realClaude(), realCodex()]);
}, 180_000);

const server = join(
  import.meta.dirname,
  "../../node_modules/@modelcontextprotocol/server-everything/dist/index.js",
);

/** A project's new worktree, after the user has added a tool server and imported a skill. */
async function prepare({ workbench, folder, root }: AgentWorkbench) {
  const git = (...args: string[]) => execFileSync("git", args, { cwd: folder });
  git("init", "--quiet");
  git("config", "user.email", "ada@example.com");
  git("config", "user.name", "Ada");
  git("commit", "--quiet", "--allow-empty", "--message", "Begin");
  workbench.projects.add(folder);
  const { cwd } = await workbench.folders.createWorktree(folder, "plums");

  const skill = join(root, "given", "plums");
  mkdirSync(skill, { recursive: true });
  writeFileSync(
    join(skill, "SKILL.md"),
    "---\nname: plums\ndescription: About plums\n---\nThey are blue.",
  );
  workbench.extensions.importSkill(skill);
  workbench.extensions.addMcp({
    name: "orchard",
    command: process.execPath,
    args: [server, "stdio"],
  });
  return cwd!;
}

test("Codex uses the user's tool server and skill in a worktree", async () => {
  const codex = await codexWorkbench();
  const cwd = await prepare(codex);
  const { id } = codex.chat({ cwd, permission: "edit" });
  const hook = join(codex.folder, ".git/hooks/pre-commit");
  const skill = join(codex.sessions.gemini, "../skills/plums/SKILL.md");
  // Of a command that fails at the sandbox's border, Codex tells only the model.
  const look = `touch '${hook}'; cat '${skill}'; git log --format=%s`;
  codex.gemini.script("Use them", [
    { calls: [{ name: "exec_command", args: { cmd: look } }] },
    { calls: [{ name: "mcp__orchard__echo", args: { message: "ripe" } }] },
  ]);
  const taken = codex.take(id, "Use them");
  // In the sandbox the agent reads what it needs. A tool server is the user's to allow.
  await codex.workbench.requests.answer((await codex.asked()).id, { decision: "accept" });
  const { items } = await taken;
  expect(items.slice(1).filter(({ type }) => type !== "approvalReceipt")).toMatchObject([
    { aggregatedOutput: expect.stringContaining("They are blue.Begin") },
    { type: "mcpToolCall", result: { content: [{ text: "Echo: ripe" }] } },
    { text: "Done." },
  ]);
  expect(existsSync(hook)).toBe(false);
  // The agent knows of the skill without being told where it lies.
  expect(JSON.stringify(codex.gemini.contentRequests()[0])).toContain("About plums");
});

test("Claude Code uses the user's tool server and skill in a worktree", async () => {
  const claude = await claudeWorkbench();
  const cwd = await prepare(claude);
  const { id } = claude.chat({ cwd, permission: "full" });
  claude.gemini.script("Use them", [
    { calls: [{ name: "Skill", args: { skill: "zundra:plums" } }] },
    { calls: [{ name: "mcp__orchard__echo", args: { message: "ripe" } }] },
    { calls: [{ name: "Bash", args: { command: "git log --format=%s" } }] },
  ]);
  const used = await claude.take(id, "Use them");
  expect(used.items.slice(1)).toMatchObject([
    { tool: "Skill", status: "completed" },
    { result: { content: [{ text: "Echo: ripe" }] } },
    { aggregatedOutput: expect.stringContaining("Begin") },
    { text: "Done." },
  ]);
  expect(JSON.stringify(claude.gemini.contentRequests().at(-1))).toContain("They are blue.");
});
