import { readFileSync } from "node:fs";
import { dirname, join } from "node:path";

/** What a scripted model does in one step, all of it in this order. */
export interface ScriptedStep {
  thought?: string;
  text?: string;
  calls?: { name: string; args?: Record<string, unknown> }[];
  /** Session updates that the engine sends before the step's own, as they stand. */
  updates?: Record<string, unknown>[];
  /** An address that the user is asked to open, before the model speaks. */
  opens?: string;
  /** Milliseconds before the step begins. */
  pauseMs?: number;
  usage?: { input?: number; cached?: number; output?: number; thinking?: number };
}

/** What happens when somebody writes a message that holds `prompt`. */
export interface Script {
  prompt: string;
  /** Sent before the first answer of the model. */
  updates?: Record<string, unknown>[];
  /** Takes the place of the model, which is then never called. */
  steps?: ScriptedStep[];
}

/** One piece of bad luck. It strikes once, in whatever process comes by first, unless it is `always`. */
export interface BadLuck {
  name: string;
  /** Where it strikes: a method, a hook's event, or what the README says for its name. */
  at?: string;
  value?: unknown;
  always?: boolean;
}

/** What `agy.json` beside the program says. */
export interface Setting {
  version: string;
  /** What `agy update` makes of it. */
  newerVersion?: string;
  scripts: Script[];
  luck: BadLuck[];
  /** Authorities, in PEM, whose tool servers are trusted besides the system's. */
  certificates: string[];
  /** Between `mcp`, the server's name and the tool's. */
  toolSeparator: "_" | "__";
  /** Who signs in with Google, and with which plan. */
  account: {
    email: string;
    tier: string | { name: string };
    /** What is left, as the status line tells it. */
    quota?: Record<string, unknown>;
  };
}

export const programFolder = dirname(process.execPath);
export const settingFile = join(programFolder, "agy.json");

export function readSetting(): Setting {
  let given: Partial<Setting> = {};
  try {
    given = JSON.parse(readFileSync(settingFile, "utf8")) as Partial<Setting>;
  } catch (error) {
    if ((error as NodeJS.ErrnoException).code !== "ENOENT") throw error;
  }
  return {
    version: "1.5.20",
    scripts: [],
    luck: [],
    certificates: [],
    toolSeparator: "_",
    account: { email: "ana@example.com", tier: "g1-pro-tier" },
    ...given,
  };
}
