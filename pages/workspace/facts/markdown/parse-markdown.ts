import { cacheLifetime, onChatViewCachesDisposed } from "../caches/chat-view-caches.ts";
import { ResourceCache } from "../caches/resource-cache.ts";
import { commonStart, emptyText, readText } from "./growing-markdown.ts";
import type { ReadText } from "./growing-markdown.ts";
import type { MarkdownToken } from "./tokens.ts";

/** About what the tokens of a text take, in bytes for each of its characters. */
const tokenWeight = 12;

const finished = new ResourceCache<ReadText>({
  limit: 64,
  budget: 8 * 1024 * 1024,
  weigh: ({ text }) => tokenWeight * text.length,
});

/** The texts that were read last: the next one is most likely one of them, grown. */
let recent: readonly ReadText[] = [];
const mostRecent = 8;

onChatViewCachesDisposed(() => {
  finished.clear();
  recent = [];
});

const lists = new WeakMap<ReadText, readonly MarkdownToken[]>();

/** The same list for the same text, so that it can be compared. */
function tokensOf(read: ReadText): readonly MarkdownToken[] {
  const known = lists.get(read) ?? read.blocks.map(({ token }) => token);
  lists.set(read, known);
  return known;
}

/** Less than this in common is chance. */
const leastShared = 64;

function predecessorOf(text: string): { shared: number; before: ReadText } {
  let best = { shared: 0, before: emptyText };
  const beginning = text.slice(0, leastShared);
  for (const read of recent) {
    if (!beginning.startsWith(read.text.slice(0, leastShared))) continue;
    const shared = commonStart(read.text, text);
    if (shared > best.shared) best = { shared, before: read };
  }
  return best;
}

/**
 * A text as tokens. While it grows, its settled blocks keep their token objects, also when it has
 * ended; so whatever follows from a block can be remembered by its token.
 */
export function parseMarkdown(
  given: string | null | undefined,
  streaming = false,
): readonly MarkdownToken[] {
  const text = given?.includes("\r") ? given.replace(/\r\n?/g, "\n") : (given ?? "");
  const known = streaming ? undefined : finished.peek(text);
  if (known) return tokensOf(known);

  const { shared, before } = predecessorOf(text);
  const hasGrown = shared === before.text.length;
  const read = readText(text, streaming, before, shared);
  const others = recent.filter((other) => other !== before || !hasGrown);
  recent = [read, ...others].slice(0, mostRecent);
  if (!streaming) {
    if (hasGrown) finished.delete(before.text);
    finished.set(text, read, cacheLifetime);
  }
  return tokensOf(read);
}
