import { settings } from "./settings.ts";

/** The page API's `bridgeApiVersion`: what newer pages may rely on. */
export const BRIDGE_API_VERSION = 1;

/** Whether the pages of a bundle work with a program whose page API has this version. */
export function supportsBridge(
  manifest: { bridgeApiVersion: number },
  version: number = BRIDGE_API_VERSION,
): boolean {
  return manifest.bridgeApiVersion <= version;
}

/** Proves that newer pages come from us; without it pages are never replaced. */
export const UI_RELEASE_PUBLIC_KEY = settings.releases.pageBundleKey;
