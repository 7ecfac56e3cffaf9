import { fetchSourceTitle, resolveRedirectUrl } from "@zundra/gateway/sources";
import {
  groundingRedirectUrl,
  isGroundingRedirectHost,
  isGroundingRedirectUrl,
  isPublicReadUrl,
  withoutGroundingPointers,
} from "@zundra/protocol/addresses";
import type { TurnItem, TurnRecord } from "@zundra/protocol/records/turn";
import { settings } from "@zundra/protocol/settings";
import { isToldAddress } from "@zundra/protocol/told-addresses";
import { zundraSearchTools } from "@zundra/protocol/tool-names";
import { activityText } from "@zundra/protocol/turn-text";
import { isRecord, textOf, trimmedText } from "@zundra/protocol/values";

const maximumAddresses = 12;
const maximumTitleAddressLength = 4096;
const titlesAtOnce = 3;
const knownTitles = 256;
const titleLifetimeMs = 60 * 60 * 1000;
const missLifetimeMs = 2 * 60 * 1000;
const redirectTimeoutMs = 6000;

/** Where turn items keep what a search found. */
const resultKeys = [
  "mediaResult",
  "result",
  "structuredContent",
  "sources",
  "results",
  "items",
  "enriched",
];

/** All records below `root` that can be reached through `keys`, without anything that the user wrote. */
function* recordsIn(root: unknown, keys: readonly string[]): Generator<Record<string, unknown>> {
  const seen = new Set<unknown>();
  const waiting = [root];
  for (const value of waiting) {
    if (typeof value !== "object" || value === null || seen.has(value)) continue;
    seen.add(value);
    if (Array.isArray(value)) {
      for (const element of value) waiting.push(element);
    } else if (isRecord(value) && value.type !== "userMessage") {
      yield value;
      for (const key of keys) waiting.push(value[key]);
    }
  }
}

const redirectHost = settings.google.redirectHost.replaceAll(".", "\\.");
const searchLink = new RegExp(
  `https://${redirectHost}/grounding-api-redirect/[^\\s<>"')\\]]+`,
  "gi",
);

/**
 * Gives the function that shows a turn's texts: links that stand for search results become the addresses
 * that the turn's own items name for them.
 */
export function sourceTextForTurn(items: unknown): (text: string) => string {
  let known: Map<string, string | null> | undefined;
  const targetOf = (link: string) => (known ??= learnTargets(items)).get(normalize(link));
  const replaceLink = (link: string) => {
    const target = targetOf(link);
    if (target !== undefined) return target ?? link;
    const shorter = link.replace(/[.,;!?]+$/, "");
    return (targetOf(shorter) ?? shorter) + link.slice(shorter.length);
  };
  return (text) => withoutGroundingPointers(text.replace(searchLink, replaceLink));
}

const normalize = (link: string) => groundingRedirectUrl(link) ?? link;

/** What each link stands for; null where the items contradict each other. */
function learnTargets(items: unknown): Map<string, string | null> {
  const targets = new Map<string, string | null>();
  const learn = (pointer: unknown, target: unknown) => {
    const link = groundingRedirectUrl(pointer);
    if (!link || !isPublicReadUrl(target) || isGroundingRedirectUrl(target)) return;
    const isNew = !targets.has(link) || targets.get(link) === target;
    targets.set(link, isNew ? (target as string) : null);
  };
  for (const record of recordsIn(items, resultKeys)) {
    learn(record.groundingUrl, record.url);
    learn(record.url, record.resolvedUrl);
  }
  return targets;
}

export interface SourceTitle {
  url: string;
  title?: string;
}

interface KnownTitle {
  lookup: Promise<string | undefined>;
  /** Infinite while the lookup runs. */
  expiresAt: number;
}

/** Titles of the pages that agents used. One for the program, so that no page is asked twice. */
export class SourceTitles {
  readonly #fetchTitle: (address: string) => Promise<string | undefined>;
  readonly #known = new Map<string, KnownTitle>();

  constructor(fetchTitle = fetchSourceTitle) {
    this.#fetchTitle = fetchTitle;
  }

  /**
   * Looks up only what searches and pages have told: an address that the agent made up can carry data away, and a link
   * of the user's may work once.
   */
  async resolveSourceTitles(
    addresses: unknown,
    turns: readonly Pick<TurnRecord, "items">[],
  ): Promise<SourceTitle[]> {
    if (!isTitleRequest(addresses)) return [];
    const found = turns.map(({ items }) => ({
      items: items.filter(({ type }) => type !== "userMessage"),
    }));
    const allowed = [...new Set(addresses)].filter((address) =>
      isToldAddress({ turns: found }, address),
    );
    const titles: SourceTitle[] = [];
    for (let start = 0; start < allowed.length; start += titlesAtOnce) {
      const group = allowed.slice(start, start + titlesAtOnce);
      titles.push(...(await Promise.all(group.map((url) => this.#titleOf(url)))));
    }
    this.#forgetOldest();
    return titles;
  }

  async #titleOf(url: string): Promise<SourceTitle> {
    let known = this.#known.get(url);
    if (!known || known.expiresAt <= Date.now()) {
      known = { lookup: this.#lookUp(url), expiresAt: Infinity };
      this.#known.set(url, known);
    }
    const title = await known.lookup;
    return { url, ...(title && { title }) };
  }

  async #lookUp(url: string): Promise<string | undefined> {
    const title = await this.#fetchTitle(url).catch(() => undefined);
    const known = this.#known.get(url);
    if (known) known.expiresAt = Date.now() + (title ? titleLifetimeMs : missLifetimeMs);
    return title;
  }

  #forgetOldest(): void {
    for (const [url, { expiresAt }] of this.#known) {
      if (this.#known.size <= knownTitles) return;
      if (expiresAt !== Infinity) this.#known.delete(url);
    }
  }
}

function isTitleRequest(addresses: unknown): addresses is string[] {
  return (
    Array.isArray(addresses) &&
    addresses.length <= maximumAddresses &&
    addresses.every(
      (address) =>
        isPublicReadUrl(address) &&
        String(address).length <= maximumTitleAddressLength &&
        !isGroundingRedirectUrl(address),
    )
  );
}

/** How long somebody who shares a chat may wait for this, in milliseconds. */
const sharingTimeoutMs = 10_000;
const linksAtOnce = 8;

/**
 * Finds out where the links of Google's search lead that stand in answers: they end, and readers elsewhere have nothing
 * else. What can't be told in time stays as it is.
 */
export async function resolveSharedSources(
  turns: readonly Pick<TurnRecord, "items">[],
  resolve = resolveRedirectUrl,
): Promise<(text: string, showText: (text: string) => string) => string> {
  const texts = turns.flatMap(({ items }) => {
    const showText = sourceTextForTurn(items);
    return items
      .filter(({ type }) => type === "agentMessage")
      .map((item) => showText(activityText(item)));
  });
  const waiting = [...new Set(texts.flatMap((text) => text.match(searchLink) ?? []))];
  const targets = new Map<string, string>();
  const end = Date.now() + sharingTimeoutMs;
  const work = async () => {
    for (let link = waiting.pop(); link && Date.now() < end; link = waiting.pop()) {
      const target = await resolve(link, Math.min(redirectTimeoutMs, end - Date.now()));
      if (isPublicReadUrl(target) && !isGroundingRedirectUrl(target)) targets.set(link, target);
    }
  };
  await Promise.all(Array.from({ length: linksAtOnce }, work));
  return (text, showText) =>
    showText(text).replace(searchLink, (link) => targets.get(link) ?? link);
}

/** The pages that the searches of a turn found, each once. What other tools have read isn't among them. */
export function collectTurnSources(
  items: readonly TurnItem[],
  showText: (text: string) => string,
): SourceTitle[] {
  const sources = new Map<string, SourceTitle>();
  for (const item of items) {
    const isSearch = item.type === "webSearch" || zundraSearchTools.has(item.tool ?? "");
    for (const record of isSearch ? recordsIn(item, resultKeys) : []) {
      const url = showText(textOf(record.resolvedUrl) || textOf(record.url));
      const title = trimmedText(record.title);
      if (!isPublicReadUrl(url) || sources.get(url)?.title) continue;
      sources.set(url, { url, ...(title && { title }) });
    }
  }
  return [...sources.values()];
}

export interface SearchReference {
  originalUrl: string;
  url: string;
  resolved: boolean;
}

/** Finds out where links of Google's search results lead. */
export async function resolveSearchReferences(
  addresses: unknown,
  resolve = resolveRedirectUrl,
): Promise<SearchReference[]> {
  const isRequest =
    Array.isArray(addresses) &&
    addresses.length <= maximumAddresses &&
    addresses.every(isGroundingRedirectUrl);
  if (!isRequest) throw new Error("Only Google search citation references can be resolved here.");
  return Promise.all(
    [...new Set(addresses as string[])].map(async (originalUrl) => {
      const url = await resolve(originalUrl, redirectTimeoutMs);
      const resolved = url !== originalUrl && isPublicReadUrl(url) && !isGroundingRedirectHost(url);
      return { originalUrl, url: resolved ? url : originalUrl, resolved };
    }),
  );
}
