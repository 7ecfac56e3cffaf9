import { settings } from "@zundra/protocol/settings";
import { isRecord } from "@zundra/protocol/values";

/** Where models are asked. */
export interface Upstream {
  /** Without the API's version, which the engine itself names. */
  base: string;
  /** The public Gemini API, where the user's own key counts. */
  isPublic: boolean;
}

const publicBase = settings.google.apiOrigin;

/** Fails for an address to which no key may go. */
export function readUpstream(address: string | undefined): Upstream {
  if (!address) return { base: publicBase, isPublic: true };
  const url = URL.canParse(address) ? new URL(address) : undefined;
  const isSafe =
    url?.protocol === "https:" ||
    (url?.protocol === "http:" && ["127.0.0.1", "[::1]"].includes(url.hostname));
  if (!url || !isSafe || url.username || url.password || url.search || url.hash) {
    throw new Error("Zundra has an invalid inference endpoint.");
  }
  const path = url.pathname.replace(/\/+$/, "").replace(/\/v1(?:beta)?$/, "");
  const base = url.origin + path;
  return { base, isPublic: base === publicBase };
}

/**
 * Whose key it is, for keys that say so. The service checks whether that is true; here it only has to stay the same
 * account when a key takes the place of another.
 */
export function principalOf(key: string): string {
  const parts = key.split(".");
  if (parts.length !== 3) return "";
  try {
    const claims: unknown = JSON.parse(Buffer.from(parts[1] ?? "", "base64url").toString());
    const { iss, sub, aud } = isRecord(claims) ? claims : {};
    const isNamed = typeof iss === "string" && typeof sub === "string";
    return isNamed && (typeof aud === "string" || Array.isArray(aud))
      ? JSON.stringify([iss, sub, aud])
      : "";
  } catch {
    return "";
  }
}
