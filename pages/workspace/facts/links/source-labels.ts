import { isGroundingRedirectHost, parseAddress } from "@zundra/protocol/addresses";
import { settings } from "@zundra/protocol/settings";

/** What stands for a source whose real address nobody knows. */
export const unnamedSource = "Source";

export interface SourceLabel {
  title: string;
  /** The site, where the title is not the site itself. */
  detail: string;
}

const withoutWww = (host: string) => host.replace(/^www\./i, "");

/** Whether an address is that of a page, and not of the search service that leads to it. */
export function isSourceUrl(address: unknown): boolean {
  const url = parseAddress(address);
  if (!url || !/^https?:$/.test(url.protocol)) return false;
  return !url.username && !url.password && !isGroundingRedirectHost(address);
}

export const mentionsRedirectHost = (text: string): boolean =>
  settings.google.redirectHost !== "" && text.toLowerCase().includes(settings.google.redirectHost);

export function sourceHostName(address: string): string {
  if (isGroundingRedirectHost(address)) return unnamedSource;
  return withoutWww(parseAddress(address)?.host ?? "") || unnamedSource;
}

/** An address as one reads it: without its scheme. */
export function sourceAddress(address: string): string {
  const url = isSourceUrl(address) ? parseAddress(address) : undefined;
  return url ? `${withoutWww(url.host)}${url.pathname}${url.search}${url.hash}` : "";
}

export function sourceDisplayLabel(label: string, address: string): string {
  const isNamed = label !== "" && (label !== unnamedSource || isGroundingRedirectHost(address));
  return isNamed && !mentionsRedirectHost(label) ? label : sourceHostName(address);
}

const bareDomain = /^(?:[a-z\d-]+\.)+[a-z]{2,}$/i;
// oxlint-disable-next-line no-control-regex -- such a label was cut out of binary data
const unreadable = /[\u0000-\u001f\u007f-\u009f\ufffd]/;

/** The title of a source with its site; the site alone where the label says no more. */
export function sourceHostLabel(label: string, address: string): SourceLabel {
  const given = unreadable.test(label) ? "" : label.trim();
  const title = sourceDisplayLabel(given, address);
  const url = parseAddress(address);
  if (!url || isGroundingRedirectHost(address)) return { title, detail: "" };
  const host = withoutWww(url.host);
  const saysNoMore =
    given === "" ||
    title === unnamedSource ||
    /^https?:\/\//.test(title) ||
    bareDomain.test(title) ||
    withoutWww(title) === host ||
    title.startsWith(`${host} · `);
  return saysNoMore ? { title: host, detail: "" } : { title, detail: host };
}

export const isRealTitle = (title: string, address: string): boolean =>
  sourceHostLabel(title, address).detail !== "";
