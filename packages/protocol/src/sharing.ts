import { ATTACHMENT_MIME } from "./attachment-types.ts";
import type { TurnItem } from "./records/turn.ts";
import { hasCredentials, withoutCredentials } from "./sharing/credentials.ts";
import { type PrivatePlaces, privatePlaces, withoutPaths } from "./sharing/private-paths.ts";
import { structuredContentOf } from "./tool-results.ts";
import { activityText } from "./turn-text.ts";
import { isRecord, recordsIn, trimmedText } from "./values.ts";

export { type PrivatePlaces, privatePlaces };

const MiB = 1024 * 1024;
export const MAX_ASSET_BYTES = 16 * MiB;
export const MAX_TOTAL_ASSET_BYTES = 48 * MiB;
export const MAX_TRANSCRIPT_BYTES = 4 * MiB;

const textTypes: Readonly<Record<string, string>> = {
  ".html": "text/html",
  ".htm": "text/html",
  ".css": "text/css",
  ".js": "application/javascript",
  ".mjs": "application/javascript",
  ".json": "application/json",
  ".csv": "text/csv",
  ".md": "text/markdown",
  ".txt": "text/plain",
  ".mmd": "text/plain",
};

export function shareAssetMime(name: string): string {
  const extension = /\.[^.]*$/.exec(name)?.[0].toLowerCase() ?? "";
  return textTypes[extension] ?? ATTACHMENT_MIME[extension] ?? "application/octet-stream";
}

const anywhere = privatePlaces();

export const hasShareSecret = hasCredentials;

export const stripPrivateSharePaths = (text: string, places: PrivatePlaces = anywhere): string =>
  withoutPaths(text, places);

/** Without private paths, and with whatever may be a password or key covered. */
export const publicShareText = (text: string, places: PrivatePlaces = anywhere): string =>
  withoutPaths(withoutCredentials(text), places);

/** The target of a Markdown link. */
const linkTarget = /\]\(([^\s()]+)\)/g;
const withoutSandbox = (target: string) => target.replace(/^sandbox:/, "");

/** What the links of a text lead to, as it was written. */
export const linkTargets = (text: string): string[] =>
  [...text.matchAll(linkTarget)].map(([, target = ""]) => withoutSandbox(target));

/** Leads the links of a text to the shared copies of their files. */
export const withShareAddresses = (text: string, addresses: ReadonlyMap<string, string>): string =>
  text.replace(linkTarget, (link, target: string) => {
    const address = addresses.get(withoutSandbox(target));
    return address === undefined ? link : `](${address})`;
  });

export interface ShareReference {
  /** As it was written. */
  path: string;
  itemId: string;
}

const isWebAddress = (path: string) => /^(?!file:|[a-z]:[\\/])[a-z][a-z\d+.-]*:|^#/i.test(path);

/** The files that a turn's items refer to, as far as `accept` knows them. */
export function collectShareArtifactReferences(
  items: readonly TurnItem[],
  accept: (path: string) => boolean,
): ShareReference[] {
  return items.flatMap((item) => {
    const paths = [...new Set(referencesOf(item))].filter((path) => path && !isWebAddress(path));
    return paths.filter(accept).map((path) => ({ path, itemId: item.id }));
  });
}

function referencesOf(item: TurnItem): string[] {
  if (item.type === "agentMessage") return linkTargets(activityText(item));
  if (!isShareableWork(item)) return [];
  if (item.type === "fileChange") return changedFiles(item);
  const { mediaResult, path } = item;
  // Other tools tell with these names what they have read.
  const made = isRecord(mediaResult) ? [mediaResult.path, mediaResult.imagePath] : [];
  const result = isRecord(mediaResult) ? mediaResult : structuredContentOf(item.result);
  const image = item.type === "generatedImage" || item.type === "imageGeneration" ? [path] : [];
  return [...image, ...made, result?.audioPath, result?.htmlPath].map(trimmedText);
}

/** What failed or was declined has made nothing. */
export const isShareableWork = ({ status }: Pick<TurnItem, "status">): boolean =>
  !["failed", "declined", "interrupted"].includes(status ?? "");

const isRemoval = (kind: unknown) =>
  /^(?:deleted?|remove)$/i.test(trimmedText(isRecord(kind) ? kind.type : kind));

/** The files that an item has written, without those that it removed. */
export function changedFiles({ changes, arguments: given }: TurnItem): string[] {
  if (changes) {
    return recordsIn(changes)
      .filter(({ kind }) => !isRemoval(kind))
      .map(({ path }) => trimmedText(path));
  }
  const { file_path, TargetFile, path, filePath } = isRecord(given) ? given : {};
  return [[file_path, TargetFile, path, filePath].map(trimmedText).find(Boolean) ?? ""];
}

/** An item as everybody may see it. */
export interface PublicShareItem {
  id: string;
  type: string;
  text?: string;
  phase?: string;
  attachments?: { name: string; path: string }[];
  /** Of the shared copy. */
  path?: string;
}

/**
 * What was said in a turn, and the files that are shared with it. The steps in between hold what agents read, ran and
 * changed: nobody has chosen to show that. `addresses` has those of the shared files by "item:<id>", and by every way in
 * which a path is written.
 */
export function publicShareItems(
  items: readonly TurnItem[],
  addresses: ReadonlyMap<string, string>,
  clean: (text: string) => string,
): PublicShareItem[] {
  return items.flatMap((item): PublicShareItem[] => {
    const { id, type, phase } = item;
    if (type !== "userMessage" && type !== "agentMessage") {
      const path = addresses.get(`item:${id}`);
      return path === undefined ? [] : [{ id, type, path }];
    }
    const text = clean(withShareAddresses(activityText(item), addresses));
    const attachments = recordsIn(item.attachments).flatMap(({ name, path }) => {
      const address = addresses.get(trimmedText(path));
      return address === undefined ? [] : [{ name: clean(trimmedText(name)), path: address }];
    });
    if (!text && attachments.length === 0) return [];
    return [
      {
        id,
        type,
        text,
        ...(typeof phase === "string" && { phase }),
        ...(attachments.length > 0 && { attachments }),
      },
    ];
  });
}
