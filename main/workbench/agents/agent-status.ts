import { existsSync } from "node:fs";
import { billingSourceLabels } from "@zundra/protocol/agents";
import type { AgentStatus } from "@zundra/protocol/records/agents";
import type { GoogleBilling } from "@zundra/protocol/records/choices";
import type { ClaudeAccount, ClaudeInstallation } from "../claude/claude-agent.ts";
import type { EngineOptions } from "../workbench-options.ts";
import type { OwnEngineStatus } from "./own-engine.ts";

export interface AgentFacts {
  engines: Pick<EngineOptions, "core" | "dependencies" | "getCoreBinary">;
  /** Who pays for Gemini. */
  billing: GoogleBilling;
  isCodexSignedIn: boolean;
  /** The user's AI plan with Google. */
  subscription?: { isConnected: boolean; isPreferred: boolean } | undefined;
  /** Of the program's own engine, where this system has it. */
  ownEngine?: OwnEngineStatus | undefined;
  claude?: ClaudeInstallation & Partial<ClaudeAccount>;
}

/** How each agent stands, in the words that settings show. */
export function agentStatus(facts: AgentFacts): AgentStatus[] {
  const { engines, billing, isCodexSignedIn, subscription, ownEngine, claude } = facts;
  const gemini = billingSourceLabels[billing] ?? "Google API";
  const codex = {
    ...codexTool(engines),
    permissions: "Codex sandbox and approvals",
    steering: true,
  };
  const { isConnected = false, isPreferred = false } = subscription ?? {};
  const payer = isConnected && isPreferred ? "Google subscription" : gemini;
  return [
    { id: "zundra", ...codex, ...ownEngine, signedIn: isConnected, billing: payer },
    {
      id: "codex",
      ...codex,
      signedIn: isCodexSignedIn,
      billing: isCodexSignedIn ? `Codex account or ${gemini}` : `${gemini} via Codex`,
    },
    ...(claude ? [claudeCode(claude, engines, gemini)] : []),
  ];
}

/** Of the tool on which both "codex" and "zundra" work. */
function codexTool({ core, dependencies, getCoreBinary }: AgentFacts["engines"]) {
  if (!core) {
    const ready = isThere(getCoreBinary);
    return { ready, available: ready, installed: ready, canPrepare: false };
  }
  const { phase, installedSource, downloadBytes, version = null, ...told } = core.snapshot;
  // Whoever needs it while it is checked waits for that; nothing has to be fetched again.
  const ready = phase === "ready" || (phase === "checking" && isPrepared(dependencies));
  const canPrepare = !ready && dependencies.canPrepare("codex");
  return {
    ready,
    available: ready || canPrepare,
    canPrepare,
    installed: ready,
    installedSource,
    downloadBytes,
    version,
    detail: told.error ?? told.localReason ?? "",
  };
}

function isPrepared(dependencies: AgentFacts["engines"]["dependencies"]): boolean {
  try {
    return dependencies.cachedCodex() !== undefined;
  } catch {
    return false;
  }
}

function isThere(find: () => string): boolean {
  try {
    return existsSync(find());
  } catch {
    return false;
  }
}

function claudeCode(
  claude: NonNullable<AgentFacts["claude"]>,
  { dependencies }: AgentFacts["engines"],
  gemini: string,
): AgentStatus {
  const { allowed, installed, installedSource, version, detail, signedIn = false } = claude;
  const canPrepare = !allowed && !installedSource && dependencies.canPrepare("claude");
  const account = claude.authMethod?.includes("api") ? "Anthropic API" : "Claude account";
  return {
    id: "claude",
    ready: allowed,
    available: allowed || canPrepare,
    canPrepare,
    installed,
    installedSource: allowed ? (installedSource ?? null) : null,
    downloadBytes: dependencies.downloadBytes("claude"),
    version,
    detail,
    signedIn,
    billing: signedIn ? account : `${gemini} via Claude Code`,
    permissions: "Claude Code tool approvals; commands and MCP have their own access",
    steering: false,
  };
}
