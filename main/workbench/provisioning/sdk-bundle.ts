import { existsSync, readFileSync } from "node:fs";
import { join } from "node:path";
import { pathToFileURL } from "node:url";
import * as z from "zod";

const lockSchema = z.looseObject({
  format: z.literal(1),
  sdkVersion: z.literal("0.1.23"),
  python: z.looseObject({ version: z.literal("3.12.16") }),
  platform: z.string(),
  arch: z.string(),
});

export interface SdkBundleOptions {
  /** The folder with "bundle-lock.json". */
  resources: string;
  /** The script that makes and certifies the bundle. */
  script: string;
  cacheRoot: string;
  networkEnv?: (() => Promise<Record<string, string>>) | undefined;
  fetchImpl?: typeof fetch | undefined;
}

interface PreparationScript {
  prepareZundraSdk(request: {
    lock: unknown;
    cacheRoot: string;
    signal: AbortSignal;
    networkEnv: Record<string, string>;
    fetchImpl: typeof fetch;
  }): Promise<{ root: string }>;
}

function readLock(resources: string): unknown {
  return JSON.parse(readFileSync(join(resources, "bundle-lock.json"), "utf8"));
}

/** Whether the engine's SDK can be prepared here. Fails when its files are missing. */
export function canPrepareSdk({ resources, script }: SdkBundleOptions): boolean {
  const lock = lockSchema.safeParse(readLock(resources)).data;
  return lock?.platform === process.platform && lock.arch === process.arch && existsSync(script);
}

/** Has the script prepare the SDK and gives the folder of the finished bundle. */
export async function prepareSdk(options: SdkBundleOptions, signal: AbortSignal): Promise<string> {
  const address = pathToFileURL(options.script).href;
  const script = (await import(/* @vite-ignore */ address)) as PreparationScript;
  const { root } = await script.prepareZundraSdk({
    lock: readLock(options.resources),
    cacheRoot: options.cacheRoot,
    signal,
    networkEnv: (await options.networkEnv?.()) ?? {},
    fetchImpl: options.fetchImpl ?? fetch,
  });
  signal.throwIfAborted();
  return root;
}
