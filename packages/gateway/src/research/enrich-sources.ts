import { textStart } from "@zundra/protocol/values";
import type { FoundSource } from "./ask.ts";
import { isCommunityPost, readCommunityPost } from "./community-posts.ts";
import type { Research } from "./research.ts";

/** What a community made of a page that a search has found. */
export interface EnrichedSource extends Record<string, unknown> {
  url: string;
  title: string;
}

const excerptLength = 600;

/** Asks the communities themselves about their posts among the sources; `budget` is how many at most. */
export async function enrichSearchSources(
  { web }: Pick<Research, "web">,
  sources: readonly FoundSource[],
  signal: AbortSignal,
  budget: number,
): Promise<EnrichedSource[]> {
  const posts = sources.filter(({ url }) => isCommunityPost(url)).slice(0, budget);
  const enriched = await Promise.all(
    posts.map(async ({ url }) => {
      const post = await readCommunityPost(web, url, signal);
      if (!post) return [];
      const { text, ...told } = post;
      return [{ ...told, url, textSnippet: textStart(text, excerptLength) }];
    }),
  );
  return enriched.flat();
}
