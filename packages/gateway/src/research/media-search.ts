import type { FoundMedia } from "@zundra/protocol/tool-finds/media";
import { detectMediaEmbed } from "@zundra/protocol/media-embeds";
import { parseAddress } from "@zundra/protocol/addresses";
import { askModel, type Trouble, troubleOf, withRealAddresses } from "./ask.ts";
import type { GoogleClient } from "./google-client.ts";
import { readMediaDetails } from "./media-details.ts";
import type { Research } from "./research.ts";

export interface MediaQuestion {
  query: string;
  /** As the model is told of it: "videos", "music or podcasts". */
  what: string;
  kinds: readonly string[];
  platform: string;
  count: number;
  excluded?: ReadonlySet<string> | undefined;
}

export interface MediaFindings extends Trouble {
  found: FoundMedia[];
  /** How many were left out, since an earlier search has brought them. */
  repeatedCount: number;
  /** Addresses that their platforms don't know, or don't tell of. */
  unverified: number;
  searchSuggestions: string;
  usedGoogleApi: boolean;
}

/** Addresses in a text, without what ends the sentence around them. */
const addresses = /https?:\/\/[^\s<>"')\]]+/g;

/** One address, and nothing else. */
export const isDirectQuery = (query: string): boolean => /^https?:\/\/\S+$/.test(query.trim());

const withinCount = (count: number) => Math.min(24, 2 * count + 4);

/** Finds media with official players. What a search brings counts only if its platform knows it. */
export async function findMedia(
  research: Research,
  question: MediaQuestion,
  client: GoogleClient | undefined,
  model: string,
  signal: AbortSignal,
  onFound: (found: FoundMedia[]) => void,
): Promise<MediaFindings> {
  const { query, kinds, excluded, count } = question;
  const platforms = platformsIn(question.platform);
  const isDirect = isDirectQuery(query);
  let searchSuggestions = "";
  let candidates = [query.trim()];
  if (!isDirect) {
    if (!client) throw new Error("A search needs a Google source.");
    try {
      const answer = await askModel(
        client,
        model,
        { parts: [{ text: promptFor(question) }], tools: [{ googleSearch: {} }] },
        signal,
      );
      ({ searchSuggestions } = answer);
      const named = (answer.text.match(addresses) ?? []).map((url) => ({
        url: url.replace(/[.,;:!?]+$/, ""),
      }));
      const sources = await withRealAddresses(
        [...named, ...answer.sources],
        research.resolveRedirect,
      );
      candidates = sources.map(({ url }) => url);
    } catch (error) {
      const trouble = troubleOf(error, signal);
      return {
        found: [],
        repeatedCount: 0,
        unverified: 0,
        searchSuggestions,
        usedGoogleApi: true,
        ...trouble,
      };
    }
  }
  const embeds = candidates.flatMap((url) => detectMediaEmbed(url) ?? []);
  const fitting = [...new Map(embeds.map((embed) => [embed.key, embed])).values()]
    .filter(({ kind }) => isDirect || kinds.includes(kind))
    .filter((embed) => platforms.length === 0 || platforms.includes(embed.platform));
  const fresh = fitting.filter(({ url }) => isDirect || !excluded?.has(url));
  const wanted = fresh.slice(0, withinCount(count));
  const found: FoundMedia[] = [];
  await Promise.all(
    wanted.map(async ({ url }) => {
      const details = await readMediaDetails(research, url, signal);
      if (!details) return;
      found.push(details);
      onFound(inOrder(found, wanted).slice(0, count));
    }),
  );
  return {
    found: inOrder(found, wanted),
    repeatedCount: fitting.length - fresh.length,
    unverified: wanted.length - found.length,
    searchSuggestions,
    usedGoogleApi: !isDirect,
  };
}

/** The platforms that are wanted: none for any. Agents write "YouTube, vimeo.com" as well as "youtube_music". */
function platformsIn(text: string): string[] {
  const names = text.toLowerCase().split(/\s*(?:,|;|\/|\bor\b|\band\b)\s*/);
  const wanted = names.map((name) =>
    name
      .trim()
      .replace(/^www\.|\.(?:com|tv)$/g, "")
      .replace(/[\s-]+/g, "_"),
  );
  return wanted.some((name) => ["auto", "any", "all"].includes(name)) ? [] : wanted.filter(Boolean);
}

const inOrder = (found: readonly FoundMedia[], wanted: readonly { url: string }[]) =>
  wanted.flatMap(({ url }) => found.find((details) => details.url === url) ?? []);

function promptFor({ query, what, platform, count, excluded }: MediaQuestion): string {
  const where = platformsIn(platform).length === 0 ? "" : ` on ${platform}`;
  const known = [...(excluded ?? [])].slice(-40);
  return [
    `Search the web for ${what}${where} that fit this: ${query}`,
    `Answer with the direct addresses of the ${withinCount(count)} best ones, one a line, the best first, and nothing else. Only addresses that your search has shown.`,
    ...(known.length > 0 ? [`Leave these out:\n${known.join("\n")}`] : []),
  ].join("\n\n");
}

/** Why an address can't be what was asked for, if it can't. */
export function directTrouble(query: string, kinds: readonly string[], what: "video" | "audio") {
  if (!parseAddress(query.trim())) return undefined;
  const embed = detectMediaEmbed(query.trim());
  if (embed && (kinds.includes(embed.kind) || embed.kind === "social")) return undefined;
  return {
    error: `This address is none of a ${what === "video" ? "video" : "piece of music or podcast"} on a platform with an official player.`,
    errorCode: `unsupported-${what}-platform`,
  };
}
