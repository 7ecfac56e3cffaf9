import { getLanguage, type Translate } from "@zundra/localization/strings";
import { dedupeMediaResults, mediaKindForPath } from "@zundra/protocol/media-results";
import { pathBaseName } from "@zundra/protocol/paths";
import type { TurnRecord } from "@zundra/protocol/records/turn";
import { artifactRefKey } from "../../activity/images/artifact-ref.ts";
import type { ShownImage } from "../../activity/images/image-figure.tsx";
import type { MediaReference } from "../../activity/media/answer-media.ts";
import { groupMediaEmbeds } from "../../activity/media/embed-registry.ts";
import type { EmbedRegistry, PlayableEntry } from "../../activity/media/embed-registry.ts";
import { hasRichMediaResult, mediaResultOf, recordsIn } from "../../activity/media/media-result.ts";
import type { Fields, MediaResult } from "../../activity/media/media-result.ts";
import { placeKey, placeLinkResolver } from "../../activity/places/places.ts";
import type { Place } from "../../activity/places/places.ts";
import { isImageSearch } from "../../activity/search/image-search-row.tsx";
import { mediaSearchKind } from "../../activity/search/media-search-kind.ts";
import { isPlacesSearch } from "../../activity/search/search-queries.ts";
import { describeToolActivity } from "../../activity/tool-activity.ts";
import { isRealTitle } from "../../../facts/links/source-labels.ts";
import { recordRedirect } from "../../../facts/links/source-redirects.ts";
import { firstText } from "../../../facts/tools/tool-call.ts";
import { classifyImageSource } from "../../../facts/links/link-safety.ts";
import type { ImageToken, LinkToken } from "../../../facts/markdown/tokens.ts";
import { linkKindOf } from "../../../content/links/link-kinds.ts";
import { activityState } from "../../../content/turn-text.ts";
import { parallelCallsOf } from "../items/parallel-calls.ts";
import type { ShownItem, TurnStep } from "../turn/turn-items.ts";
import { imagePathOf } from "../turn/turn-pieces.ts";
import { showcasePath } from "./showcases.tsx";
import type { Showcase } from "./showcases.tsx";

/** Something that an answer names and that can be shown. */
export interface AnswerReference extends MediaReference {
  image?: ShownImage;
  /** A picture of a search, with all that is known of it. */
  found?: Fields;
  place?: Place;
  /** Something with an official player. */
  played?: Pick<PlayableEntry, "entry" | "embed">;
  /** A sound or film of the chat. */
  file?: { path: string; kind: "audio" | "video"; label: string };
  showcase?: Showcase;
}

/** What the tools of a turn found and made. */
export interface TurnMedia {
  /** Where redirects lead, and what pages are called. */
  redirects: ReadonlyMap<string, string | undefined>;
  titles: ReadonlyMap<string, string>;
  /** Searches for pictures and films by item, each without what another one shows already. */
  searches: ReadonlyMap<string, MediaResult>;
  /** Pictures that the agent made. */
  images: readonly ShownImage[];
  /** What else tools made that is more than a step. */
  showcases: readonly Showcase[];
  resolve: (token: LinkToken | ImageToken) => AnswerReference | undefined;
}

const mediaTypes = new Set(["mcpToolCall", "dynamicToolCall", "webSearch"]);
const madeTypes = new Set(["generatedImage", "imageGeneration"]);

const mayHoldMedia = (item: ShownItem) =>
  madeTypes.has(item.type) || (mediaTypes.has(item.type) && activityState(item) === "done");

const readers = new WeakMap<TurnRecord, TurnMediaReader>();

/** The same one when the turn is drawn again: what its answer names has been looked up already. */
export function mediaReaderOf(turn: TurnRecord): TurnMediaReader {
  const reader = readers.get(turn) ?? new TurnMediaReader();
  readers.set(turn, reader);
  return reader;
}

/** Reads the media of one turn; what it gives stays the same while no tool has found anything new. */
class TurnMediaReader {
  #items: readonly ShownItem[] | undefined;
  #media: TurnMedia | undefined;
  #language = "";

  read(steps: readonly TurnStep[], t: Translate): TurnMedia {
    const items = steps.map(({ item }) => item).filter(mayHoldMedia);
    const language = getLanguage();
    const isSame =
      this.#language === language &&
      this.#items?.length === items.length &&
      items.every((item, index) => item === this.#items?.[index]);
    if (this.#media && isSame) return this.#media;
    this.#language = language;
    this.#items = items;
    this.#media = readMedia(items, t);
    return this.#media;
  }
}

function readMedia(items: readonly ShownItem[], t: Translate): TurnMedia {
  const redirects = new Map<string, string | undefined>();
  const titles = new Map<string, string>();
  const found = new Map<string, Fields>();
  const places: Place[] = [];
  const images = new Map<string, ShownImage>();
  const playable: EmbedRegistry = new Map();
  const showcases: Showcase[] = [];

  for (const item of items) {
    const made = madeImage(item, t);
    if (made) images.set(artifactRefKey(made.path), made);
    const media = mediaResultOf(item);
    if (!media) continue;
    for (const source of [media.sources, media.items].flatMap(recordsIn)) {
      noteSource(source, redirects, titles);
    }
    places.push(...recordsIn(media.places));
    const searched = mediaSearchKind(item);
    if (!media.error) groupMediaEmbeds(playable, media, searched === "audio");
    if (!isImageSearch(item)) {
      const isShown = !searched && !isPlacesSearch(item) && hasRichMediaResult(item, media);
      if (isShown) showcases.push({ id: item.id, payload: media });
      continue;
    }
    for (const image of recordsIn(media.images)) {
      for (const key of imageKeys(image)) found.set(key, image);
    }
  }
  return {
    redirects,
    titles,
    searches: searchesOf(items),
    images: [...images.values()],
    showcases,
    resolve: resolver({ images, found, playable, showcases, placeOf: placeLinkResolver(places) }),
  };
}

function searchesOf(items: readonly ShownItem[]): ReadonlyMap<string, MediaResult> {
  const calls = items.flatMap((item) => parallelCallsOf(item)?.items ?? [item]);
  const searches = calls.flatMap((item) => {
    const isFilmSearch = mediaSearchKind(item) === "video";
    const tool = isImageSearch(item) ? "search_images" : isFilmSearch && "search_video";
    return tool ? [{ id: item.id, tool, mediaResult: mediaResultOf(item) }] : [];
  });
  return dedupeMediaResults(searches);
}

function noteSource(
  { url, resolvedUrl, title }: Fields,
  redirects: Map<string, string | undefined>,
  titles: Map<string, string>,
): void {
  const address = firstText([url]);
  const target = firstText([resolvedUrl]);
  const name = firstText([title]);
  if (target) recordRedirect(redirects, address, target);
  for (const known of [address, target]) {
    if (known && name && isRealTitle(name, known)) titles.set(known, name);
  }
}

const imageKeys = ({ path, imageUrl }: Fields) =>
  [path, imageUrl].flatMap((source) => {
    const text = firstText([source]);
    return text ? [artifactRefKey(text)] : [];
  });

/** The picture that an item is, or that its tool made. */
function madeImage(item: ShownItem, t: Translate): ShownImage | undefined {
  if (madeTypes.has(item.type)) {
    const path = imagePathOf(item);
    return path === undefined ? undefined : { path, title: item.title };
  }
  const { image } = describeToolActivity(item, t);
  return image?.path ? { path: image.path, sourceLabel: image.source?.label } : undefined;
}

interface Known {
  images: ReadonlyMap<string, ShownImage>;
  found: ReadonlyMap<string, Fields>;
  placeOf: (address: string) => Place | undefined;
  playable: EmbedRegistry;
  showcases: readonly Showcase[];
}

const resolver = ({ images, found, placeOf, ...known }: Known): TurnMedia["resolve"] => {
  const outputs = new Map(
    known.showcases.map((showcase) => [artifactRefKey(showcasePath(showcase)), showcase]),
  );
  outputs.delete("");
  return (token) => {
    const key = artifactRefKey(token.href);
    const keys = [`image:${key}`];
    const search = found.get(key);
    if (search) return { kind: "searchImage", keys, found: search };
    const made = images.get(key);
    if (made) return { kind: "generatedImage", keys, image: made };
    if (token.type === "image") {
      const source = classifyImageSource(token.href);
      if (source.kind === "blocked") return undefined;
      const image = { path: token.href, title: token.text || undefined };
      // Agents write films as pictures, too.
      const played = source.kind === "file" && playedFile(source.value, token.text);
      return played || { kind: "image", keys, image };
    }
    const showcase = outputs.get(key);
    if (showcase) return { kind: "output", keys: [`output:${showcase.id}`], showcase };
    const place = placeOf(token.href);
    if (place) return { kind: "place", keys: [`place:${placeKey(place)}`], place };
    return playedBy(token, known.playable);
  };
};

function playedFile(path: string, label: string): AnswerReference | undefined {
  const kind = mediaKindForPath(path);
  if (!kind) return undefined;
  return {
    kind: "localMedia",
    keys: [`media:${artifactRefKey(path)}`],
    file: { path, kind, label },
  };
}

/** What a link plays: a file of the chat, or something on the web. */
function playedBy(token: LinkToken, playable: EmbedRegistry): AnswerReference | undefined {
  const { file, external, embed: own } = linkKindOf(token);
  if (file && !file.lines) return playedFile(file.path, token.text);
  if (external === undefined) return undefined;
  const known = playable.get(own?.key ?? "") ?? playable.get(`url:${external}`);
  const embed = known?.embed ?? own;
  if (!embed) return undefined;
  const entry = known?.entry ?? { title: token.text };
  return { kind: "playback", keys: [`playback:${embed.key}`], played: { entry, embed } };
}

/** Pictures that no answer names, and that would go away with the steps. */
export function unnamedImages(
  { images }: TurnMedia,
  answers: readonly string[],
): readonly ShownImage[] {
  return images.filter(({ path }) => !answers.some((text) => text.includes(pathBaseName(path))));
}
