import { parseAddress } from "@zundra/protocol/addresses";
import { decodeHtmlEntities } from "@zundra/protocol/html-entities";
import type { FoundPost } from "@zundra/protocol/tool-finds/pages";
import { isRecord, recordsIn, textOf, textStart } from "@zundra/protocol/values";

import type { PublicWeb } from "./public-web.ts";

type Fields = Record<string, unknown>;

/** A post or project with what its community made of it. */
export interface CommunityPost extends FoundPost {
  platform: string;
  text: string;
}

interface Community {
  /** Where its data lies; nothing for an address that is none of its posts. */
  source: (url: URL) => string | undefined;
  read: (data: unknown) => CommunityPost | undefined;
}

const mostComments = 8;
const longestComment = 1_500;
const largestAnswer = 8 * 1024 * 1024;

const plain = (html: unknown) =>
  decodeHtmlEntities(
    textOf(html)
      .replace(/<p>/g, "\n\n")
      .replace(/<[^<>]*>/g, ""),
  ).trim();

const numbersOf = (fields: Fields) =>
  Object.fromEntries(Object.entries(fields).filter(([, value]) => value != null));

const hackerNews: Community = {
  source: ({ hostname, searchParams }) =>
    hostname === "news.ycombinator.com" && /^\d+$/.test(searchParams.get("id") ?? "")
      ? `https://hn.algolia.com/api/v1/items/${searchParams.get("id")}`
      : undefined,
  read: (data) => {
    if (!isRecord(data)) return undefined;
    const comments = recordsIn(data.children).filter(({ text }) => text);
    return {
      platform: "hackernews",
      title: textOf(data.title),
      author: textOf(data.author),
      text: [plain(data.text), textOf(data.url)].filter(Boolean).join("\n\n"),
      metrics: numbersOf({ likes: data.points, comments: comments.length }),
      topComments: comments.slice(0, mostComments).map(({ author, text }) => ({
        author: textOf(author),
        likes: undefined,
        content: textStart(plain(text), longestComment),
      })),
    };
  },
};

const reddit: Community = {
  source: ({ hostname, pathname }) => {
    const id = /\/comments\/(\w+)/.exec(pathname)?.[1];
    const isReddit = hostname === "reddit.com" || hostname.endsWith(".reddit.com");
    return isReddit && id
      ? `https://www.reddit.com/comments/${id}.json?sort=top&limit=20`
      : undefined;
  },
  read: (data) => {
    const [posts, replies] = recordsIn(data).map(({ data: listing }) =>
      recordsIn(isRecord(listing) ? listing.children : undefined).flatMap(({ data: entry }) =>
        isRecord(entry) ? [entry] : [],
      ),
    );
    const post = posts?.[0];
    if (!post) return undefined;
    return {
      platform: "reddit",
      title: plain(post.title),
      author: textOf(post.author),
      text: textOf(post.selftext) || textOf(post.url),
      metrics: numbersOf({
        subreddit: post.subreddit_name_prefixed,
        likes: post.ups,
        comments: post.num_comments,
      }),
      topComments: (replies ?? [])
        .filter(({ body }) => typeof body === "string")
        .slice(0, mostComments)
        .map(({ author, ups, body }) => ({
          author: textOf(author),
          likes: typeof ups === "number" ? ups : undefined,
          content: textStart(textOf(body), longestComment),
        })),
    };
  },
};

const github: Community = {
  source: ({ hostname, pathname }) => {
    const [, owner, name, rest] = /^\/([\w.-]+)\/([\w.-]+)(\/.+)?$/.exec(pathname) ?? [];
    const isProject = hostname === "github.com" && owner && name && !rest;
    return isProject ? `https://api.github.com/repos/${owner}/${name}` : undefined;
  },
  read: (data) => {
    if (!isRecord(data) || typeof data.full_name !== "string") return undefined;
    return {
      platform: "github",
      title: data.full_name,
      author: undefined,
      text: textOf(data.description),
      metrics: numbersOf({
        stars: data.stargazers_count,
        forks: data.forks_count,
        language: data.language,
      }),
      topComments: [],
    };
  },
};

const communities = [hackerNews, reddit, github];

export function isCommunityPost(address: string): boolean {
  const url = parseAddress(address);
  return url !== undefined && communities.some(({ source }) => source(url) !== undefined);
}

/** What a community's own service tells of a post; nothing for other pages, and where it doesn't answer. */
export async function readCommunityPost(
  web: PublicWeb,
  address: string,
  signal: AbortSignal,
): Promise<CommunityPost | undefined> {
  const url = parseAddress(address);
  for (const { source, read } of url ? communities : []) {
    const data = source(url!);
    if (!data) continue;
    try {
      const { bytes } = await web.read(data, {
        signal,
        maximumBytes: largestAnswer,
        timeoutMs: 8_000,
        accept: "application/json",
      });
      return read(JSON.parse(bytes.toString()));
    } catch {
      signal.throwIfAborted();
      return undefined;
    }
  }
  return undefined;
}
