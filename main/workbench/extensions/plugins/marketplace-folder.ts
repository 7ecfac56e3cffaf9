import { statSync } from "node:fs";
import type { MarketplacePlugin } from "@zundra/protocol/records/extensions";
import { UserError } from "@zundra/protocol/user-error";
import { isRecord, recordsIn, textOf, trimmedText } from "@zundra/protocol/values";
import { mapInSteps } from "@zundra/system/steps";
import { readText, resolveInsideDir } from "./inside-folder.ts";
import { contentsOf, pluginManifest, readPluginFolder } from "./plugin-folder.ts";

type Fields = Readonly<Record<string, unknown>>;

/** A plugin that a marketplace offers, and where it lies. */
export interface OfferedPlugin extends Omit<MarketplacePlugin, "id" | "installed"> {
  folder: string;
  /** What the marketplace says of it. */
  entry: Fields;
}

export interface OfferedPlugins {
  name: string;
  title: string;
  plugins: OfferedPlugin[];
}

/** In the order in which they hold: a folder may be made for several agents. */
const manifestPlaces = [
  ".agents/plugins/marketplace.json",
  ".codex-plugin/marketplace.json",
  ".claude-plugin/marketplace.json",
  "marketplace.json",
];

/** What a folder offers: the plugins of a marketplace, or itself. `usualName` is for one that has no name. */
export async function readMarketplaceFolder(
  folder: string,
  usualName: string,
): Promise<OfferedPlugins> {
  const isFolder = statSync(folder, { throwIfNoEntry: false })?.isDirectory();
  const manifests = isFolder ? manifestPlaces.flatMap((place) => readManifest(folder, place)) : [];
  const entries: Fields[] =
    manifests.length > 0 ? manifests.flatMap(({ plugins }) => recordsIn(plugins)) : [{}];
  const manifestName = manifests.map(({ name }) => trimmedText(name)).find(Boolean);
  const found = isFolder
    ? await mapInSteps(entries, (entry) => offeredPlugin(folder, entry, manifestName ?? usualName))
    : [];
  const plugins = found.filter((plugin) => plugin !== undefined);
  const [first] = plugins;
  if (!first) throw new UserError("error.marketplaceSource");
  const name = manifestName ?? (manifests.length > 0 ? usualName : first.name);
  const looks = manifests.map((manifest) => manifest.interface).find(isRecord);
  return {
    name,
    title: trimmedText(looks?.displayName) || name,
    // Of two of one name, the first holds.
    plugins: plugins.filter(
      (plugin) => plugins.find(({ name }) => name === plugin.name) === plugin,
    ),
  };
}

function readManifest(folder: string, place: string): Fields[] {
  try {
    const manifest: unknown = JSON.parse(readText(folder, place) ?? "null");
    return isRecord(manifest) && Array.isArray(manifest.plugins) ? [manifest] : [];
  } catch (error) {
    const detail = error instanceof Error ? error.message : "";
    throw new UserError("tools.loadError", { section: place, detail }, { cause: error });
  }
}

const firstText = (...values: unknown[]) => values.map(trimmedText).find(Boolean);

function offeredPlugin(
  marketplace: string,
  entry: Fields,
  usualName: string,
): OfferedPlugin | undefined {
  const folder = resolveInsideDir(marketplace, placeOfSource(entry.source) ?? "\0");
  if (!folder) return undefined;
  const manifest = pluginManifest(folder) ?? {};
  const name = trimmedText(entry.name) || trimmedText(manifest.name) || usualName;
  const named = { ...entry, name };
  const brings = contentsOf(readPluginFolder(folder, named));
  if (brings.skills.length + brings.servers.length === 0) return undefined;
  const looks = isRecord(manifest.interface) ? manifest.interface : {};
  const policy = isRecord(entry.policy) ? trimmedText(entry.policy.installation) : "";
  return {
    name,
    interface: {
      displayName: firstText(manifest.displayName, looks.displayName, entry.displayName) ?? name,
      shortDescription:
        firstText(entry.description, looks.shortDescription, manifest.description) ??
        `${brings.skills.length} skill(s)`,
    },
    ...(policy === "NOT_AVAILABLE" && { availability: policy }),
    brings,
    folder,
    entry: named,
  };
}

/** Where a plugin lies in its marketplace; nothing for one that lies elsewhere on the web. */
function placeOfSource(source: unknown): string | undefined {
  if (source === undefined) return ".";
  if (!isRecord(source)) return textOf(source) || undefined;
  const isHere = source.source === undefined || source.source === "local";
  return isHere ? textOf(source.path) || undefined : undefined;
}
