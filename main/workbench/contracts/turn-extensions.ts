import type { RuntimeSkill, RuntimeToolServer } from "./runtime-contract.ts";

/** What the user has added to all agents. `extensions/` gives it. */
export interface TurnExtensions {
  effectiveMcpServers: () => Readonly<Record<string, RuntimeToolServer>>;
  effectiveSharedSkills: () => readonly RuntimeSkill[];
}
