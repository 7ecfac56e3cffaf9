import { existsSync, statSync } from "node:fs";
import type { MarketplacePlugin, PluginContents } from "@zundra/protocol/records/extensions";
import { UserError } from "@zundra/protocol/user-error";
import { isRecord, recordsIn, trimmedText } from "@zundra/protocol/values";
import { mapInSteps } from "@zundra/system/steps";
import { readText, resolveInsideDir } from "./inside-folder.ts";
import { contentsOf, pluginManifest, readPluginFolder } from "./plugin-folder.ts";
import { placeOfPlugin, type PluginRepository } from "./plugin-source.ts";

type Fields = Readonly<Record<string, unknown>>;

/** A plugin that a marketplace offers, and where it lies. */
export interface OfferedPlugin extends Omit<MarketplacePlugin, "id" | "installed"> {
  folder: string;
  /** From which it must be fetched first. */
  repository?: PluginRepository;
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

/**
 * What a folder offers: the plugins of a marketplace, or itself. `usualName` is for one that has no name, `copyOf` tells
 * where a plugin that lies elsewhere is once it has been fetched.
 */
export async function readMarketplaceFolder(
  folder: string,
  usualName: string,
  copyOf: (repository: PluginRepository) => string,
): Promise<OfferedPlugins> {
  const isFolder = statSync(folder, { throwIfNoEntry: false })?.isDirectory();
  const manifests = isFolder ? manifestPlaces.flatMap((place) => readManifest(folder, place)) : [];
  const entries: Fields[] =
    manifests.length > 0 ? manifests.flatMap(({ plugins }) => recordsIn(plugins)) : [{}];
  const manifestName = manifests.map(({ name }) => trimmedText(name)).find(Boolean);
  const found = isFolder
    ? await mapInSteps(entries, (entry) =>
        offeredPlugin(folder, entry, manifestName ?? usualName, copyOf),
      )
    : [];
  const plugins = found.filter((plugin) => plugin !== undefined);
  const first = plugins.find(({ brings }) => !brings || !isNothing(brings));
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
  copyOf: (repository: PluginRepository) => string,
): OfferedPlugin | undefined {
  const source = placeOfPlugin(entry.source) ?? "\0";
  const repository = typeof source === "string" ? undefined : source;
  const around = repository ? copyOf(repository) : marketplace;
  if (repository && !existsSync(around)) return pluginElsewhere(entry, repository);
  const folder = resolveInsideDir(around, typeof source === "string" ? source : source.place);
  if (!folder) return undefined;
  const manifest = pluginManifest(folder) ?? {};
  const name = trimmedText(entry.name) || trimmedText(manifest.name) || usualName;
  const named = { ...entry, name };
  const brings = contentsOf(readPluginFolder(folder, named));
  const { hooks, commands, agents } = brings;
  const isEmpty = isNothing(brings);
  if (isEmpty && hooks + commands + agents === 0) return undefined;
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
    ...(isEmpty && { availability: "NOTHING" }),
    brings,
    folder,
    entry: named,
  };
}

/** Nothing that agents here would get. */
const isNothing = ({ skills, servers }: PluginContents) => skills.length + servers.length === 0;

/** Before it is fetched, only its marketplace tells of it. */
function pluginElsewhere(entry: Fields, repository: PluginRepository): OfferedPlugin | undefined {
  const name = trimmedText(entry.name);
  if (!name) return undefined;
  const displayName = firstText(entry.displayName) ?? name;
  const shortDescription = firstText(entry.description) ?? repository.address;
  return { name, interface: { displayName, shortDescription }, repository, folder: "", entry };
}
