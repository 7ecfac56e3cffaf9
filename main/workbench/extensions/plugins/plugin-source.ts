import { isRecord, textOf, trimmedText } from "@zundra/protocol/values";

/** A repository of its own in which a plugin lies. */
export interface PluginRepository {
  /** Over HTTPS. */
  address: string;
  /** Where in it. */
  place: string;
  /** A branch, a tag or the very commit. */
  revision?: string;
}

/** Where a plugin lies: in the folder of its marketplace, or elsewhere on the web. Nothing for what can't be fetched. */
export function placeOfPlugin(source: unknown): string | PluginRepository | undefined {
  if (source === undefined) return ".";
  if (!isRecord(source)) return textOf(source) || undefined;
  const isHere = source.source === undefined || source.source === "local";
  if (isHere) return textOf(source.path) || undefined;
  const repository = trimmedText(source.url) || trimmedText(source.repo);
  const isShort = /^[\w.-]+\/[\w.-]+$/.test(repository);
  const address = isShort ? `https://github.com/${repository}.git` : repository;
  if (!address.startsWith("https://") || !URL.canParse(address)) return undefined;
  const revision = trimmedText(source.sha) || trimmedText(source.ref);
  // Git would take it for an option.
  if (revision.startsWith("-")) return undefined;
  return { address, place: trimmedText(source.path) || ".", ...(revision && { revision }) };
}
