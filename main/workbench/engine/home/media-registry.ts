import { join } from "node:path";
import { isRecord, recordsIn } from "@zundra/protocol/values";
import { isWithin } from "../../../files/inside.ts";
import { isSoundMedia } from "./media.ts";
import { changePrivateJson, inspectFilePath, privateJson } from "./private-files.ts";
import type { MediaRegistry, MediaResource, NativeMedia } from "./records.ts";

const registryPath = (home: string) => join(home, ".zundra-media.json");

/**
 * The files that the conversation in this home has seen. Those outside the chat's folders are no longer its own.
 * `onLost` hears the name of each that was kept here and is no longer as it was.
 */
export async function loadMedia(
  home: string,
  roots: readonly string[],
  onLost: (name: string) => void = () => {},
): Promise<MediaRegistry> {
  const registry = privateJson(registryPath(home));
  if (!registry) return { resources: [], nativeAssets: [] };
  const { format, resources, nativeAssets = [] } = registry;
  if (format !== 1 || !Array.isArray(resources)) {
    throw new Error("Zundra's attachment registry uses an unknown format.");
  }
  if (!Array.isArray(nativeAssets) || !nativeAssets.every(isRecord)) {
    throw new Error("Zundra's saved attachments use an unknown format.");
  }
  const kept: NativeMedia[] = [];
  for (const media of nativeAssets as unknown as NativeMedia[]) {
    if (await isSoundMedia(media, home)) kept.push(media);
    else onLost(media.displayName);
  }
  return {
    resources: recordsIn(resources).flatMap((resource) => readResource(resource, roots) ?? []),
    nativeAssets: kept,
  };
}

function readResource(
  { token, path, mimeType, sha256 }: Record<string, unknown>,
  roots: readonly string[],
): MediaResource | undefined {
  const isKnown =
    typeof path === "string" &&
    typeof mimeType === "string" &&
    typeof sha256 === "string" &&
    /^[\da-f]{64}$/.test(sha256) &&
    token === `ZUNDRA_ATTACHMENT_${sha256}`;
  if (!isKnown || !isBelow(roots, path)) return undefined;
  return { token, path, mimeType, sha256 };
}

function isBelow(roots: readonly string[], path: string): boolean {
  try {
    const real = inspectFilePath(path);
    return roots.some((root) => isWithin(root, real));
  } catch {
    return false;
  }
}

export async function saveMedia(home: string, registry: MediaRegistry): Promise<void> {
  const { resources, nativeAssets } = registry;
  const path = registryPath(home);
  if (resources.length + nativeAssets.length === 0 && !privateJson(path)) return;
  await changePrivateJson(path, () => ({ format: 1, resources, nativeAssets }));
}
