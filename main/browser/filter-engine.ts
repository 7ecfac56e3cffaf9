import { ENGINE_VERSION, FiltersEngine, fullLists, Request } from "@ghostery/adblocker";
import type { RequestKind } from "@zundra/shell/views";
import { mkdir, readdir, readFile, rm, stat } from "node:fs/promises";
import { dirname, join } from "node:path";
import { askThread } from "@zundra/system/ask-thread";
import { withLimits } from "@zundra/system/limits";
import { replaceFile } from "@zundra/system/replace-file";
import { readAtMost } from "../network/read-at-most.ts";
import type { Fetch } from "../network/system-fetch.ts";
import script from "./filter-lists-thread.ts?script";
import { scriptletCall } from "./scriptlets.ts";
import { BASELINE_FILTER_RULES } from "./shield-rules.ts";

/** How long the lists hold, in milliseconds: their makers change them every few days. */
const freshFor = 4 * 24 * 60 * 60 * 1000;
const downloadLimitMs = 8000;
const parseLimitMs = 60_000;
const maximumListBytes = 32 * 1024 * 1024;

export type Verdict = { blocked: false } | { blocked: true; redirectURL?: string };

/**
 * Filter rules, ready to be asked. Only rules come from outside: what they put in the place of a request, and what
 * they run in a page, is the program's own.
 */
export class FilterEngine {
  readonly #engine: FiltersEngine;

  constructor(engine: FiltersEngine) {
    this.#engine = engine;
  }

  judge(url: string, pageAddress: string, kind: RequestKind): Verdict {
    const request = Request.fromRawDetails({
      url,
      type: kind,
      ...(pageAddress && { sourceUrl: pageAddress }),
    });
    if (!request.isHttp && !request.isHttps) return { blocked: false };
    const { match, redirect, rewrite } = this.#engine.match(request);
    if (redirect?.dataUrl) return { blocked: true, redirectURL: redirect.dataUrl };
    if (rewrite?.url && rewrite.url !== url) return { blocked: true, redirectURL: rewrite.url };
    return match ? { blocked: true } : { blocked: false };
  }

  /** Rules that hide parts of a page, and whether those that are meant for all pages may be among them. */
  stylesFor(address: string): { styles: string; mayHideAnywhere: boolean } {
    const site = {
      ...siteOf(address),
      getInjectionRules: false,
      getExtendedRules: false,
      getRulesFromDOM: false,
    };
    const { styles } = this.#engine.getCosmeticsFilters(site);
    const { allowGenericHides } = this.#engine.matchCosmeticFilters(site);
    return { styles, mayHideAnywhere: allowGenericHides };
  }

  scriptsFor(address: string): string[] {
    const { matches } = this.#engine.matchCosmeticFilters({
      ...siteOf(address),
      getInjectionRules: true,
      getExtendedRules: false,
      getRulesFromDOM: false,
    });
    return matches.flatMap(({ filter, exception }) => {
      const call = !exception && filter?.isScriptInject() ? filter.parseScript() : undefined;
      return (call && scriptletCall(call.name, call.args.map(decodeText))) ?? [];
    });
  }
}

function decodeText(text: string): string {
  try {
    return decodeURIComponent(text);
  } catch {
    return text;
  }
}

function siteOf(url: string) {
  const { hostname, domain } = Request.fromRawDetails({ url });
  return { url, hostname, domain: domain || hostname };
}

let baseline: FilterEngine | undefined;

/** What holds until there is more. */
export const getBaselineEngine = (): FilterEngine =>
  (baseline ??= new FilterEngine(FiltersEngine.parse(BASELINE_FILTER_RULES)));

export interface FilterListsOptions {
  folder: string;
  fetch: Fetch;
  /** Called with what is on the disk, and then with something newer. */
  use: (engine: FilterEngine) => void;
  now?: () => number;
}

const cacheName = /^adblocker-engine-v(\d+)\.bin$/;

/** Takes the lists of the last run, and fetches new ones when those are old. Fails when it can't. */
export async function loadFilterLists(options: FilterListsOptions): Promise<void> {
  const { folder, fetch, use, now = Date.now } = options;
  const path = join(folder, `adblocker-engine-v${ENGINE_VERSION}.bin`);
  await removeOlder(path);
  if (await useCached(path, use, now)) return;
  const texts = await Promise.all(fullLists.map((address) => download(fetch, address)));
  // It takes about a second.
  const bytes = await askThread<Uint8Array>(script, texts, { timeoutMs: parseLimitMs });
  use(new FilterEngine(FiltersEngine.deserialize(bytes)));
  replaceFile(path, bytes);
}

/** Engines of other versions of the library. */
async function removeOlder(path: string): Promise<void> {
  const folder = dirname(path);
  await mkdir(folder, { recursive: true, mode: 0o700 });
  for (const name of await readdir(folder)) {
    const version = cacheName.exec(name)?.[1];
    if (version && version !== String(ENGINE_VERSION)) {
      await rm(join(folder, name), { force: true }).catch(() => {});
    }
  }
}

/** Tells whether it is still new enough. */
async function useCached(
  path: string,
  use: FilterListsOptions["use"],
  now: () => number,
): Promise<boolean> {
  const status = await stat(path).catch(() => undefined);
  if (!status) return false;
  try {
    use(new FilterEngine(FiltersEngine.deserialize(await readFile(path))));
    return Math.abs(now() - status.mtimeMs) < freshFor;
  } catch {
    await rm(path, { force: true }).catch(() => {});
    return false;
  }
}

async function download(fetch: Fetch, address: string): Promise<string> {
  return withLimits({ timeoutMs: downloadLimitMs }, async (signal) => {
    const answer = await fetch(address, { signal });
    if (!answer.ok) throw new Error(`${address} answers ${answer.status}.`);
    const bytes = await readAtMost(answer, maximumListBytes);
    if (!bytes) throw new Error(`${address} is too long.`);
    return bytes.toString();
  });
}
