import { lstatSync, realpathSync, rmSync } from "node:fs";
import { readdir } from "node:fs/promises";
import { basename, dirname, join } from "node:path";
import { isRecord } from "@zundra/protocol/values";
import { readCheckedFile } from "@zundra/system/read-file";
import { replaceFile } from "@zundra/system/replace-file";
import { isInside } from "../../../files/inside.ts";
import { credentialFolders, credentialName, ifSafe, removeCredential } from "./credential-store.ts";

interface Registry {
  format: 1;
  paths: unknown[];
}

const largestRegistry = 16 * 1024 * 1024;

/** Lists every copy of the credential that was ever handed out, so that a disconnect finds them all. */
export class CopyRegistry {
  readonly #path: string;
  /** Homes of turns, and of the program's own services. */
  readonly #trees: { turns: string; services: string };

  constructor(root: string) {
    this.#path = join(root, "google-account-sessions.json");
    const runtime = join(root, "runtime", "zundra");
    this.#trees = { turns: join(runtime, "acp"), services: join(runtime, "services") };
  }

  /** Where the credential lies in a session's home. */
  targetIn(home: string, isService: boolean): string {
    const target = join(realpathSync(home), ...credentialFolders, credentialName);
    if (!isInside(isService ? this.#trees.services : this.#trees.turns, target)) {
      throw new Error("Invalid private Google session destination.");
    }
    return target;
  }

  async add(target: string): Promise<void> {
    const registry = this.#read();
    const before = registry?.paths ?? (await this.#search());
    const isGone = (path: unknown) => path !== target && this.#isCopy(path) && !exists(path);
    const paths = before.filter((path) => !isGone(path));
    for (const path of before.filter(isGone)) removeCredential(path as string);
    if (!paths.includes(target)) paths.push(target);
    const isSame = registry && paths.length === before.length && before.includes(target);
    if (!isSame) replaceFile(this.#path, JSON.stringify({ format: 1, ...registry, paths }));
  }

  /** Removes all copies, and then the list, whatever state that is in. */
  async removeAll(): Promise<void> {
    const listed = ifSafe(() => this.#read())?.paths.filter((path) => this.#isCopy(path));
    const failures = (listed ?? (await this.#search())).flatMap(
      (path) => failureOf(() => removeCredential(path)) ?? [],
    );
    // The rest can still be found.
    if (failures.length > 0) throw failures[0];
    if (lstatSync(this.#path, { throwIfNoEntry: false })?.isFile()) rmSync(this.#path);
  }

  /** For when no list tells of them. */
  async #search(): Promise<string[]> {
    const found = await Promise.all(Object.values(this.#trees).map(copiesBelow));
    return found.flat();
  }

  /** Nothing for one that is missing or damaged. */
  #read(): Registry | undefined {
    const status = lstatSync(this.#path, { throwIfNoEntry: false });
    if (!status) return undefined;
    if (!status.isFile()) throw new Error("The Google session registry was redirected.");
    const { bytes } = readCheckedFile(this.#path, { maximumBytes: largestRegistry });
    const content = ifSafe((): unknown => JSON.parse(bytes.toString()));
    if (content === undefined) return undefined;
    if (!isRecord(content) || content.format !== 1 || !Array.isArray(content.paths)) {
      throw new Error("The Google session registry uses an unknown format.");
    }
    return content as unknown as Registry;
  }

  #isCopy(path: unknown): path is string {
    return (
      typeof path === "string" &&
      Object.values(this.#trees).some((tree) => isInside(tree, path)) &&
      basename(path) === credentialName &&
      basename(dirname(path)) === credentialFolders.at(-1)
    );
  }
}

/** Where engines have their homes. Links are not followed. */
async function copiesBelow(folder: string): Promise<string[]> {
  const copies: string[] = [];
  for (const entry of await readdir(folder, { withFileTypes: true }).catch(ifMissing)) {
    if (!entry.isDirectory()) continue;
    if (entry.name !== credentialFolders[0]) {
      copies.push(...(await copiesBelow(join(folder, entry.name))));
      continue;
    }
    const state = join(folder, ...credentialFolders);
    const names = await readdir(state).catch(ifMissing);
    // Killed writes count, too.
    const isHere = names.some((name) => name.startsWith(credentialName));
    if (isHere) copies.push(join(state, credentialName));
  }
  return copies;
}

function ifMissing(error: NodeJS.ErrnoException): [] {
  if (error.code === "ENOENT") return [];
  throw error;
}

const exists = (path: string) => lstatSync(path, { throwIfNoEntry: false }) !== undefined;

function failureOf(action: () => void): unknown {
  try {
    action();
    return undefined;
  } catch (error) {
    return error;
  }
}
