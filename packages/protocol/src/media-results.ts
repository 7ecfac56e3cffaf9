import { parseAddress } from "./addresses.ts";
import { detectMediaEmbed } from "./media-embeds.ts";
import { isAbsolutePath, pathBaseName, withoutPrivate } from "./paths.ts";
import { structuredContentOf } from "./tool-results.ts";
import { isRecord } from "./values.ts";

type Fields = Record<string, unknown>;

/** What kind of player a file needs. Our own speech files are ".webm" too, but hold no picture. */
export function mediaKindForPath(path: string): "audio" | "video" | null {
  const name = pathBaseName(path);
  if (/\.(?:wav|mp3|ogg|flac|m4a)$/i.test(name)) return "audio";
  if (/^gemini-audio-[^]*\.webm$/i.test(name)) return "audio";
  return /\.(?:mp4|webm|mov)$/i.test(name) ? "video" : null;
}

/** Hosts that serve other sites' pictures, whose address they carry in their path. */
const imageProxy = /^i[0-3]\.wp\.com$/;
const sizeParameters = new Set([
  "w",
  "h",
  "width",
  "height",
  "resize",
  "quality",
  "strip",
  "ssl",
  "fit",
  "auto",
]);

/** The same text for every way to write the path of a file. */
function filePathKey(path: string): string {
  const onWindows = path.replace(/^\/(?=[A-Za-z]:\/)/, "");
  const isWindows = /^[A-Za-z]:|^\\/.test(onWindows);
  return isWindows ? onWindows.replaceAll("\\", "/") : withoutPrivate(path);
}

/** The same text for every address of one picture, whatever its size and quality. */
export function imageUrlKey(address: string): string {
  const isPath: boolean = isAbsolutePath(address);
  if (isPath) return filePathKey(address);
  const given = parseAddress(address);
  const isProxied = given !== undefined && imageProxy.test(given.hostname);
  const url = isProxied ? parseAddress(`https:/${given.pathname}${given.search}`) : given;
  if (url?.protocol === "file:") return filePathKey(decodedPath(url.pathname));
  if (!url) return filePathKey(address.replace(/^file:\/\//, ""));

  const isPicture = /\.(?:jpe?g|png|webp|avif)$/i.test(url.pathname);
  const query = [...url.searchParams]
    .filter(([name]) => !isPicture || !sizeParameters.has(name))
    .map((parameter) => parameter.join("="))
    .toSorted();
  return `${url.protocol}//${url.host}${url.pathname}?${query.join("&")}`;
}

function decodedPath(path: string): string {
  try {
    return decodeURIComponent(path);
  } catch {
    return path;
  }
}

/** Whether two pictures are the same: one file, one address, or hardly a difference to the eye. */
export function isSameImage(a: Fields, b: Fields): boolean {
  const images = new ImageSet();
  images.add(a);
  return images.has(b);
}

/** The images that are new, each once. */
export function dedupeImages<Image extends Fields>(
  images: readonly Image[],
  seen: readonly Fields[] = [],
): Image[] {
  const known = new ImageSet();
  for (const image of seen) known.add(image);
  return images.filter((image) => known.addNew(image));
}

interface Fingerprint {
  /** A perceptual hash of 256 bits. */
  hash: readonly number[];
  colors: readonly number[];
  /** Width over height. */
  aspect: number;
}

const isFinite = (value: unknown) => Number.isFinite(value);

function fingerprintOf({ visualFingerprint: found }: Fields): Fingerprint | undefined {
  if (!isRecord(found)) return undefined;
  const { hash, colors, aspect } = found;
  if (typeof hash !== "string" || !/^[0-9a-f]{64}$/.test(hash)) return undefined;
  if (!Array.isArray(colors) || colors.length !== 48 || !colors.every(isFinite)) return undefined;
  if (typeof aspect !== "number" || !isFinite(aspect) || aspect <= 0) return undefined;
  const words = hash.match(/.{8}/g) ?? [];
  return { hash: words.map((word) => Number.parseInt(word, 16)), colors, aspect };
}

function countBits(word: number): number {
  let count = 0;
  for (let rest = word; rest !== 0; rest &= rest - 1) count++;
  return count;
}

function looksSame(a: Fingerprint, b: Fingerprint): boolean {
  if (Math.abs(Math.log(a.aspect / b.aspect)) > 0.025) return false;
  const bits = a.hash.reduce((sum, word, index) => sum + countBits(word ^ (b.hash[index] ?? 0)), 0);
  if (bits > 8) return false;
  const difference = a.colors.reduce(
    (sum, color, index) => sum + Math.abs(color - (b.colors[index] ?? 0)),
    0,
  );
  return difference / a.colors.length <= 5;
}

/**
 * More pictures than one turn finds; any further ones are known by their names alone, which takes
 * no time.
 */
const maxFingerprints = 1000;

class ImageSet {
  readonly #names = new Set<string>();
  readonly #fingerprints: Fingerprint[] = [];

  has(image: Fields): boolean {
    if (imageNames(image).some((name) => this.#names.has(name))) return true;
    const fingerprint = fingerprintOf(image);
    return !!fingerprint && this.#fingerprints.some((other) => looksSame(fingerprint, other));
  }

  add(image: Fields): void {
    for (const name of imageNames(image)) this.#names.add(name);
    const fingerprint = fingerprintOf(image);
    if (fingerprint && this.#fingerprints.length < maxFingerprints) {
      this.#fingerprints.push(fingerprint);
    }
  }

  /** Whether the image wasn't there yet. */
  addNew(image: Fields): boolean {
    const isNew = !this.has(image);
    if (isNew) this.add(image);
    return isNew;
  }
}

function imageNames({ sha256, path, imageUrl }: Fields): string[] {
  const names: string[] = [];
  if (typeof sha256 === "string" && sha256) names.push(`sha256 ${sha256}`);
  if (typeof path === "string" && path) names.push(`path ${imageUrlKey(path)}`);
  if (typeof imageUrl === "string" && imageUrl) names.push(`url ${imageUrlKey(imageUrl)}`);
  return names;
}

const mergedLists = new Set([
  "items",
  "sources",
  "images",
  "otherImages",
  "videos",
  "tracks",
  "enriched",
]);

/**
 * A later state of a result over an earlier one: lists grow, and what the later one doesn't know
 * stays.
 */
export function mergeMediaResult(base: Fields, extra: Fields): Fields {
  const changes = Object.entries(extra).flatMap(([key, value]) => {
    const old = base[key];
    if (value == null || (value === "" && old != null)) return [];
    const isGrowing = mergedLists.has(key) && Array.isArray(old) && Array.isArray(value);
    return [[key, isGrowing ? mergeLists(old, value) : value] as const];
  });
  return { ...base, ...Object.fromEntries(changes) };
}

function mergeLists(old: readonly unknown[], incoming: readonly unknown[]): unknown[] {
  const merged = [...old];
  const places = new Map<string, number>();
  const remember = (identity: string | undefined, place: number) => {
    if (identity !== undefined && !places.has(identity)) places.set(identity, place);
  };
  old.forEach((element, index) => remember(identityOf(element), index));
  for (const element of incoming) {
    const identity = identityOf(element);
    const place = identity === undefined ? undefined : places.get(identity);
    const earlier = place === undefined ? undefined : merged[place];
    if (place !== undefined && isRecord(earlier) && isRecord(element)) {
      merged[place] = mergeMediaResult(earlier, element);
    } else {
      remember(identity, merged.push(element) - 1);
    }
  }
  return merged;
}

/** What tells an element of a list from the others; nothing when it could be any. */
function identityOf(element: unknown): string | undefined {
  if (!isRecord(element)) return undefined;
  const { id, url, resolvedUrl, path, imageUrl, embedUrl, source, coverage } = element;
  const name = id ?? url ?? resolvedUrl ?? path ?? imageUrl ?? embedUrl;
  if (name != null) return JSON.stringify(name);
  if (!isAbsolutePath(source) && !/^https?:$/.test(parseAddress(source)?.protocol ?? "")) {
    return undefined;
  }
  const { startSeconds = 0, endSeconds, range, sheets } = isRecord(coverage) ? coverage : {};
  return JSON.stringify([source, startSeconds, endSeconds, range, sheets]);
}

/** What is read of a tool item that looked for pictures or videos. */
export interface MediaSearchItem {
  id: string;
  tool?: string | undefined;
  name?: string | undefined;
  result?: unknown;
  mediaResult?: unknown;
}

interface MediaSearch {
  id: string;
  payload: Fields;
  repeatedCount: number;
}

/** The media searches of a turn by item id, each without what an earlier one already shows. */
export function dedupeMediaResults(items: readonly MediaSearchItem[]): Map<string, Fields> {
  const searches = mediaSearches(items);
  const images = new ImageSet();
  const videos = new Set<string>();
  // What a search recommends comes before the rest of any other search.
  for (const [imageList, videoList] of [
    ["images", "videos"],
    ["otherImages", "otherVideos"],
  ] as const) {
    for (const search of searches) {
      keepIn(search, imageList, (found) => found.filter((image) => images.addNew(image)));
      keepIn(search, videoList, (found) => newVideos(found, videos));
    }
  }
  return new Map(
    searches.map(({ id, payload, repeatedCount }) => [id, { ...payload, repeatedCount }]),
  );
}

function mediaSearches(items: readonly MediaSearchItem[]): MediaSearch[] {
  const searches: MediaSearch[] = [];
  const waiting = items.toReversed();
  for (let item = waiting.pop(); item; item = waiting.pop()) {
    const payload = mediaPayload(item);
    const tool = [payload?.tool, item.tool, item.name].find((name) => typeof name === "string");
    if (Array.isArray(payload?.batchResults)) {
      for (const part of payload.batchResults.filter(isRecord).toReversed()) {
        waiting.push({ id: `${item.id}:${String(part.id)}`, tool, mediaResult: part });
      }
    } else if (payload && /search_(?:images|video)$/.test(tool ?? "")) {
      // A search can have left some out itself.
      searches.push({ id: item.id, payload, repeatedCount: Number(payload.repeatedCount) || 0 });
    }
  }
  return searches;
}

function mediaPayload({ mediaResult, result }: MediaSearchItem): Fields | undefined {
  const answered = structuredContentOf(result);
  if (!isRecord(mediaResult) && !answered) return undefined;
  const media = isRecord(mediaResult) ? mediaResult : {};
  const answer = answered ?? {};
  // An answer with counts is what an agent was told of the final lists; those stand in the media
  // result.
  const isFinal = answer.imageCounts != null || answer.videoCount != null;
  return isFinal ? { ...answer, ...media } : mergeMediaResult(media, answer);
}

function keepIn(search: MediaSearch, list: string, keep: (found: Fields[]) => Fields[]): void {
  const found = search.payload[list];
  if (!Array.isArray(found)) return;
  const records = found.filter(isRecord);
  const kept = keep(records);
  search.payload = { ...search.payload, [list]: kept };
  search.repeatedCount += records.length - kept.length;
}

/** Each video once, and none that an earlier search has. */
function newVideos(videos: readonly Fields[], seen: Set<string>): Fields[] {
  const found = new Map<unknown, Fields>();
  for (const video of videos) {
    const key = detectMediaEmbed(video.url)?.key ?? video.url ?? video;
    const earlier = found.get(key);
    found.set(key, earlier ? mergeMediaResult(earlier, video) : video);
  }
  const isNew = (key: unknown) => typeof key !== "string" || !seen.has(key);
  const kept = [...found].filter(([key]) => isNew(key));
  for (const [key] of kept) if (typeof key === "string") seen.add(key);
  return kept.map(([, video]) => video);
}
