import { MediaInputError } from "@zundra/gateway/interactions";
import { isPublicReadUrl } from "@zundra/protocol/addresses";
import { textOf, trimmedText } from "@zundra/protocol/values";

const most = 6;

/** The pages from which a search is to begin. Fails with a sentence for the agent. */
export function startingPages(
  { url, urls }: Record<string, unknown>,
  canReadPages: boolean,
  refusal: string,
): string[] {
  const given: unknown[] = [
    ...(trimmedText(url) ? [url] : []),
    ...(Array.isArray(urls) ? (urls as unknown[]) : []),
  ];
  const pages = given.map((address) => textOf(address).trim());
  if (pages.length > most || !pages.every(isPublicReadUrl)) {
    throw new MediaInputError("Provide at most six public starting URLs.");
  }
  if (pages.length > 0 && !canReadPages) throw new MediaInputError(refusal);
  return [...new Set(pages)];
}
