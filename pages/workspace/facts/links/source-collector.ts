import { isGroundingRedirectHost, parseAddress } from "@zundra/protocol/addresses";
import { mentionsRedirectHost, sourceHostName, unnamedSource } from "./source-labels.ts";

/** A page that an agent names. */
export interface Source {
  label: string;
  url: string;
  /** Its number in the text, or else which one of its label it is. */
  index: number;
}

export type AddSource = (label: string, url: string, index?: number) => void;

const isAddress = (text: string) => /^https?:\/\//i.test(text);

function labelOf(given: string, url: string): string {
  const label = given.trim();
  if (label && !isAddress(label) && !mentionsRedirectHost(label)) return label;
  if (isGroundingRedirectHost(url)) return unnamedSource;
  return parseAddress(url) ? sourceHostName(url) : label || url;
}

/** Gathers pages, each once. */
export function sourceCollector(): { sources: Source[]; addSource: AddSource } {
  const sources: Source[] = [];
  const addresses = new Set<string>();
  const counts = new Map<string, number>();
  /** Of addresses that only lead to their page, two with one title are most likely one. */
  const redirected = new Set<string>();

  const addSource: AddSource = (given, address, index) => {
    const url = address.trim().replace(/^<|>$/g, "");
    if (!isAddress(url) || addresses.has(url)) return;
    const label = labelOf(given, url);
    if (isGroundingRedirectHost(url)) {
      const name = label.toLowerCase();
      if (redirected.has(name)) return;
      redirected.add(name);
    }
    addresses.add(url);
    const count = (counts.get(label) ?? 0) + 1;
    counts.set(label, count);
    sources.push({ label, url, index: index ?? count });
  };
  return { sources, addSource };
}

const label = String.raw`(?:[^\][\n]|\[[^\][\n]*\])*`;
/** An address may hold pairs of brackets: ".../Mercury_(planet)". */
const plainAddress = String.raw`https?:\/\/(?:[^\s()]|\([^\s()]*\))+`;
const link = new RegExp(
  String.raw`\[(${label})\]\(\s*(?:<(https?:\/\/[^\s>]+)>|(${plainAddress}))`,
  "gi",
);
const listLine =
  /^\s*(?:[-*•]|(\d+)\.|\[(\d+)\])\s+(?:([^:\n]*):\s+)?<?(https?:\/\/[^\s<>]+)>?\s*$/i;

/** Hands on the sources that a line names; false where it names none. */
export function readSourceLine(line: string, add: AddSource): boolean {
  let hasLink = false;
  for (const [, words = "", bracketed, plain = ""] of line.matchAll(link)) {
    add(words.trim(), bracketed ?? plain);
    hasLink = true;
  }
  const entry = hasLink ? null : listLine.exec(line);
  if (!entry) return hasLink;
  const number = entry[1] ?? entry[2];
  add(entry[3] ?? "", entry[4] ?? "", number === undefined ? undefined : Number(number));
  return true;
}

/** Hands on every source that a text names in links and lists. */
export function parseSourceLinks(text: string, add: AddSource): void {
  for (const line of text.split("\n")) readSourceLine(line, add);
}
