import { settings } from "@zundra/protocol/settings";

/** An agent that can be kept up to date, by the program or by its publisher. */
export interface UpdateTarget {
  name: string;
  /** Where its publisher tells how to update it. */
  officialUrl: string;
  /** What starts a command-line tool. */
  command?: string;
  npmPackage?: string;
  /** Its names at Homebrew. */
  brewNames?: readonly string[];
  /** Where a desktop app lies, the usual place first. */
  apps?: readonly string[];
}

const { codex, codexApp, claudeCode, claudeApp, antigravity } = settings.releases.officialPages;

/** In the order in which they are listed. */
const updateTargets = {
  "codex-cli": {
    name: "Codex CLI",
    officialUrl: `https://${codex}/docs/codex/cli`,
    command: "codex",
    npmPackage: "@openai/codex",
    brewNames: ["codex"],
  },
  "claude-code-cli": {
    name: "Claude Code CLI",
    officialUrl: `https://${claudeCode}/docs/en/setup#update-claude-code`,
    command: "claude",
    npmPackage: "@anthropic-ai/claude-code",
    brewNames: ["claude-code", "claude-code@latest"],
  },
  "antigravity-cli": {
    name: "Antigravity CLI",
    officialUrl: `https://${antigravity}/docs/cli-reference`,
    command: "agy",
  },
  "codex-app": {
    name: "Codex desktop",
    officialUrl: `https://${codexApp}/download`,
    apps: ["/Applications/ChatGPT.app", "/Applications/Codex.app"],
  },
  "claude-app": {
    name: "Claude desktop",
    officialUrl: `https://${claudeApp}/download`,
    apps: ["/Applications/Claude.app"],
  },
  "antigravity-app": {
    name: "Antigravity",
    officialUrl: `https://${antigravity}/download`,
    apps: ["/Applications/Antigravity.app"],
  },
  "antigravity-ide": {
    name: "Antigravity IDE",
    officialUrl: `https://${antigravity}/download`,
    apps: ["/Applications/Antigravity IDE.app"],
  },
  "bundled-codex": {
    name: "Zundra's Codex engine",
    officialUrl: `https://${codex}/docs/codex/cli`,
  },
  "bundled-antigravity": { name: "Zundra engine", officialUrl: settings.web.homePage },
} as const satisfies Record<string, UpdateTarget>;

export type UpdateTargetId = keyof typeof updateTargets;

export const targetIds = Object.keys(updateTargets) as UpdateTargetId[];

export const targetOf = (id: UpdateTargetId): UpdateTarget => updateTargets[id];

export function checkedTarget(id: string): UpdateTargetId {
  if (!Object.hasOwn(updateTargets, id)) throw new Error("Choose an available agent.");
  return id as UpdateTargetId;
}
