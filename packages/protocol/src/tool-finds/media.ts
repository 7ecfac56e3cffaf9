import { firstText, isRecord, recordsIn } from "../values.ts";

/*
 * What tools find, as they tell it and as cards show it. No field may be left out: whoever tells of a film says of
 * each fact that it isn't known, and no card waits for one that nobody tells.
 */

/** A moment of a film or recording. */
export type Moment = {
  /** "3:20" */
  timestamp: string;
  seconds: number;
  topic: string;
};

/** A film, a piece of music or an episode. */
export type FoundMedia = {
  url: string;
  platform: string;
  title: string;
  /** Its official player. */
  embedUrl: string | undefined;
  author: string | undefined;
  album: string | undefined;
  thumbnailUrl: string | undefined;
  durationSeconds: number | undefined;
  publishedAt: string | undefined;
  textSnippet: string | undefined;
  metrics: { views: number | undefined; likes: number | undefined } | undefined;
  timestamps: readonly Moment[] | undefined;
};

type Fields = Record<string, unknown>;

const count = (value: unknown) =>
  typeof value === "number" && Number.isFinite(value) && value >= 0 ? value : undefined;

/** Of 200, "200", "3:20" and "1:02:03". */
export function secondsOf(value: unknown): number | undefined {
  if (typeof value !== "string") return count(value);
  const parts = /^\s*(?:(\d+):)?(\d+):(\d\d)\s*$/
    .exec(value)
    ?.slice(1)
    .map((part) => Number(part ?? 0));
  if (!parts) return value.trim() === "" ? undefined : count(Number(value));
  return parts.reduce((sum, part) => sum * 60 + part, 0);
}

function momentsIn(list: unknown): Moment[] | undefined {
  if (!Array.isArray(list)) return undefined;
  return recordsIn(list).flatMap((entry) => {
    const timestamp = firstText([entry.timestamp, entry.time]);
    const seconds = count(entry.seconds);
    const topic = firstText([entry.topic, entry.label, entry.summary]);
    return timestamp && seconds !== undefined ? [{ timestamp, seconds, topic }] : [];
  });
}

const text = (...values: unknown[]) => firstText(values) || undefined;

/** Something that was found, also where others have told of it, who have names of their own for some facts. */
export function foundMediaOf(entry: Fields): FoundMedia {
  const { artist, author, channel, uploader, creator, authorHandle } = entry;
  const { thumbnailUrl, thumbnail, artworkUrl, coverUrl, posterUrl, metrics } = entry;
  return {
    url: firstText([entry.url]),
    platform: firstText([entry.platform]),
    title: firstText([entry.title]),
    embedUrl: text(entry.embedUrl),
    author: text(artist, author, channel, uploader, creator, authorHandle),
    album: text(entry.album),
    thumbnailUrl: text(thumbnailUrl, thumbnail, artworkUrl, coverUrl, posterUrl),
    durationSeconds:
      secondsOf(entry.durationSeconds) ??
      secondsOf(entry.duration) ??
      secondsOf(entry.durationText),
    publishedAt: text(entry.publishedAt),
    textSnippet: text(entry.textSnippet),
    metrics: isRecord(metrics)
      ? { views: count(metrics.views), likes: count(metrics.likes) }
      : undefined,
    timestamps: momentsIn(entry.timestamps ?? entry.timeline),
  };
}
