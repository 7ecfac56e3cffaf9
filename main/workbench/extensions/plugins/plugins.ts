import { isAbsolute } from "node:path";
import type { Marketplace, PluginContents } from "@zundra/protocol/records/extensions";
import { UserError } from "@zundra/protocol/user-error";
import { FolderChecks } from "./folder-checks.ts";
import { type InstalledPlugin, InstalledPlugins } from "./installed-plugins.ts";
import { Marketplaces, type SavedMarketplace, withoutSecrets } from "./marketplaces.ts";
import { serverAt } from "./plugin-servers.ts";

export interface PluginsOptions {
  root: string;
  onProblem: (error: unknown) => void;
}

/** The plugins that the user gets from elsewhere. One change is made after the other. */
export class Plugins {
  readonly #installed: InstalledPlugins;
  readonly #marketplaces: Marketplaces;
  readonly #folders = new FolderChecks();
  #last: Promise<unknown> = Promise.resolve();
  /** Repositories that are being fetched, by their addresses. */
  readonly #fetches = new Map<string, { cancel: () => void; ended: Promise<unknown> }>();
  #ending = new AbortController();

  constructor({ root, onProblem }: PluginsOptions) {
    this.#installed = new InstalledPlugins(root, onProblem);
    this.#marketplaces = new Marketplaces(root, onProblem);
  }

  installed(): InstalledPlugin[] {
    return this.#installed.read();
  }

  /** The folders of marketplaces that can't be read now. */
  async lostFolders(): Promise<string[]> {
    const paths = this.#marketplaces.read().map(({ path }) => path);
    const areThere = await Promise.all(paths.map((path) => this.#folders.isThere(path)));
    return paths.filter((_, index) => !areThere[index]);
  }

  /** What is offered, for the user to read: each plugin as it would be installed. */
  list(lostFolders: readonly string[] = []): Marketplace[] {
    const installed = this.installed();
    return this.#marketplaces.read().map((marketplace) => {
      const isGone = lostFolders.includes(marketplace.path);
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

  async add(source: unknown): Promise<void> {
    const place = typeof source === "string" ? source.trim() : "";
    if (isAbsolute(place) && (await this.#folders.isThere(place))) {
      return this.#next(() => this.#marketplaces.addFolder(place));
    }
    if (!place.startsWith("https://") || !URL.canParse(place)) {
      throw new UserError("error.marketplaceSource");
    }
    return this.#fetch(place);
  }

  /** Fetches a plugin that lies outside of its marketplace, so that the list can tell what it brings. */
  async fetchPlugin(id: string): Promise<void> {
    const marketplace = this.#marketplaces
      .read()
      .find(({ plugins }) => plugins.some((it) => it.id === id));
    const plugin = marketplace?.plugins.find((it) => it.id === id);
    if (!marketplace || !plugin) throw new UserError("error.pluginUnknown");
    await this.#marketplaces.fetchPlugin(marketplace, plugin.name, this.#ending.signal);
  }

  /** Ends the fetching of a repository, should it still be under way. */
  cancelAdding(source: string): void {
    const place = source.trim();
    if (URL.canParse(place)) this.#fetches.get(withoutSecrets(place))?.cancel();
  }

  /** With its plugins. `place` is its folder or its name. */
  remove(place: string): Promise<void> {
    return this.#next(async () => {
      const marketplace = this.#find(place);
      if (!marketplace) throw new UserError("error.marketplaceSource");
      const ids = this.installed().map(({ id }) => id);
      await this.#installed.remove(ids.filter((id) => id.startsWith(`custom:${marketplace.id}:`)));
      await this.#marketplaces.remove(marketplace);
    });
  }

  install(name: string, marketplacePath: string): Promise<void> {
    return this.#next(async () => {
      const marketplace = this.#find(marketplacePath);
      const plugins = marketplace?.plugins ?? [];
      // A plugin may be called like another one's id.
      const known = plugins.find(({ id }) => id === name) ?? plugins.find((it) => it.name === name);
      if (!marketplace || !known) throw new UserError("error.pluginUnknown");
      if (!(await this.#folders.isThere(marketplace.path))) {
        throw new UserError("error.marketplaceSource");
      }
      const { saved, offered } = await this.#marketplaces.refresh(marketplace);
      const plugin = offered.find((other) => other.name === known.name);
      if (!plugin || plugin.availability) throw new UserError("error.pluginUnknown");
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
      if (!isInstalled) throw new UserError("error.pluginNotInstalled");
      await this.#installed.remove([id]);
    });
  }

  /** Nothing is fetched any more. Serves on afterwards. */
  async stop(): Promise<void> {
    this.#ending.abort();
    await Promise.all([...this.#fetches.values()].map(({ ended }) => ended));
    await this.#last.catch(() => undefined);
    this.#ending = new AbortController();
  }

  /** Of two of one name, the one that was added first. */
  #find(place: string): SavedMarketplace | undefined {
    const all = this.#marketplaces.read();
    return all.find(({ path }) => path === place) ?? all.find(({ name }) => name === place);
  }

  /** Of two requests for the same repository, the later one holds. */
  async #fetch(given: string): Promise<void> {
    const address = withoutSecrets(given);
    const earlier = this.#fetches.get(address);
    earlier?.cancel();
    const cancelled = new AbortController();
    const signal = AbortSignal.any([this.#ending.signal, cancelled.signal]);
    const done = Promise.resolve(earlier?.ended).then(() =>
      this.#marketplaces.addRepository(given, signal, (change) => this.#next(change)),
    );
    const fetch = { cancel: () => cancelled.abort(), ended: done.catch(() => undefined) };
    this.#fetches.set(address, fetch);
    try {
      await done;
    } finally {
      if (this.#fetches.get(address) === fetch) this.#fetches.delete(address);
    }
  }

  async #next(change: () => Promise<void>): Promise<void> {
    const done = this.#last.then(change);
    this.#last = done.catch(() => undefined);
    await done;
  }
}

const inPlace = (contents: PluginContents, folder: string): PluginContents => ({
  ...contents,
  servers: contents.servers.map((server) => serverAt(folder, server)),
});
