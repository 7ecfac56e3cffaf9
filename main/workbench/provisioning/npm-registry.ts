import { settings } from "@zundra/protocol/settings";

/** Whether an address lies on the npm registry and is safe to fetch programs from. */
export function isRegistryAddress(address: string): boolean {
  const { protocol, host } = new URL(address);
  return protocol === "https:" && host === settings.releases.npmHost;
}
