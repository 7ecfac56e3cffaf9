import { parseAddress } from "@zundra/protocol/addresses";

const warmed = new Set<string>();

/** Connects to where something will soon be loaded from. */
export function preconnectOrigin(address: string | undefined): void {
  const url = parseAddress(address);
  if (url?.protocol !== "https:" || warmed.has(url.origin)) return;
  warmed.add(url.origin);
  const link = document.createElement("link");
  link.rel = "preconnect";
  link.href = url.origin;
  link.crossOrigin = "";
  document.head.append(link);
}
