import { mkdtempSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import type { WorkbenchEvent } from "@zundra/protocol/records/events";
import { createWorkbench } from "../../main/workbench/create-workbench.ts";
import type { RuntimeDependencies } from "../../main/workbench/provisioning/runtime-dependencies.ts";
import type { AgentRuntime } from "../../main/workbench/contracts/runtime-contract.ts";
import type { Workbench } from "../../main/workbench/workbench.ts";
import type { WorkbenchOptions } from "../../main/workbench/workbench-options.ts";
import { scriptedAgents } from "./scripted-runtime.ts";

export interface TestWorkbench {
  root: string;
  workbench: Workbench;
  /** With which it was made. */
  options: WorkbenchOptions;
  events: WorkbenchEvent[];
  problems: unknown[];
  /** The same home after the program was killed. */
  restart: (runtime?: AgentRuntime) => TestWorkbench;
  close: () => Promise<void>;
}

export const noCapabilities = () => ({
  googleSearch: false,
  urlContext: false,
  imageGeneration: false,
  chartRendering: false,
});

/** A Workbench on a home of its own, on which one scripted agent does everything. */
export function testWorkbench(
  runtime: AgentRuntime,
  changes: Partial<WorkbenchOptions> = {},
  root = mkdtempSync(join(tmpdir(), "zundra-workbench-")),
): TestWorkbench {
  const events: WorkbenchEvent[] = [];
  const problems: unknown[] = [];
  const options: WorkbenchOptions = {
    root,
    paying: {
      // No title is asked for without a key for it.
      getKey: () => "key",
      getMediaKey: () => null,
      getCapabilities: noCapabilities,
    },
    account: {},
    engines: {
      getCoreBinary: () => "",
      dependencies: {} as unknown as RuntimeDependencies,
      templatePath: "",
    },
    makeAgents: () => scriptedAgents(runtime),
    onProblem: (problem) => problems.push(problem),
    ...changes,
  };
  const workbench = createWorkbench(options);
  workbench.events.on("event", (event) => events.push(structuredClone(event)));
  return {
    root,
    workbench,
    options,
    events,
    problems,
    restart: (next = runtime) => testWorkbench(next, changes, root),
    close: async () => {
      await workbench.ending.stop();
      rmSync(root, { recursive: true, force: true });
    },
  };
}
