import { onChatViewCachesDisposed } from "../caches/chat-view-caches.ts";
import { BatchLookup } from "./batch-lookup.ts";
import { isRealTitle, isSourceUrl } from "./source-labels.ts";
import type { SourceApi } from "./source-redirects.ts";

/** Titles belong to a chat: the main process tells only those of pages that the chat names. */
const keyOf = (chatId: string, address: string) => `${chatId}\0${address}`;
const chatOf = (key: string) => key.slice(0, key.indexOf("\0"));
const addressOf = (key: string) => key.slice(key.indexOf("\0") + 1);

const errorPage =
  /^(?:404\b.*|access denied|forbidden|page not found|just a moment\.*|sign in|log in)$/is;

const isUsable = (title: string, address: string) =>
  isRealTitle(title, address) && !errorPage.test(title.trim());

let lookups = new WeakMap<SourceApi, BatchLookup<string>>();
onChatViewCachesDisposed(() => {
  lookups = new WeakMap();
});

function lookupOf(api: SourceApi): BatchLookup<string> {
  const known = lookups.get(api);
  if (known) return known;
  const lookup = new BatchLookup<string>({
    group: chatOf,
    async ask(keys) {
      const chatId = chatOf(keys[0] ?? "");
      const answers = await api.browser?.sourceTitles?.(chatId, keys.map(addressOf));
      // Another account's titles are nobody's business.
      if (lookups.get(api) !== lookup) return new Map();
      return new Map(
        (answers ?? []).flatMap(({ url, title = "" }) =>
          isUsable(title, url) ? [[keyOf(chatId, url), title] as const] : [],
        ),
      );
    },
  });
  lookups.set(api, lookup);
  return lookup;
}

/** Keeps a title that was learnt elsewhere, such as from a page that was opened. */
export function setSourceTitles(
  api: SourceApi,
  chatId: string,
  address: string,
  title: string,
): void {
  if (isSourceUrl(address) && isUsable(title, address)) {
    lookupOf(api).set(keyOf(chatId, address), title);
  }
}

export const cachedSourceTitle = (
  api: SourceApi | undefined,
  chatId: string,
  address: string,
): string | undefined => (api ? lookups.get(api)?.peek(keyOf(chatId, address)) : undefined);

export async function fetchSourceTitles(
  api: SourceApi | undefined,
  chatId: string,
  address: string,
): Promise<string | undefined> {
  if (!api?.browser?.sourceTitles || !isSourceUrl(address)) return undefined;
  return lookupOf(api).read(keyOf(chatId, address));
}

/** Tells of every other title of a page. */
export const onSourceTitle = (
  api: SourceApi,
  chatId: string,
  address: string,
  listener: () => void,
): (() => void) => lookupOf(api).subscribe(keyOf(chatId, address), listener);
