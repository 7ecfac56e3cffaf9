import type { AgentModel } from "@zundra/protocol/records/agents";
import type { AgentChoice } from "../contracts/chat-routing.ts";
import type { AgentRuntime } from "../contracts/runtime-contract.ts";

export interface ClaudeInstallation {
  installed: boolean;
  /** The program can work with it. */
  allowed: boolean;
  version: string | null;
  /** Says to the user how it stands. */
  detail: string;
  installedSource?: "bundled" | "local" | "private" | undefined;
}

export interface ClaudeAccount {
  signedIn: boolean;
  /** Holds "api" when the user's own key pays. */
  authMethod?: string | undefined;
}

/** Claude Code, as far as the agents' room must know it. `claude/` gives it. */
export interface ClaudeAgent {
  /** On the user's own account, or on Gemini: always the same object for the same of the two. */
  runtimeFor: (choice: AgentChoice) => AgentRuntime;
  /** Looks for the tool anew; installs nothing. */
  inspect: () => Promise<ClaudeInstallation>;
  /** The same after the program has updated the user's copy. */
  inspectUpdated: () => Promise<ClaudeInstallation>;
  /** Remembered until the account changes. */
  accountStatus: () => Promise<ClaudeAccount>;
  /** At once, from the last reading. */
  knownModels: () => readonly AgentModel[];
  /** Those of the signed-in account; none when nobody is. */
  models: (refresh?: boolean) => Promise<readonly AgentModel[]>;
  /** `onEnd` hears whether it succeeded, once. */
  connectAccount: (onEnd: (succeeded: boolean) => void) => Promise<{ authUrl: string }>;
  cancelLogin: () => Promise<void>;
  /** Ends the gateway and what runs on it; the user's own account goes on. */
  stopInference: () => Promise<void>;
  stop: () => Promise<void>;
}
