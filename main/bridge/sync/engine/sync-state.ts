import { mkdirSync, readFileSync, rmSync } from "node:fs";
import { join } from "node:path";
import { type CasManifest, ManifestEntry } from "@zundra/protocol/manifest";
import { recordIdSchema } from "@zundra/protocol/schemas";
import { replaceFile } from "@zundra/system/replace-file";
import * as z from "zod/mini";
import type { MountGrant } from "../../context.ts";
import { lastingIdentity } from "../../worker/entry-status.ts";
import type { History } from "./git-repository.ts";
import type { DiskInside, FolderSnapshot, KnownContent } from "./snapshot.ts";

/** What a folder and the cloud had in common last. */
export interface Agreement {
  /** The cloud's revision; null before the first. */
  base: string | null;
  entries: ManifestEntry[];
  history?: History | undefined;
  /** Places that nobody could look at: there, the entries are older than `base`. */
  behind?: string[] | undefined;
  /** Places in the folder that lay on disks of their own. */
  disks?: DiskInside[] | undefined;
  /** Files that are missing here because the user has removed them, most of the folder at once. */
  removing?: string[] | undefined;
  /** Which folder it was, as far as a disk tells that for good. */
  folder?: string | undefined;
  /** Another folder has taken its place: whatever it lacks, nobody has removed. */
  isAnew?: true | undefined;
  /** Where the folder's own repository stood, for folders that don't share theirs. */
  gitIdentity?: string | undefined;
  /** Revisions that were the newest when the folder left a branch, by the branch's name. */
  branchOverlays?: Record<string, string> | undefined;
  /** The entries are those of this commit of the folder's own repository. */
  gitBaseline?: string | undefined;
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
  behind: z.optional(z.array(z.string())),
  disks: z.optional(z.array(z.tuple([z.string(), z.string()]))),
  removing: z.optional(z.array(z.string())),
  folder: z.optional(z.string()),
  isAnew: z.optional(z.literal(true)),
  gitIdentity: z.optional(z.string()),
  branchOverlays: z.optional(z.record(z.string(), z.string())),
  gitBaseline: z.optional(z.string()),
  merging: z.optional(z.array(z.object({ sha256: z.string(), cloud: ManifestEntry }))),
});

/** It takes less time to read these again than to write the whole list. */
const fewFiles = 100;

/** Keeps what is known of a folder from one pass to the next, in private files of its own. */
export class SyncState {
  /** The newest revision that was checked. */
  head: { revision: string; manifest: CasManifest } | undefined;
  /** What the folder held when it was last looked through, unless something was brought here since. */
  lastLook: FolderSnapshot | undefined;
  readonly #folder: string;
  /** Of the folder that is synced. */
  #identity: string | undefined;
  #agreement: Agreement | undefined;
  #known: ReadonlyMap<string, KnownContent> | undefined;
  /** The stamps that are in the file. */
  #written = new Map<string, string>();
  #unwritten = 0;

  /** `folder` belongs to this workspace alone. */
  constructor(folder: string) {
    this.#folder = folder;
  }

  /** Begins anew if it isn't the folder of the last agreement. */
  isFor({ identity }: Pick<MountGrant, "identity">): void {
    this.#identity = lastingIdentity(identity).id;
  }

  /** Nothing where none was ever written, or it can't be read: the cloud still has it then. */
  get agreement(): Agreement | undefined {
    this.#agreement ??= readJson(this.#place("agreed.json"), (value) => agreementFile.parse(value));
    const { folder } = this.#agreement ?? {};
    const isOther =
      folder !== undefined && this.#identity !== undefined && folder !== this.#identity;
    return isOther ? { base: null, entries: [], isAnew: true } : this.#agreement;
  }

  agree(agreement: Agreement): void {
    this.#agreement = { ...agreement, folder: this.#identity };
    this.#write("agreed.json", this.#agreement);
    rmSync(this.#place("proposed.json"), { force: true });
  }

  /** A revision that may have become the cloud's, though its answer was lost. */
  get proposed(): string | undefined {
    return readJson(this.#place("proposed.json"), (value) => recordIdSchema.parse(value));
  }

  propose(revision: string): void {
    this.#write("proposed.json", revision);
  }

  /** Only spares us reading files again. */
  get known(): ReadonlyMap<string, KnownContent> {
    if (!this.#known) {
      const kept = readJson(
        this.#place("known.json"),
        (value) => value as [string, KnownContent][],
      );
      this.#known = new Map(kept);
      this.#written = new Map(kept?.map(([path, { stamp }]) => [path, stamp]));
    }
    return this.#known;
  }

  remember(known: ReadonlyMap<string, KnownContent>): void {
    this.#known = known;
    for (const [path, { stamp }] of known) {
      if (this.#written.get(path) !== stamp) this.#unwritten += 1;
    }
    if (this.#unwritten <= fewFiles) return;
    this.#unwritten = 0;
    this.#written = new Map(Array.from(known, ([path, { stamp }]) => [path, stamp]));
    this.#write("known.json", [...known]);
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
