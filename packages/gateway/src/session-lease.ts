import { existsSync, lstatSync, renameSync, rmSync } from "node:fs";
import { withFileLock } from "@zundra/system/file-lock";
import { readCheckedFile } from "@zundra/system/read-file";
import {
  atomicJson,
  makeParentFolders,
  removeUnfinished,
  replaceFile,
} from "@zundra/system/replace-file";
import * as z from "zod/mini";
import { removeSocketFile, socketIdentity } from "./socket-file.ts";
import { type LaunchEnvironment, systemLaunchEnvironment } from "./surfaces/launch-environment.ts";
import {
  ownSettingsSchema,
  type SettingsChange,
  withoutOwnSettings,
} from "./surfaces/own-settings.ts";
import { placeOf, readSettings, SettingsFileError } from "./surfaces/settings-file.ts";

const maximumBytes = 64 * 1024 * 1024;

const heldFileSchema = z.object({
  surface: z.string(),
  /** As the app names it, and where that led to. */
  path: z.string(),
  place: z.string(),
  /** What it held, and its permission bits; null for one that was not there. */
  before: z.nullable(z.string()),
  mode: z.nullable(z.number()),
  after: z.string(),
  own: ownSettingsSchema,
});
type HeldFile = z.infer<typeof heldFileSchema>;

const holdSchema = z.object({
  files: z.array(heldFileSchema),
  /** What the desktop gives to apps that are started meanwhile. */
  variable: z.optional(z.object({ value: z.string(), before: z.nullable(z.string()) })),
  /** Where the guardian serves the Codex app. */
  socket: z.optional(z.object({ path: z.string(), identity: z.string() })),
});
type Hold = z.infer<typeof holdSchema>;

const journalSchema = z.extend(holdSchema, {
  format: z.literal(1),
  /** The process that has connected the apps. */
  owner: z.number(),
});

/** Makes the Codex app look for a server that runs already. */
const daemonVariable = "CODEX_APP_SERVER_USE_LOCAL_DAEMON";

/**
 * The hold on outside apps' settings while they are pointed at the program. Its journal is written before
 * any of them changes and outlives a run that dies, so that others can put the settings back.
 */
export class SessionLease {
  readonly path: string;
  readonly #owner: number;
  readonly #environment: LaunchEnvironment;

  /** `owner` is the process that connects the apps, also for who watches over it. */
  constructor(journal: string, owner = process.pid, environment?: LaunchEnvironment) {
    this.path = journal;
    this.#owner = owner;
    this.#environment = environment ?? systemLaunchEnvironment;
  }

  /** Changes settings of an app. After a failure some may be changed, and `giveBack` has to follow. */
  take(surface: string, changes: readonly SettingsChange[]): Promise<void> {
    return this.#locked(() => {
      const { files } = this.#read();
      const held = changes.map((change) => {
        const hold = holdOn(surface, change);
        // Another app of the same maker may have it already: its owner's mode is what that one found.
        const known = files.find(({ place }) => place === hold.place);
        return known ? { ...hold, mode: known.mode } : hold;
      });
      this.#write({ files: [...files, ...held] });
      for (const [index, { path, place, after, mode }] of held.entries()) {
        try {
          makeParentFolders(place);
          const beforeReplace = () => refuseChanged(changes[index]!);
          replaceFile(place, after, { mode: ownerOnly(mode), beforeReplace });
        } catch (cause) {
          if (cause instanceof SettingsFileError) throw cause;
          throw new SettingsFileError(path, "can’t be written, so it was left as it is.", cause);
        }
      }
    });
  }

  /** Gives an app its own settings back. */
  giveBack(surface: string): Promise<void> {
    return this.#locked(() => this.#giveBack((held) => held.surface === surface));
  }

  /** Leads the Codex app to the guardian's server from its next start on. */
  enableEnvironment(): Promise<void> {
    return this.#locked(() => {
      const value = "1";
      const before = this.#environment.get(daemonVariable);
      if (before === value) return;
      this.#write({ variable: { value, before } });
      this.#environment.set(daemonVariable, value);
    });
  }

  restoreEnvironment(): Promise<void> {
    return this.#locked(() => this.#restoreEnvironment());
  }

  /** From now on its file is removed with the rest, should its server be killed. */
  ownSocket(path: string): Promise<void> {
    return this.#locked(() => {
      const identity = socketIdentity(path);
      if (identity) this.#write({ socket: { path, identity } });
    });
  }

  /** For a new server: the last one was killed, or it would have given its socket up. */
  removeSocket(): Promise<void> {
    return this.#locked(() => this.#removeSocket());
  }

  /** Clients go on using it. */
  detachSocket(): Promise<void> {
    return this.#locked(() => {
      if (this.#read().socket) this.#write({ socket: undefined });
    });
  }

  /** Gives all apps theirs back. After a failure the journal keeps what is left for another try. */
  async restore(): Promise<void> {
    if (existsSync(this.path)) await this.#locked(() => this.#restoreAll());
  }

  /** Puts back what an earlier run has left changed. */
  recoverIfStale(): Promise<void> {
    return this.restore();
  }

  /** The same for who watches over the owner, unless another run has taken over meanwhile. */
  restoreOwn(): Promise<void> {
    return this.#locked(() => {
      if (this.#load()?.owner === this.#owner) this.#restoreAll();
    });
  }

  /** A new start and the guardian of the last run may both be about to put the same settings back. */
  async #locked(work: () => void): Promise<void> {
    await withFileLock(`${this.path}.lock`, () => {
      // What a killed write has left holds whole settings.
      removeUnfinished(this.path, 0);
      work();
    });
  }

  #restoreAll(): void {
    try {
      this.#restoreEnvironment();
    } finally {
      this.#giveBack(() => true);
      this.#removeSocket();
    }
  }

  #removeSocket(): void {
    const { socket } = this.#read();
    if (!socket) return;
    removeSocketFile(socket.path, socket.identity);
    this.#write({ socket: undefined });
  }

  #restoreEnvironment(): void {
    const { variable } = this.#read();
    if (!variable) return;
    const isOurs = this.#environment.get(daemonVariable) === variable.value;
    if (isOurs) this.#environment.set(daemonVariable, variable.before);
    this.#write({ variable: undefined });
  }

  #giveBack(isMeant: (held: HeldFile) => boolean): void {
    const { files } = this.#read();
    const failures: unknown[] = [];
    // What was changed last is put back first.
    const left = files.toReversed().filter((held) => {
      if (!isMeant(held)) return true;
      // The last of them gives back what was there before the first.
      if (files.some((one) => !isMeant(one) && isSameHold(one, held))) return false;
      try {
        for (const place of new Set([held.place, placeOf(held.path)])) putBack(place, held);
        return false;
      } catch (error) {
        failures.push(
          new SettingsFileError(held.path, "could not be given its own settings back.", error),
        );
        return true;
      }
    });
    if (left.length < files.length) this.#write({ files: left.toReversed() });
    if (failures.length > 0) throw failures[0];
  }

  #write(change: Partial<Hold>): void {
    const hold = { ...this.#read(), ...change };
    if (hold.files.length === 0 && !hold.variable && !hold.socket) {
      rmSync(this.path, { force: true });
    } else {
      atomicJson(this.path, { ...hold, format: 1, owner: this.#owner });
    }
  }

  #read = (): Hold => this.#load() ?? { files: [] };

  #load(): z.infer<typeof journalSchema> | undefined {
    if (!existsSync(this.path)) return undefined;
    try {
      const { bytes } = readCheckedFile(this.path, { maximumBytes, ownerOnly: true });
      return journalSchema.parse(JSON.parse(bytes.toString()));
    } catch (cause) {
      // Put aside, since it would stand in the way of every later restoration.
      const kept = `${this.path}.preserved-${Date.now()}`;
      renameSync(this.path, kept);
      throw new Error(
        `Settings of outside apps weren’t restored: their record can’t be read. It was kept as ${kept}.`,
        { cause },
      );
    }
  }
}

/** Two apps of one maker may share a file, and what is ours in it. */
const isSameHold = (one: HeldFile, other: HeldFile) =>
  one.place === other.place && JSON.stringify(one.own) === JSON.stringify(other.own);

function holdOn(surface: string, change: SettingsChange): HeldFile {
  const { path, found, before, after, own } = change;
  const place = placeOf(path);
  refuseChanged(change);
  if (found === null) return { surface, path, place, before, mode: null, after, own };
  const { mode, nlink } = lstatSync(place);
  if ((mode & 0o200) === 0) {
    throw new SettingsFileError(path, "is write-protected, so it was left as it is.");
  }
  // Its other names would keep what it holds now, whatever the owner changes from then on.
  if (nlink > 1) {
    throw new SettingsFileError(path, "is a hard link to another file, so it was left as it is.");
  }
  return { surface, path, place, before, mode: mode & 0o777, after, own };
}

function refuseChanged({ path, found }: SettingsChange): void {
  if (readSettings(path) === found) return;
  throw new SettingsFileError(path, "has just been changed. Try again.");
}

/** Nobody else on this computer may read the token in it. */
const ownerOnly = (mode: number | null) => (mode ?? 0o600) & 0o700;

/** How often the owner or the app may write at the very same moment. */
const maximumAttempts = 20;

function putBack(place: string, held: HeldFile): void {
  // Nobody else writes while we hold the lock: what a killed write has left shows the token.
  removeUnfinished(place, 0);
  for (let attempt = 1; !triesToPutBack(place, held); attempt += 1) {
    if (attempt === maximumAttempts) throw new Error("It is being changed all the time.");
  }
}

/** False when somebody has written the file meanwhile. */
function triesToPutBack(place: string, held: HeldFile): boolean {
  const { before, after, mode } = held;
  const now = readSettings(place);
  // Whoever has removed it since meant to.
  if (now === null || now === before) return true;
  const rest = now === after ? before : withoutOwnSettings(now, held);
  if (rest === now) return true;
  if (rest === null) {
    rmSync(place);
    return true;
  }
  const modeNow = lstatSync(place).mode & 0o777;
  const isOurs = mode !== null && modeNow === ownerOnly(mode);
  let isSame = true;
  const beforeReplace = () => {
    isSame = readSettings(place) === now;
    if (!isSame) throw new Error("changed");
  };
  try {
    replaceFile(place, rest, { mode: isOurs ? mode : modeNow, beforeReplace });
  } catch (error) {
    if (isSame) throw error;
  }
  return isSame;
}
