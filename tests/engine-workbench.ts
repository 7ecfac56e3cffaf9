import { join } from "node:path";
import { Agents } from "../main/workbench/agents/agents.ts";
import { engineHost } from "../main/workbench/engine/host.ts";
import { ZundraGoogleAccount } from "../main/workbench/google/account/google-account.ts";
import type { RuntimeDependencies } from "../main/workbench/provisioning/runtime-dependencies.ts";
import { type BenchOptions, openWorkbench } from "./agent-workbench.ts";
import { type EngineDouble, installEngineDouble } from "./doubles/engine/engine-double.ts";

type Setting = Parameters<typeof installEngineDouble>[1];

/**
 * A Workbench in which the program's own engine works: its double, on the double of the Gemini API, or on a Google
 * account that is connected.
 */
export async function engineWorkbench(
  { hasGoogleAccount = false, ...options }: BenchOptions & { hasGoogleAccount?: boolean } = {},
  setting: Setting = {},
) {
  let engine: EngineDouble | undefined;
  let googleAccount: ZundraGoogleAccount | undefined;
  const bench = await openWorkbench(options, async (root) => {
    engine = installEngineDouble(join(root, "engine"), setting);
    const dependencies = { on: () => {} } as unknown as RuntimeDependencies;
    const ownEngine = engineHost({ dependencies, testEngine: engine.executable });
    if (hasGoogleAccount) {
      const resolve = () => ownEngine.resolve();
      googleAccount = new ZundraGoogleAccount({ root, isSupported: true, resolve });
      await googleAccount.connect();
      await googleAccount.waitForHydration();
    }
    return {
      maker: undefined,
      sessions: { gemini: join(root, "runtime/zundra"), maker: "" },
      engines: { dependencies },
      ownEngine,
      googleAccount,
      makeAgents: (surroundings) => new Agents(surroundings),
      chat: { model: "gemini-4-hydrogen", effort: "medium" },
    };
  });
  return Object.assign(bench, { engine: engine as EngineDouble, googleAccount: googleAccount! });
}
