import { mkdirSync, readFileSync, rmSync } from "node:fs";
import { join } from "node:path";
import { ManifestEntry } from "@zundra/protocol/manifest";
import { recordIdSchema } from "@zundra/protocol/schemas";
import { replaceFile } from "@zundra/system/replace-file";
import * as z from "zod/mini";
import type { History } from "./git-repository.ts";
import type { KnownContent } from "./snapshot.ts";

/** What a folder and the cloud had in common last. */
export interface Agreement {
  /** The cloud's revision; null before the first. */
  base: string | null;
  entries: ManifestEntry[];
  history?: History | undefined;
  /** Where the folder's own repository stood, for folders that don't share theirs. */
  gitIdentity?: string | undefined;
  /** Revisions that were the newest when the folder left a branch, by the branch's name. */
  branchOverlays?: Record<string, string> | undefined;
  /** The entries are those of this commit of the folder's own repository. */
  gitBaseline?: string | undefined;
  /** A revision that was proposed and may have become the cloud's, though nobody heard of it. */
  proposed?: string | undefined;
  /** Texts of both sides that are being put together: what the file then holds, and what the cloud had. */
  merging?: { sha256: string; cloud: ManifestEntry }[] | undefined;
}

const history = z.object({
  refs: z.record(z.string(), z.string()),
  branch: z.nullable(z.string()),
  head: z.nullable(z.string()),
});
const agreementFile = z.object({
  base: z.nullable(recordIdSchema),
  entries: z.array(ManifestEntry),
  history: z.optional(history),
  gitIdentity: z.optional(z.string()),
  branchOverlays: z.optional(z.record(z.string(), z.string())),
  gitBaseline: z.optional(z.string()),
  proposed: z.optional(recordIdSchema),
  merging: z.optional(z.array(z.object({ sha256: z.string(), cloud: ManifestEntry }))),
});

/** Keeps what is known of a folder from one pass to the next, in private files of its own. */
export class SyncState {
  readonly #folder: string;
  #agreement: Agreement | undefined;
  #known: ReadonlyMap<string, KnownContent> | undefined;

  /** `folder` belongs to this workspace alone. */
  constructor(folder: string) {
    this.#folder = folder;
  }

  /** Nothing where none was ever written, or it can't be read: the cloud still has it then. */
  get agreement(): Agreement | undefined {
    this.#agreement ??= readJson(this.#place("agreed.json"), (value) => agreementFile.parse(value));
    return this.#agreement;
  }

  agree(agreement: Agreement): void {
    this.#write("agreed.json", agreement);
    this.#agreement = agreement;
  }

  /** Only spares us reading files again. */
  get known(): ReadonlyMap<string, KnownContent> {
    this.#known ??= new Map(
      readJson(this.#place("known.json"), (value) => value as [string, KnownContent][]) ?? [],
    );
    return this.#known;
  }

  remember(known: ReadonlyMap<string, KnownContent>): void {
    const before = this.known;
    const isSame =
      before.size === known.size &&
      [...known].every(([path, { stamp }]) => before.get(path)?.stamp === stamp);
    this.#known = known;
    if (!isSame) this.#write("known.json", [...known]);
  }

  forget(): void {
    rmSync(this.#folder, { recursive: true, force: true });
    this.#agreement = undefined;
    this.#known = undefined;
  }

  #place(name: string): string {
    return join(this.#folder, name);
  }

  #write(name: string, value: unknown): void {
    mkdirSync(this.#folder, { recursive: true, mode: 0o700 });
    replaceFile(this.#place(name), JSON.stringify(value));
  }
}

function readJson<Value>(path: string, check: (value: unknown) => Value): Value | undefined {
  try {
    return check(JSON.parse(readFileSync(path, "utf8")));
  } catch {
    return undefined;
  }
}
