import { useSyncExternalStore } from "react";
import type { DiagramColours } from "../../../sandboxes/diagram-messages.ts";
import { onChatViewCachesDisposed } from "../../facts/caches/chat-view-caches.ts";

/** A drawn diagram, as a picture that nothing in it can change. */
export interface DiagramPreview {
  svg: string;
  dataUrl: string;
  width: number;
  height: number;
  /** Its words, for who can't see it. */
  words: string;
}

const limits = { entries: 64, weight: 12_582_912 };

interface Entry {
  theme: string;
  source: string;
  preview: DiagramPreview;
  weight: number;
}

/** By colours and source; the oldest first. */
let entries: ReadonlyMap<string, Entry> = new Map();
const listeners = new Set<() => void>();

function change(next: ReadonlyMap<string, Entry>): void {
  entries = next;
  for (const listener of listeners) listener();
}

onChatViewCachesDisposed(() => change(new Map()));

const themeOf = ({ isDark }: DiagramColours) => (isDark ? "dark" : "light");

const keyOf = (source: string, colours: DiagramColours) =>
  [...Object.values(colours), source].join("\0");

/** The diagram as it was drawn in these colours, or else in others of the same theme. */
export function diagramCacheGet(
  source: string,
  colours: DiagramColours,
): DiagramPreview | undefined {
  const exact = entries.get(keyOf(source, colours));
  if (exact) return exact.preview;
  const theme = themeOf(colours);
  return [...entries.values()].find((entry) => entry.theme === theme && entry.source === source)
    ?.preview;
}

export function diagramCacheSet(
  source: string,
  colours: DiagramColours,
  preview: DiagramPreview,
): void {
  const theme = themeOf(colours);
  const key = keyOf(source, colours);
  const weight = 2 * (key.length + preview.svg.length + preview.dataUrl.length);
  const next = new Map(
    [...entries].filter(([, entry]) => entry.theme !== theme || entry.source !== source),
  );
  next.set(key, { theme, source, preview, weight });
  let total = [...next.values()].reduce((sum, entry) => sum + entry.weight, 0);
  for (const [oldest, entry] of next) {
    if (next.size <= limits.entries && total <= limits.weight) break;
    next.delete(oldest);
    total -= entry.weight;
  }
  change(next);
}

function subscribe(listener: () => void): () => void {
  listeners.add(listener);
  return () => {
    listeners.delete(listener);
  };
}

export const useDiagram = (source: string, colours: DiagramColours): DiagramPreview | undefined =>
  useSyncExternalStore(subscribe, () => diagramCacheGet(source, colours));
