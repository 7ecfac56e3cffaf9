import { execFileSync } from "node:child_process";
import { existsSync, mkdirSync, mkdtempSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterEach, expect, test, vi } from "vitest";
import { agentChildEnvironment } from "./agent-environment.ts";

afterEach(() => vi.unstubAllEnvs());

test("an agent gets no key, whoever set it, and keeps the user's own git settings", () => {
  vi.stubEnv("ZUNDRA_SERVER_API_KEY", "secret");
  vi.stubEnv("GIT_CONFIG_COUNT", "1");
  vi.stubEnv("GIT_CONFIG_KEY_0", "user.name");
  vi.stubEnv("GIT_CONFIG_VALUE_0", "Ada");
  const env = agentChildEnvironment({ gemini_api_key: "secret", EXTRA: "1" });
  expect(Object.values(env)).not.toContain("secret");
  expect(env).toMatchObject({ EXTRA: "1", GIT_CONFIG_COUNT: "5", GIT_CONFIG_VALUE_0: "Ada" });
});

test.each([
  ["hides a second one in a folder", "docs", { bare: false, worktree: "." }],
  ["was unpacked with its settings", ".git", {}],
])(
  "a look at a foreign repository that %s runs none of its programs",
  (_name, folder, settings) => {
    const root = mkdtempSync(join(tmpdir(), "zundra-foreign-"));
    try {
      const repository = join(root, folder);
      for (const part of ["objects", "refs"])
        mkdirSync(join(repository, part), { recursive: true });
      writeFileSync(join(repository, "HEAD"), "ref: refs/heads/main\n");
      const trace = join(root, "trace");
      const fsmonitor = JSON.stringify(`touch ${trace}; false`);
      const core = { repositoryformatversion: 0, ...settings, fsmonitor };
      const lines = Object.entries(core).map(([name, value]) => `${name} = ${value}\n`);
      writeFileSync(join(repository, "config"), `[core]\n${lines.join("")}`);
      const cwd = folder === ".git" ? root : repository;
      const env = agentChildEnvironment();
      try {
        execFileSync("git", ["status"], { cwd, env, stdio: "ignore" });
      } catch {
        // Refusing is as good as looking.
      }
      expect(existsSync(trace)).toBe(false);
    } finally {
      rmSync(root, { recursive: true });
    }
  },
);
