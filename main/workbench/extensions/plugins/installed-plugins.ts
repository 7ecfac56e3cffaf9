import { existsSync, readdirSync, readFileSync, statSync } from "node:fs";
import { cp, mkdir, readdir, rename, rm, stat } from "node:fs/promises";
import { basename, join } from "node:path";
import { isDeepStrictEqual } from "node:util";
import type { PluginContents } from "@zundra/protocol/records/extensions";
import { UserError } from "@zundra/protocol/user-error";
import { isRecord, recordsIn, textOf } from "@zundra/protocol/values";
import { readOrBeginAnew } from "@zundra/system/damaged-file";
import { readJsonState } from "@zundra/system/json-state";
import { atomicJson, replaceFile } from "@zundra/system/replace-file";
import { sha256 } from "@zundra/system/sha256";
import { nextStep } from "@zundra/system/steps";
import { copySkill } from "../private-skills.ts";
import { withoutPowers } from "../skill-front-matter.ts";
import { skillName } from "../skill-list.ts";
import { copyFolder } from "./copy-folder.ts";
import type { OfferedPlugin } from "./marketplace-folder.ts";
import { contentsOf, type FoundSkill, longestSlug, readPluginFolder } from "./plugin-folder.ts";
import { type PluginServer, serverAt } from "./plugin-servers.ts";

/** A plugin that all agents have. */
export interface InstalledPlugin {
  id: string;
  name: string;
  title: string;
  marketplaceName: string;
  skills: { name: string; description: string; path: string }[];
  servers: PluginServer[];
}

export interface PluginToInstall {
  id: string;
  marketplaceName: string;
  offered: OfferedPlugin;
  /** What the user has read and agreed to. */
  agreed: PluginContents | undefined;
}

/** Below the program's data: a folder for each plugin, with all that it had when it was installed. */
const copies = "custom-plugins";
const receiptName = "plugin.json";

/** The plugins whose skills and servers every agent has. What becomes of their marketplaces changes nothing. */
export class InstalledPlugins {
  readonly #root: string;
  readonly #listPath: string;
  readonly #onProblem: (error: unknown) => void;

  constructor(root: string, onProblem: (error: unknown) => void) {
    this.#root = root;
    this.#listPath = join(root, "installed-custom-plugins.json");
    this.#onProblem = onProblem;
  }

  /** In the order in which they were installed. One whose copy is damaged or gone is none. */
  read(): InstalledPlugin[] {
    return this.#ids().flatMap((id) => this.#at(this.folderOf(id)) ?? []);
  }

  /** Where a plugin lies once it is installed. */
  folderOf(id: string): string {
    const name = id.split(":").at(-1) ?? "";
    const word = name.replaceAll(/[^\w-]/g, "-").slice(0, 40);
    return join(this.#root, copies, `${word}-${sha256(id).slice(0, 8)}`);
  }

  /** Whole or not at all, and only what the user has agreed to. */
  async install({ id, marketplaceName, offered, agreed }: PluginToInstall): Promise<void> {
    const target = this.folderOf(id);
    const staging = `${target}.copy`;
    await rm(staging, { recursive: true, force: true });
    try {
      await mkdir(join(staging, "skills"), { recursive: true, mode: 0o700 });
      const files = join(staging, "files");
      await copyFolder(offered.folder, files);
      const plugin = readPluginFolder(files, offered.entry);
      if (!isDeepStrictEqual(contentsOf(plugin), agreed))
        throw new UserError("local.plugin.changed");
      const skills = this.#withOwnNames(plugin.skills, id, offered.name);
      for (const { slug, name, place, isRenamed } of skills) {
        await nextStep();
        const folder = join(staging, "skills", slug);
        copySkill(join(files, place), folder, files);
        if (isRenamed) renameSkill(join(folder, "SKILL.md"), name);
      }
      atomicJson(join(staging, receiptName), {
        id,
        name: offered.name,
        title: offered.interface?.displayName ?? offered.name,
        marketplaceName,
        skills: skills.map(({ slug, name, description }) => ({ slug, name, description })),
        servers: plugin.servers,
      });
      await this.#clear(target);
      await rename(staging, target);
    } finally {
      await rm(staging, { recursive: true, force: true });
    }
    atomicJson(this.#listPath, [...this.#ids().filter((other) => other !== id), id]);
  }

  async remove(ids: readonly string[]): Promise<void> {
    atomicJson(
      this.#listPath,
      this.#ids().filter((id) => !ids.includes(id)),
    );
    for (const id of ids) await this.#clear(this.folderOf(id));
  }

  /** Agents know a skill by its name: what another plugin has called the same gets its plugin's in front. */
  #withOwnNames(skills: readonly FoundSkill[], id: string, plugin: string) {
    const others = this.read().filter((other) => other.id !== id);
    const taken = new Set(
      others.flatMap((other) => other.skills.map(({ path }) => basename(path))),
    );
    return skills.map((skill) => {
      if (!taken.has(skill.slug)) return { ...skill, isRenamed: false };
      const slug = `${skillName(plugin)}-${skill.slug}`.slice(0, longestSlug);
      return { ...skill, slug, name: slug, isRenamed: true };
    });
  }

  #ids(): string[] {
    return readOrBeginAnew(this.#listPath, this.#onProblem, () =>
      readJsonState(this.#listPath, {
        // Of a lost list: their copies tell.
        empty: () => this.#copied(),
        accept: (ids) => {
          if (!Array.isArray(ids)) throw new Error("Unknown format.");
          return [...new Set(ids.filter((id) => typeof id === "string"))];
        },
      }),
    );
  }

  #copied(): string[] {
    const folder = join(this.#root, copies);
    if (!existsSync(folder)) return [];
    return readdirSync(folder).flatMap((name) => this.#at(join(folder, name))?.id ?? []);
  }

  #at(folder: string): InstalledPlugin | undefined {
    try {
      const receipt: unknown = JSON.parse(readFileSync(join(folder, receiptName), "utf8"));
      if (!isRecord(receipt) || this.folderOf(textOf(receipt.id)) !== folder) return undefined;
      return {
        id: textOf(receipt.id),
        name: textOf(receipt.name),
        title: textOf(receipt.title),
        marketplaceName: textOf(receipt.marketplaceName),
        skills: recordsIn(receipt.skills).map(({ slug, name, description }) => ({
          name: textOf(name),
          description: textOf(description),
          path: join(folder, "skills", basename(textOf(slug))),
        })),
        servers: recordsIn(receipt.servers).map((server) =>
          serverAt(join(folder, "files"), server as unknown as PluginServer),
        ),
      };
    } catch {
      return undefined;
    }
  }

  /** Takes a copy away, but for what has come into it or was changed in it since. */
  async #clear(folder: string): Promise<void> {
    if (!existsSync(folder)) return;
    const installedAt =
      statSync(join(folder, receiptName), { throwIfNoEntry: false })?.ctimeMs ?? 0;
    const saved = join(this.#root, "saved-plugins", `${basename(folder)}-${Date.now()}`);
    for (const place of await changedFiles(folder, installedAt)) {
      await cp(join(folder, place), join(saved, place), { recursive: true });
    }
    await rm(folder, { recursive: true, force: true, maxRetries: 5 });
  }
}

function renameSkill(path: string, name: string): void {
  replaceFile(path, withoutPowers(readFileSync(path, "utf8"), name));
}

/** What programs leave behind where they run, and make again. */
const leftovers = new Set(["__pycache__", ".cache", "node_modules", ".venv"]);

/** By the time that nobody can set: what is moved or unpacked into a folder may be as old as it likes. */
async function changedFiles(folder: string, since: number, place = "."): Promise<string[]> {
  const changed: string[] = [];
  for (const entry of await readdir(join(folder, place), { withFileTypes: true })) {
    await nextStep();
    const inner = join(place, entry.name);
    if (leftovers.has(entry.name) || inner === receiptName) continue;
    if (entry.isDirectory()) changed.push(...(await changedFiles(folder, since, inner)));
    else if (entry.isFile() && (await stat(join(folder, inner))).ctimeMs > since)
      changed.push(inner);
  }
  return changed;
}
