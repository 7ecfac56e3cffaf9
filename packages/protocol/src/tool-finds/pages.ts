import { firstText, isRecord, recordsIn } from "../values.ts";

const retrievalStates = [
  "read",
  "partial",
  "context-only",
  "document-summary",
  "pending",
  "blocked",
  "not-found",
  "rate-limited",
  "network-error",
  "empty",
  "unavailable",
] as const;

/** How a page was read, or why it wasn't. */
export type RetrievalStatus = (typeof retrievalStates)[number];

/** What is known, in one of the states that have words. */
export const retrievalStatusOf = (status: unknown): RetrievalStatus =>
  retrievalStates.find((state) => state === status) ?? "unavailable";

/** What people say below a post. */
export type PostComment = {
  author: string;
  likes: number | undefined;
  content: string;
};

/** What a community tells of a page that lies with it. */
export type FoundPost = {
  title: string;
  author: string | undefined;
  /** "likes", "stars", "language", … */
  metrics: Readonly<Record<string, unknown>>;
  topComments: readonly PostComment[];
};

/** A page that was read for an agent. */
export type ReadPage = {
  /** As it was asked for. */
  url: string;
  /** Where it was found. */
  resolvedUrl: string | undefined;
  title: string | undefined;
  retrievalStatus: RetrievalStatus;
  /** The beginning; the agent gets the whole. */
  content: string | undefined;
  /** What somebody else says who has read it. */
  contextEvidence: string | undefined;
  platform: string | undefined;
  enriched: FoundPost | undefined;
};

type Fields = Record<string, unknown>;

const text = (...values: unknown[]) => firstText(values) || undefined;

/** Comments that have words. */
export const commentsIn = ({ topComments, comments }: Fields): PostComment[] =>
  recordsIn(topComments ?? comments)
    .map((comment) => ({
      author: firstText([comment.author]),
      likes: Number(comment.likes) > 0 ? Number(comment.likes) : undefined,
      content: firstText([comment.content, comment.text]),
    }))
    .filter(({ content }) => content !== "");

function postIn(entry: Fields): FoundPost | undefined {
  const post = isRecord(entry.enriched) ? { ...entry, ...entry.enriched } : entry;
  const topComments = commentsIn(post);
  if (!isRecord(post.metrics) && topComments.length === 0) return undefined;
  const metrics = isRecord(post.metrics) ? post.metrics : {};
  return { title: firstText([post.title]), author: text(post.author), metrics, topComments };
}

/** A page that was read, also where others have told of it, who have names of their own for some facts. */
export function readPageOf(entry: Fields): ReadPage {
  const enriched = postIn(entry);
  return {
    url: firstText([entry.url]),
    resolvedUrl: text(entry.resolvedUrl),
    title: text(enriched?.title, entry.title),
    retrievalStatus: retrievalStatusOf(entry.retrievalStatus),
    content: text(
      [...new Set([firstText([entry.content]), firstText([entry.summary])])].join("\n\n"),
    ),
    contextEvidence: text(entry.contextEvidence),
    platform: text(entry.platform),
    enriched,
  };
}
