import { mkdtempSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { onTestFinished } from "vitest";
import { type RealAgent, realAgent } from "./real-agents.ts";

export type { RealAgent as RealCodex };

export const realCodex = (): Promise<RealAgent> => realAgent("codex");

/** An environment with a home folder of its own, without account or settings, for one test. */
export function codexEnvironment(): Record<string, string | undefined> {
  const home = mkdtempSync(join(tmpdir(), "zundra-codex-home-"));
  onTestFinished(() => rmSync(home, { recursive: true, force: true }));
  return { PATH: process.env.PATH, HOME: home, USERPROFILE: home };
}
