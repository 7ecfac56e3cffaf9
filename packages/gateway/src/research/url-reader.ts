import { type ReadPage, type RetrievalStatus } from "@zundra/protocol/tool-finds/pages";
import { textOf, textStart } from "@zundra/protocol/values";
import { sideBySide } from "@zundra/system/side-by-side";
import { MediaInputError } from "../media-input-error.ts";
import { lengthWithin, textPart } from "../tools/answer-length.ts";
import { askModel, type FoundSource, type Trouble, troubleOf } from "./ask.ts";
import { type CommunityPost, readCommunityPost } from "./community-posts.ts";
import { isReadableDocument } from "./document-text.ts";
import type { GoogleClient } from "./google-client.ts";
import type { PageContent } from "./page-content.ts";
import { passagesFor } from "./passages.ts";
import { PrivateAddressError, PublicReadError } from "./public-web.ts";
import type { Research } from "./research.ts";

export interface UrlReaderOptions {
  /** By which way the call came; agents pay for each character. */
  transport: "mcp" | "native";
  mode: "auto" | "source" | "context";
  /** Where to go on in a page that is told part by part. */
  position: number;
  /** Bytes of text for all pages together. */
  length: number;
  /** Google may read what we can't. */
  urlContextFallback: boolean;
  onGoogleRequest: () => void;
}

export interface UrlReaderAnswer extends Trouble {
  schemaVersion: number;
  text: string;
  items: ReadPage[];
  sources: FoundSource[];
  usedGoogleApi: boolean;
}

/** A page of which no more is known. */
const pageAt = (url: string, retrievalStatus: RetrievalStatus): ReadPage => ({
  url,
  resolvedUrl: undefined,
  title: undefined,
  retrievalStatus,
  content: undefined,
  contextEvidence: undefined,
  platform: undefined,
  enriched: undefined,
});

const largestPage = 12 * 1024 * 1024;
/** Characters of a document that lies on the web. */
const longestDocument = 2_000_000;
/** Bytes of one page, where only what matters is wanted. */
const longestContext = 24_000;
const excerptLength = 600;
const mostAtOnce = 6;

interface Reading {
  item: ReadPage;
  /** What the agent reads. */
  text: string;
  /** Nobody else is told of such an address. */
  isPrivate?: boolean;
}

/** Reads pages themselves, which costs nothing; Google only those that let nobody else in. */
export async function runGeminiUrlReader(
  research: Research,
  urls: readonly string[],
  focus: string,
  client: GoogleClient | Record<string, never>,
  model: string,
  signal: AbortSignal,
  onPreview: (items: ReadPage[], sources: FoundSource[]) => void,
  options: UrlReaderOptions,
): Promise<UrlReaderAnswer> {
  const readings: Reading[] = urls.map((url) => ({
    item: pageAt(url, "pending"),
    text: "",
  }));
  const trouble: Trouble = {};
  let usedGoogleApi = false;
  const { mode, position } = options;
  const wanted = { focus, mode, position, length: Math.floor(options.length / urls.length) };
  const readOne = async (url: string, index: number) => {
    let reading = await readAddress(research, url, wanted, signal);
    const isOpen = !isRead(reading.item.retrievalStatus) && !reading.isPrivate;
    if (isOpen && options.urlContextFallback && "generateContent" in client) {
      usedGoogleApi = true;
      options.onGoogleRequest();
      try {
        reading =
          (await readThroughGoogle(url, focus, client as GoogleClient, model, signal)) ?? reading;
      } catch (error) {
        Object.assign(trouble, troubleOf(error, signal));
      }
    }
    readings[index] = reading;
    onPreview(
      readings.map(({ item }) => item),
      sourcesOf(readings),
    );
  };
  await sideBySide(urls, mostAtOnce, readOne);
  return {
    schemaVersion: 1,
    text: readings.map(({ text }) => text).join("\n\n---\n\n"),
    items: readings.map(({ item }) => item),
    sources: sourcesOf(readings),
    usedGoogleApi,
    ...trouble,
  };
}

export const isRead = (status: unknown): boolean =>
  ["read", "partial", "context-only", "document-summary"].includes(textOf(status));

const sourcesOf = (readings: readonly Reading[]): FoundSource[] =>
  readings
    .filter(({ item }) => isRead(item.retrievalStatus))
    .map(({ item }) => ({
      url: item.resolvedUrl ?? item.url,
      ...(item.title && { title: item.title }),
    }));

/** What of a page the agent wants. */
interface Wanted extends Pick<UrlReaderOptions, "mode" | "position" | "length"> {
  focus: string;
}

async function readAddress(
  research: Research,
  url: string,
  wanted: Wanted,
  signal: AbortSignal,
): Promise<Reading> {
  const post = readCommunityPost(research.web, url, signal);
  // When the call ends, the page is the first to fail, and nobody waits for the post any more.
  post.catch(() => undefined);
  try {
    const answer = await research.web.read(url, {
      signal,
      maximumBytes: largestPage,
      mayCut: true,
      accept: "text/html,application/xhtml+xml,text/*;q=0.9,application/json;q=0.8,*/*;q=0.1",
    });
    const { address, type, bytes } = answer;
    // Types of Office documents speak of "openxmlformats".
    const page = /\/html|[/+]xml/i.test(type)
      ? await research.readPage({ bytes, type, address }, signal)
      : await readFile(research, bytes, type, address, signal);
    const isCut = answer.isCut || ("truncated" in page && page.truncated);
    return readingOf({ url, resolvedUrl: address }, page, await post, wanted, isCut);
  } catch (error) {
    signal.throwIfAborted();
    if (error instanceof PrivateAddressError) {
      const text = `# ${url}\n\nOnly pages of the public web can be read.`;
      return { ...unread(url, "blocked"), text, isPrivate: true };
    }
    const found = await post;
    if (found) return readingOf({ url, resolvedUrl: url }, undefined, found, wanted, false);
    if (error instanceof MediaInputError) {
      return { ...unread(url, "empty"), text: `# ${url}\n\n${error.message}` };
    }
    return unread(url, statusFor(error));
  }
}

/** A file that is no page, but can be read all the same. */
async function readFile(
  research: Research,
  bytes: Uint8Array,
  type: string,
  address: string,
  signal: AbortSignal,
): Promise<Pick<PageContent, "title" | "text"> & { truncated: boolean }> {
  const { pathname } = new URL(address);
  const extension = /\.\w{1,5}$/.exec(pathname)?.[0].toLowerCase() ?? "";
  const isText = /^text\/|json|javascript|yaml|csv/i.test(type);
  if (!isText && !isReadableDocument(extension, bytes))
    return { title: "", text: "", truncated: false };
  const found = await research.readDocument(
    { bytes, type, extension: isText ? ".txt" : extension, maximumLength: longestDocument },
    signal,
  );
  return { title: pathname.split("/").at(-1) ?? "", ...found };
}

function readingOf(
  place: { url: string; resolvedUrl: string },
  page: Partial<PageContent> | undefined,
  post: CommunityPost | undefined,
  wanted: Wanted,
  isCut: boolean,
): Reading {
  const whole = [post && textOfPost(post), page?.text || page?.description]
    .filter(Boolean)
    .join("\n\n");
  if (!whole.trim()) return unread(place.url, "empty");
  const title = post?.title || page?.title || "";
  const { text, note } = partOfPage(whole, wanted, isCut);
  const isPartial = isCut || text.length < whole.length;
  return {
    text: [`# ${title || place.resolvedUrl}\n${place.resolvedUrl}`, text, note]
      .filter(Boolean)
      .join("\n\n"),
    item: {
      ...pageAt(place.url, isPartial ? "partial" : "read"),
      resolvedUrl: place.resolvedUrl,
      title: title || undefined,
      content: textStart(page?.description || whole, excerptLength),
      platform: post?.platform,
      enriched: post && {
        title,
        author: post.author,
        metrics: post.metrics,
        topComments: post.topComments,
      },
    },
  };
}

/** What the agent gets of a page, and how it gets the rest. */
function partOfPage(whole: string, { focus, mode, position, length }: Wanted, isCut: boolean) {
  if (mode === "source" || position > 0) {
    const { text, next } = textPart(whole, position, length);
    if (next !== undefined) {
      return { text, note: `[The page goes on. position=${next} brings the next part.]` };
    }
    const end = text ? "" : "[The page ends before this position.]";
    return { text, note: isCut ? "[The page is too large to be read to its end.]" : end };
  }
  const most = mode === "context" ? Math.min(longestContext, length) : length;
  const text = passagesFor(whole, focus, lengthWithin(whole, most));
  const isPartial = isCut || text.length < whole.length;
  const note = `[Parts of this page are left out. ${focus ? "Another" : "A"} focus brings what you look for, mode=source the whole page part by part.]`;
  return { text, note: isPartial ? note : "" };
}

function textOfPost({ platform, author, metrics, text, topComments }: CommunityPost): string {
  const facts = Object.entries(metrics).map(([name, value]) => `${name}: ${String(value)}`);
  const comments = topComments.map(
    (comment) => `- ${comment.author}: ${comment.content.replaceAll("\n", "\n  ")}`,
  );
  return [
    [platform, author && `by ${author}`, ...facts].filter(Boolean).join(" · "),
    text,
    comments.length > 0 && `Comments:\n${comments.join("\n")}`,
  ]
    .filter(Boolean)
    .join("\n\n");
}

const words: Readonly<Partial<Record<RetrievalStatus, string>>> = {
  blocked: "The site doesn't let programs read this page.",
  "not-found": "There is no such page.",
  "rate-limited": "The site wants to be asked less often.",
  "network-error": "The page could not be reached.",
  empty: "Nothing there can be read without a browser or a model.",
};

const unread = (url: string, status: RetrievalStatus): Reading => ({
  item: pageAt(url, status),
  text: `# ${url}\n\n${words[status] ?? ""}`,
});

function statusFor(error: unknown): RetrievalStatus {
  const status = error instanceof PublicReadError ? error.status : undefined;
  if (status === 404 || status === 410) return "not-found";
  if (status === 429) return "rate-limited";
  if (status !== undefined && status >= 400 && status < 500) return "blocked";
  return "network-error";
}

async function readThroughGoogle(
  url: string,
  focus: string,
  client: GoogleClient,
  model: string,
  signal: AbortSignal,
): Promise<Reading | undefined> {
  const question = focus || "What does this page say? Give all facts, figures and names.";
  const answer = await askModel(
    client,
    model,
    {
      parts: [{ text: `Read the page ${url} and answer from it alone.\n\n${question}` }],
      tools: [{ urlContext: {} }],
    },
    signal,
  );
  const isSuccess = answer.contextPages.some(({ status }) => status === "success");
  if (!isSuccess || !answer.text.trim()) return undefined;
  return {
    item: {
      ...pageAt(url, "context-only"),
      resolvedUrl: url,
      contextEvidence: textStart(answer.text, 4_000),
    },
    text: `# ${url}\n\nGoogle has read this page; these are not its own words:\n\n${answer.text}`,
  };
}
