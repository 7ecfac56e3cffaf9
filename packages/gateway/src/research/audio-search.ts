import type { FoundMedia } from "@zundra/protocol/tool-finds/media";
import type { Trouble } from "./ask.ts";
import type { GoogleClient } from "./google-client.ts";
import { directTrouble, findMedia, isDirectQuery } from "./media-search.ts";
import type { Research } from "./research.ts";

export interface AudioSearchOptions {
  /** "auto", "music" or "podcast". */
  kind: string;
  platform: string;
  count: number;
  title: string;
  creator: string;
  onPreview: (tracks: FoundMedia[]) => void;
}

export interface AudioSearchAnswer extends Trouble {
  text: string;
  tracks: FoundMedia[];
  usedGoogleApi: boolean;
  searchSuggestions?: string;
}

const names: Readonly<Record<string, string>> = {
  music: "music (songs, albums)",
  podcast: "podcast episodes or shows",
};

/** Finds music and podcasts. */
export async function runGeminiAudioSearch(
  research: Research,
  query: string,
  client: GoogleClient | undefined,
  model: string,
  signal: AbortSignal,
  { kind, platform, count, title, creator, onPreview }: AudioSearchOptions,
): Promise<AudioSearchAnswer> {
  const kinds = ["audio"];
  const trouble = directTrouble(query, kinds, "audio");
  if (trouble) return { text: "", tracks: [], usedGoogleApi: false, ...trouble };
  const facts = [query, title && `title: ${title}`, creator && `by: ${creator}`].filter(Boolean);
  const { found, searchSuggestions, usedGoogleApi, ...rest } = await findMedia(
    research,
    {
      query: isDirectQuery(query) ? query : facts.join(", "),
      what: names[kind] ?? "music or podcasts",
      kinds,
      platform,
      count,
    },
    client,
    model,
    signal,
    onPreview,
  );
  const { unverified: _unverified, ...failure } = rest;
  const tracks = found.slice(0, count);
  const lines = tracks.map(
    ({ title, author, url }) => `- ${title}${author ? ` (${author})` : ""}: ${url}`,
  );
  return {
    text: lines.join("\n") || "Nothing was found that its platform vouches for.",
    tracks,
    usedGoogleApi,
    ...(searchSuggestions && { searchSuggestions }),
    ...failure,
  };
}
