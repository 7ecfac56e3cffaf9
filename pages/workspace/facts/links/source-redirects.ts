import { groundingRedirectUrl, isGroundingRedirectHost } from "@zundra/protocol/addresses";
import type { PageApi } from "@zundra/protocol/page-api/types";
import { onChatViewCachesDisposed } from "../caches/chat-view-caches.ts";
import { BatchLookup } from "./batch-lookup.ts";
import { isSourceUrl } from "./source-labels.ts";

/** What of the page API answers questions about sources. */
export interface SourceApi {
  readonly browser?: Partial<Pick<PageApi["browser"], "resolveSources" | "sourceTitles">>;
}

/** Where redirects lead: to nothing when a turn names two targets for one. */
export type SourceRedirects = ReadonlyMap<string, string | undefined>;

export function recordRedirect(
  redirects: Map<string, string | undefined>,
  address: string,
  target: string,
): void {
  const redirect = groundingRedirectUrl(address);
  if (!redirect || !isSourceUrl(target)) return;
  const isOther = redirects.has(redirect) && redirects.get(redirect) !== target;
  redirects.set(redirect, isOther ? undefined : target);
}

type Resolve = NonNullable<NonNullable<SourceApi["browser"]>["resolveSources"]>;

let lookups = new WeakMap<SourceApi, BatchLookup<string>>();
onChatViewCachesDisposed(() => {
  lookups = new WeakMap();
});

function lookupOf(api: SourceApi, resolveSources: Resolve): BatchLookup<string> {
  const known = lookups.get(api);
  if (known) return known;
  const lookup = new BatchLookup<string>({
    async ask(addresses) {
      const answers = await resolveSources([...addresses]);
      return new Map(
        answers
          .filter(({ resolved, url }) => resolved && isSourceUrl(url))
          .map(({ originalUrl, url }) => [originalUrl, url]),
      );
    },
  });
  lookups.set(api, lookup);
  return lookup;
}

/** The page that an address leads to; nothing where that can't be told. */
export async function resolveSourceUrl(
  api: SourceApi | undefined,
  address: string,
  force = false,
): Promise<string | undefined> {
  if (!isGroundingRedirectHost(address)) return address;
  const redirect = groundingRedirectUrl(address);
  const resolveSources = api?.browser?.resolveSources;
  if (!redirect || !api || !resolveSources) return undefined;
  return lookupOf(api, resolveSources).read(redirect, force);
}

/** What has been found out so far. */
export const resolvedRedirects = (api: SourceApi): [string, string][] =>
  lookups.get(api)?.known() ?? [];
