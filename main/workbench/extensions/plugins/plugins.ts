import { existsSync } from "node:fs";
import { isAbsolute } from "node:path";
import { t } from "@zundra/localization/strings";
import type { Marketplace, PluginContents } from "@zundra/protocol/records/extensions";
import { type InstalledPlugin, InstalledPlugins } from "./installed-plugins.ts";
import { Marketplaces, type SavedMarketplace } from "./marketplaces.ts";
import { serverAt } from "./plugin-servers.ts";

export interface PluginsOptions {
  root: string;
  onProblem: (error: unknown) => void;
}

/** The plugins that the user gets from elsewhere. One change is made after the other. */
export class Plugins {
  readonly #installed: InstalledPlugins;
  readonly #marketplaces: Marketplaces;
  #last: Promise<unknown> = Promise.resolve();
  #ending = new AbortController();

  constructor({ root, onProblem }: PluginsOptions) {
    this.#installed = new InstalledPlugins(root, onProblem);
    this.#marketplaces = new Marketplaces(root, onProblem);
  }

  installed(): InstalledPlugin[] {
    return this.#installed.read();
  }

  /** What is offered, for the user to read: each plugin as it would be installed. */
  list(installed = this.installed()): Marketplace[] {
    return this.#marketplaces.read().map((marketplace) => {
      const isGone = !existsSync(marketplace.path);
      return {
        ...marketplace,
        plugins: marketplace.plugins.map((plugin) => ({
          ...plugin,
          marketplacePath: marketplace.path,
          installed: installed.some(({ id }) => id === plugin.id),
          ...(isGone && { availability: "GONE" }),
          ...(plugin.brings && {
            brings: inPlace(plugin.brings, `${this.#installed.folderOf(plugin.id)}/files`),
          }),
        })),
      };
    });
  }

  add(source: unknown): Promise<void> {
    const place = typeof source === "string" ? source.trim() : "";
    return this.#next(async (signal) => {
      if (isAbsolute(place) && existsSync(place)) return this.#marketplaces.addFolder(place);
      if (!place.startsWith("https://") || !URL.canParse(place)) {
        throw new Error(t("error.marketplaceSource"));
      }
      return this.#marketplaces.addRepository(place, signal);
    });
  }

  /** With its plugins. `place` is its folder or its name. */
  remove(place: string): Promise<void> {
    return this.#next(async () => {
      const marketplace = this.#find(place);
      if (!marketplace) throw new Error(t("error.marketplaceSource"));
      const ids = this.installed().map(({ id }) => id);
      await this.#installed.remove(ids.filter((id) => id.startsWith(`custom:${marketplace.id}:`)));
      await this.#marketplaces.remove(marketplace);
    });
  }

  install(name: string, marketplacePath: string): Promise<void> {
    return this.#next(async () => {
      const marketplace = this.#find(marketplacePath);
      const known = marketplace?.plugins.find((plugin) => [plugin.name, plugin.id].includes(name));
      if (!marketplace || !known) throw new Error(t("error.pluginUnknown"));
      const { saved, offered } = await this.#marketplaces.refresh(marketplace);
      const plugin = offered.find((other) => other.name === known.name);
      if (!plugin || plugin.availability) throw new Error(t("error.pluginUnknown"));
      await this.#installed.install({
        id: known.id,
        marketplaceName: saved.interface?.displayName ?? saved.name,
        offered: plugin,
        agreed: known.brings,
      });
    });
  }

  uninstall(id: string): Promise<void> {
    return this.#next(async () => {
      const isInstalled = this.installed().some((plugin) => plugin.id === id);
      if (!isInstalled) throw new Error(t("error.pluginNotInstalled"));
      await this.#installed.remove([id]);
    });
  }

  /** Nothing is fetched any more. Serves on afterwards. */
  async stop(): Promise<void> {
    this.#ending.abort();
    await this.#last.catch(() => undefined);
    this.#ending = new AbortController();
  }

  /** Of two of one name, the one that was added first. */
  #find(place: string): SavedMarketplace | undefined {
    const all = this.#marketplaces.read();
    return all.find(({ path }) => path === place) ?? all.find(({ name }) => name === place);
  }

  async #next(change: (signal: AbortSignal) => Promise<void>): Promise<void> {
    const done = this.#last.then(() => change(this.#ending.signal));
    this.#last = done.catch(() => undefined);
    await done;
  }
}

const inPlace = (contents: PluginContents, folder: string): PluginContents => ({
  ...contents,
  servers: contents.servers.map((server) => serverAt(folder, server)),
});
