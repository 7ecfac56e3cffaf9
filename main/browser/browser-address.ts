import { settings } from "@zundra/protocol/settings";

const maximumLength = 16_000;

/** `localhost`, four numbers, or a domain; then perhaps a port and a path. */
const bareHost =
  /^(?:localhost|(?:\d{1,3}\.){3}\d{1,3}|(?:[a-z\d](?:[a-z\d-]{0,61}[a-z\d])?\.)+[a-z]{2,63})(?::\d{1,5})?(?:[/?#].*)?$/i;
const localHost = /^(?:localhost|127\.0\.0\.1|0\.0\.0\.0)(?:[:/?#]|$)/i;
const scheme = /^[a-z][a-z\d+.-]*:/i;

/** An address as a tab may show it: of the web, and without a name or password in it. */
export function browserUrl(value: unknown): string {
  if (typeof value !== "string" || value.length > maximumLength) {
    throw new Error("Invalid web address.");
  }
  const { protocol, username, password, href } = new URL(value);
  const isWeb = protocol === "http:" || protocol === "https:";
  if (!isWeb || username || password) throw new Error("Use an HTTP or HTTPS web address.");
  return href;
}

/** The same, but nothing for any other address. */
export function webAddress(value: unknown): string | undefined {
  try {
    return browserUrl(value);
  } catch {
    return undefined;
  }
}

/** For the user's mail program, which gets whom to write to, and what, but no files to add. */
export function mailAddress(value: string): string | undefined {
  if (!URL.canParse(value)) return undefined;
  const { protocol, pathname, searchParams } = new URL(value);
  if (protocol !== "mailto:") return undefined;
  const fields = ["to", "cc", "bcc", "subject", "body"].flatMap((name) => {
    const text = searchParams.get(name);
    return text === null ? [] : [`${name}=${encodeURIComponent(text)}`];
  });
  return [`mailto:${pathname}`, ...(fields.length > 0 ? [fields.join("&")] : [])].join("?");
}

/** What somebody means who types this into the address field: an address, or a search. */
export function resolveBrowserAddress(value: unknown): string {
  const text = typeof value === "string" ? value.trim() : "";
  if (text === "" || text.length > maximumLength) throw new Error("Invalid web address.");
  if (/^https?:\/\//i.test(text)) return browserUrl(text);
  if (bareHost.test(text) && !/\s/.test(text)) {
    return browserUrl(`${localHost.test(text) ? "http" : "https"}://${text}`);
  }
  return scheme.test(text) ? browserUrl(text) : searchAddress(text);
}

export const searchAddress = (text: string): string =>
  `${settings.web.searchAddress}?q=${encodeURIComponent(text)}`;
