import { mkdirSync, mkdtempSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { onTestFinished } from "vitest";
import { type RealAgent, realAgent } from "./real-agents.ts";

export const realClaude = (): Promise<RealAgent> => realAgent("claude");

/**
 * An environment with a home and settings of its own, for one test; the service at `address` takes the
 * place of the maker's.
 */
export function claudeEnvironment(address: string): Record<string, string | undefined> {
  const home = mkdtempSync(join(tmpdir(), "zundra-claude-home-"));
  onTestFinished(() => rmSync(home, { recursive: true, force: true }));
  mkdirSync(join(home, "config"));
  return {
    PATH: process.env.PATH,
    HOME: home,
    USERPROFILE: home,
    CLAUDE_CONFIG_DIR: join(home, "config"),
    ANTHROPIC_BASE_URL: address,
    ANTHROPIC_AUTH_TOKEN: "token",
    ENABLE_TOOL_SEARCH: "false",
    DISABLE_AUTOUPDATER: "1",
    CLAUDE_CODE_DISABLE_NONESSENTIAL_TRAFFIC: "1",
    // Tests may run as root, where the tool otherwise refuses to work without questions.
    IS_SANDBOX: "1",
  };
}
