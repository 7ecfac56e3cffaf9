import type { AgentUpdatePlan } from "@zundra/protocol/records/updates";
import type { Installation } from "./installation.ts";
import type { UpdateStep } from "./update-rows.ts";

/** A plan, and exactly what it was made for. */
export interface KeptPlan {
  shown: AgentUpdatePlan;
  installation: Installation;
  steps: readonly UpdateStep[];
}
