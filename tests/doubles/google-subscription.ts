import { mkdtempSync, realpathSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import type { TestContext } from "vitest";
import { systemProbe } from "../../main/workbench/engine/processes/process-probe.ts";
import { ZundraGoogleAccount } from "../../main/workbench/google/account/google-account.ts";
import { installEngineDouble } from "./engine/engine-double.ts";

/**
 * A program's folder with the engine's double in it, in which a Google account is connected. Each test has its own, so
 * all can run at once.
 */
export async function connectedSubscription({
  onTestFinished,
}: Pick<TestContext, "onTestFinished">) {
  const root = realpathSync(mkdtempSync(join(tmpdir(), "zundra-subscription-")));
  const double = installEngineDouble(join(root, "engine"), { version: "1.5.9" });
  const { executable: binary, version } = double;
  const engine = { resolve: async () => ({ binary, version }), probe: systemProbe() };
  const account = new ZundraGoogleAccount({ root, isSupported: true, resolve: engine.resolve });
  onTestFinished(async () => {
    await account.stop();
    rmSync(root, { recursive: true, force: true });
    const [fault] = double.faults();
    if (fault) throw new Error(fault);
  });
  await account.connect();
  await account.waitForHydration();
  return { root, double, engine, account };
}
