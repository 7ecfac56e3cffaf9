import type { ShellWindow } from "../desktop-shell.ts";

/** How pages know their browser. */
export interface BrowserIdentity {
  userAgent: string;
  userAgentMetadata: Record<string, unknown>;
}

const names = ["architecture", "bitness", "fullVersionList", "model", "platformVersion", "wow64"];

interface Brand {
  brand: string;
}

/** The browser itself, as any of its pages would name it: that it lies in a frame of ours is no site's business. */
export async function readIdentity(
  { contents }: ShellWindow,
  userAgent: string,
): Promise<BrowserIdentity> {
  const found = (await contents.evaluate(
    `navigator.userAgentData.getHighEntropyValues(${JSON.stringify(names)})`,
  )) as Record<string, unknown> & Record<"brands" | "fullVersionList", readonly Brand[]>;
  const own = (brands: readonly Brand[] = []) =>
    brands.filter(({ brand }) => brand !== "ControlledFrame");
  const told = { platformVersion: "", architecture: "", model: "", ...found };
  const brands = own(found.brands);
  const fullVersionList = own(found.fullVersionList);
  return { userAgent, userAgentMetadata: { ...told, brands, fullVersionList } };
}
