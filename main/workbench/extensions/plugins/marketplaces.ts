import { existsSync, realpathSync } from "node:fs";
import { mkdir, rename, rm } from "node:fs/promises";
import { basename, dirname, join } from "node:path";
import { t } from "@zundra/localization/strings";
import type { Marketplace, MarketplacePlugin } from "@zundra/protocol/records/extensions";
import { UserError } from "@zundra/protocol/user-error";
import { isRecord } from "@zundra/protocol/values";
import { readOrBeginAnew } from "@zundra/system/damaged-file";
import { readJsonState } from "@zundra/system/json-state";
import { atomicJson } from "@zundra/system/replace-file";
import { sha256 } from "@zundra/system/sha256";
import { cloneWithGit } from "../../git/git.ts";
import { type OfferedPlugin, readMarketplaceFolder } from "./marketplace-folder.ts";
import type { PluginRepository } from "./plugin-source.ts";

/** A marketplace that the user has added, with what it offered when it was last read. */
export interface SavedMarketplace extends Omit<Marketplace, "plugins"> {
  id: string;
  path: string;
  plugins: Omit<MarketplacePlugin, "installed">[];
}

/** A marketplace as it is now. */
export interface ReadMarketplace {
  saved: SavedMarketplace;
  offered: OfferedPlugin[];
}

/** Below the program's data: copies of repositories. */
const clones = "marketplaces";

/** The places that offer plugins. What they offer is only read, never run. */
export class Marketplaces {
  readonly #root: string;
  readonly #path: string;
  readonly #onProblem: (error: unknown) => void;

  constructor(root: string, onProblem: (error: unknown) => void) {
    this.#root = root;
    this.#path = join(root, "custom-marketplaces.json");
    this.#onProblem = onProblem;
  }

  /** In the order in which they were added. */
  read(): SavedMarketplace[] {
    return readOrBeginAnew(this.#path, this.#onProblem, () =>
      readJsonState(this.#path, { empty: () => [], accept: acceptMarketplaces }),
    ).map((saved) => (saved.address ? { ...saved, path: this.#cloneOf(saved.id) } : saved));
  }

  /** A folder of the user's, which stays where it is. */
  async addFolder(folder: string): Promise<void> {
    const path = realpathSync(folder);
    const id = idOf(path);
    await rm(this.#pluginsOf(id), { recursive: true, force: true });
    const { saved } = await this.#readAt({ id, path, name: basename(path) });
    this.#put(saved);
  }

  /**
   * Copies a repository; one that is here already is replaced by its newest state. Only that waits for other
   * changes: its server may take minutes to answer.
   */
  async addRepository(
    given: string,
    signal: AbortSignal,
    inTurn: (change: () => Promise<void>) => Promise<void>,
  ): Promise<void> {
    const address = withoutSecrets(given);
    const id = idOf(address);
    const path = this.#cloneOf(id);
    await withCopy({ address: given }, path, signal, async (copy) => {
      const name = basename(new URL(address).pathname).replace(/\.git$/, "") || address;
      // Plugins that lie elsewhere are fetched anew, too.
      await rm(this.#pluginsOf(id), { recursive: true, force: true });
      const { saved } = await this.#readAt({ id, path: copy, name });
      await inTurn(async () => {
        signal.throwIfAborted();
        await rm(path, { recursive: true, force: true });
        await rename(copy, path);
        this.#put({ ...saved, path, address });
      });
    });
  }

  /** Reads again what is offered, and keeps that for the list. */
  async refresh(marketplace: SavedMarketplace): Promise<ReadMarketplace> {
    const { id, path, name, address } = marketplace;
    const { saved, offered } = await this.#readAt({ id, path, name });
    const next = { ...saved, ...(address && { address }) };
    this.#write(this.read().map((other) => (other.id === id ? next : other)));
    return { saved: next, offered };
  }

  /** Copies a plugin that lies elsewhere, for the user to read what it brings. */
  async fetchPlugin(marketplace: SavedMarketplace, name: string, signal: AbortSignal) {
    const { offered } = await this.refresh(marketplace);
    const repository = offered.find((plugin) => plugin.name === name)?.repository;
    if (!repository) return;
    const target = this.#copyOf(marketplace.id, repository);
    await withCopy(repository, target, signal, (copy) => rename(copy, target));
    await this.refresh(marketplace);
  }

  async remove({ id, address }: SavedMarketplace): Promise<void> {
    this.#write(this.read().filter((other) => other.id !== id));
    await rm(this.#pluginsOf(id), { recursive: true, force: true });
    if (address) await rm(this.#cloneOf(id), { recursive: true, force: true });
  }

  #put(marketplace: SavedMarketplace): void {
    this.#write([...this.read().filter(({ id }) => id !== marketplace.id), marketplace]);
  }

  #write(marketplaces: readonly SavedMarketplace[]): void {
    atomicJson(this.#path, marketplaces);
  }

  async #readAt(place: { id: string; path: string; name: string }): Promise<ReadMarketplace> {
    const { id, path } = place;
    if (!existsSync(path)) throw new UserError("error.marketplaceSource");
    const { name, title, plugins } = await readMarketplaceFolder(path, place.name, (repository) =>
      this.#copyOf(id, repository),
    );
    return {
      saved: {
        id,
        name,
        path,
        interface: { displayName: title },
        isCustomMarketplace: true,
        plugins: plugins.map(({ folder: _f, entry: _e, repository: _r, ...plugin }) => ({
          id: `custom:${id}:${plugin.name}`,
          ...plugin,
        })),
      },
      offered: plugins,
    };
  }

  /** Below it lie the plugins that a marketplace has from elsewhere. */
  #pluginsOf(id: string): string {
    return join(this.#root, clones, `${id}-plugins`);
  }

  #copyOf(id: string, repository: PluginRepository): string {
    return join(this.#pluginsOf(id), idOf(JSON.stringify(repository)));
  }

  #cloneOf(id: string): string {
    return join(this.#root, clones, id);
  }
}

/** Copies a repository to a place beside `target`, for `use` to take it from there. */
async function withCopy(
  { address, revision }: Pick<PluginRepository, "address" | "revision">,
  target: string,
  signal: AbortSignal,
  use: (copy: string) => Promise<void>,
): Promise<void> {
  const copy = `${target}.copy`;
  await mkdir(dirname(target), { recursive: true, mode: 0o700 });
  await rm(copy, { recursive: true, force: true });
  try {
    await cloneWithGit(address, copy, signal, revision).catch((cause: unknown) => {
      signal.throwIfAborted();
      const words = { section: withoutSecrets(address), detail: gitSentence(cause) };
      throw new UserError("tools.loadError", words, { cause });
    });
    // It may hold a password, and nothing needs it any more.
    await rm(join(copy, ".git"), { recursive: true, force: true });
    await use(copy);
  } finally {
    await rm(copy, { recursive: true, force: true });
  }
}

const idOf = (place: string) => sha256(place).slice(0, 12);

/** Two addresses that differ in their passwords alone lead to the same place. */
export function withoutSecrets(given: string): string {
  const address = new URL(given);
  address.username = "";
  address.password = "";
  return address.href;
}

/** What git says at last, without its own words around it. */
function gitSentence(error: unknown): string {
  const text = error instanceof Error ? error.message : String(error);
  if (/terminal prompts disabled|Authentication failed/.test(text)) {
    return t("tools.auth.notLoggedIn");
  }
  const lines = text.split("\n");
  const line = lines.findLast((text) => text.startsWith("fatal: ")) ?? lines.at(-1) ?? "";
  return line.replace(/^fatal: /, "").replaceAll(/\/\/[^/@\s]*@/g, "//");
}

function acceptMarketplaces(document: unknown): SavedMarketplace[] {
  if (!Array.isArray(document) || !document.every(isMarketplace))
    throw new Error("Unknown format.");
  return document;
}

const areTexts = (...values: unknown[]) => values.every((value) => typeof value === "string");

const isMarketplace = (entry: unknown): entry is SavedMarketplace =>
  isRecord(entry) &&
  areTexts(entry.name, entry.path) &&
  /^[\da-f]{12}$/.test(String(entry.id)) &&
  Array.isArray(entry.plugins) &&
  entry.plugins.every((plugin) => isRecord(plugin) && areTexts(plugin.id, plugin.name));
