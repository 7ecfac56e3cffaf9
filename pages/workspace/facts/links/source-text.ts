import { groundingRedirectUrl } from "@zundra/protocol/addresses";
import { settings } from "@zundra/protocol/settings";
import { mentionsRedirectHost } from "./source-labels.ts";
import { resolvedRedirects } from "./source-redirects.ts";
import type { SourceApi, SourceRedirects } from "./source-redirects.ts";

const unavailable = "Source unavailable";

const host = settings.google.redirectHost.replaceAll(".", String.raw`\.`);
const redirect = String.raw`https://${host}/grounding-api-redirect/[^\s<>"')\]]*`;
const bareRedirect = new RegExp(redirect, "gi");
const linkText = String.raw`\[((?:[^[\]]|\[[^[\]]*\])*)\]`;
const linkToRedirect = new RegExp(
  String.raw`${linkText}\(\s*<?${redirect}>?(?:\s+(?:"[^"]*"|'[^']*'))?\s*\)`,
  "gi",
);

function targetOf(address: string, redirects: SourceRedirects): string {
  const known = (text: string) => {
    const key = groundingRedirectUrl(text);
    return key !== undefined && redirects.has(key) ? (redirects.get(key) ?? address) : undefined;
  };
  const sentenceEnd = /[.,;!?]+$/.exec(address)?.[0] ?? "";
  const shorter = sentenceEnd ? known(address.slice(0, -sentenceEnd.length)) : undefined;
  return known(address) ?? (shorter && shorter !== address ? shorter + sentenceEnd : address);
}

/** A text in which no address of the search service is left: each gives way to its page, or a word. */
export function cleanSourceTitle(text: string, redirects: SourceRedirects): string {
  if (!mentionsRedirectHost(text)) return text;
  return text
    .replace(bareRedirect, (address) => targetOf(address, redirects))
    .replace(linkToRedirect, (_, words: string) =>
      mentionsRedirectHost(words) ? unavailable : words,
    )
    .replace(bareRedirect, unavailable);
}

/** The same for a reply that is copied, with all that has been found out meanwhile. */
export function resolveRedirectsForCopy(
  api: SourceApi | undefined,
  text: string,
  redirects: SourceRedirects,
): string {
  const found = api ? resolvedRedirects(api) : [];
  return cleanSourceTitle(text, new Map([...found, ...redirects]));
}
