import { run } from "@zundra/system/run";
import {
  zundraAcpDeliverySupportedPlatform,
  zundraAcpSupportedPlatform,
} from "../provisioning/engine-artifacts.ts";
import type { RuntimeDependencies } from "../provisioning/runtime-dependencies.ts";
import { systemProbe } from "./processes/process-probe.ts";
import type { ProcessProbe } from "./processes/probe.ts";

export interface EngineProgram {
  /** An absolute path. */
  binary: string;
  version: string;
  /** Included in the application package, installed by the user, or fetched by the program. */
  source?: "bundled" | "local" | "private";
}

/**
 * Whether this computer has an engine, and which. The only place that knows of systems and of tests: nobody else
 * asks for the platform.
 */
export interface EngineHost {
  /** There is an engine for this system, whether or not it is installed yet. Never changes while the program runs. */
  readonly isSupported: boolean;
  /** It can keep a Google account of the user's apart from all others, and work on it. */
  readonly mayUseGoogleAccount: boolean;
  /** Tells whose a connection is; nothing on a system that can't. */
  readonly probe: ProcessProbe | undefined;
  /** The engine to run; nothing while none is installed. */
  resolve(): Promise<EngineProgram | undefined>;
}

export interface EngineHostOptions {
  dependencies: RuntimeDependencies;
  /** An executable that takes the engine's place in a program under test. */
  testEngine?: string | undefined;
}

/** Both are known before anything else of the program is made. */
export const hasEngine = (testEngine: string | undefined): boolean =>
  Boolean(testEngine) || zundraAcpDeliverySupportedPlatform();

export const mayUseGoogleAccount = (testEngine: string | undefined): boolean =>
  Boolean(testEngine) || zundraAcpSupportedPlatform();

export function engineHost({ dependencies, testEngine }: EngineHostOptions): EngineHost {
  const facts = {
    isSupported: hasEngine(testEngine),
    mayUseGoogleAccount: mayUseGoogleAccount(testEngine),
    probe: systemProbe(),
  };
  if (!testEngine) {
    return { ...facts, resolve: () => dependencies.zundraAcp.resolve() };
  }
  let found: Promise<EngineProgram> | undefined;
  return {
    ...facts,
    resolve: () => {
      found ??= readEngineVersion(testEngine).then((version) => ({
        binary: testEngine,
        version,
        source: "local",
      }));
      // A failure may pass.
      found.catch(() => (found = undefined));
      return found;
    },
  };
}

async function readEngineVersion(binary: string): Promise<string> {
  const { stdout } = await run(binary, ["--version"], {
    env: { PATH: process.env.PATH },
    timeoutMs: 15_000,
    maximumBytes: 4096,
  });
  const version = /^agy (\d+\.\d+\.\d+)$/.exec(stdout.toString().trim())?.[1];
  if (!version) throw new Error("The Zundra engine under test doesn't tell its version.");
  return version;
}
