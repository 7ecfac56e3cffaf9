import { existsSync, lstatSync, mkdirSync, type Stats } from "node:fs";
import { dirname } from "node:path";
import { replaceFile } from "@zundra/system/replace-file";
import type { OneByOne } from "../../../one-by-one.ts";
import type { EngineProgram } from "../../engine/host.ts";
import { CopyRegistry } from "./copy-registry.ts";
import { accountIdForEmail, type CredentialSnapshot, readCredentialCopy } from "./credential.ts";
import { type CredentialStore, removeCredential } from "./credential-store.ts";

/** What the account tells of itself. */
export interface AccountStanding {
  /** Nothing while it isn't connected. */
  accountId: string | undefined;
  /** How often the user has disconnected. */
  disconnects: number;
  isPaused: boolean;
}

export interface SessionCopiesOptions {
  root: string;
  credentials: CredentialStore;
  /** All that changes credentials beside running turns stands in this line. */
  serialize: OneByOne;
  standing: () => AccountStanding;
  /** Gives the engine once the account has been looked at. */
  inspect: () => Promise<EngineProgram | undefined>;
  /** The credential that holds is another account's, or gone. */
  accountChanged: () => void;
}

/** A copy as it was handed out, or last seen. */
interface Seed {
  accountId: string;
  version: string;
  digest: string;
  disconnects: number;
}

interface Session {
  home: string;
  accountId: string;
  version: string;
  isService: boolean;
  disconnects: number;
}

/**
 * Lets engines work on the user's Google account: each gets a copy of the credential in its private home. What an
 * engine has renewed meanwhile is taken back, so that the next one starts with it.
 */
export class SessionCopies {
  readonly #options: SessionCopiesOptions;
  readonly #registry: CopyRegistry;
  readonly #seeds = new Map<string, Seed>();

  constructor(options: SessionCopiesOptions) {
    this.#options = options;
    this.#registry = new CopyRegistry(options.root);
  }

  /** Gives what takes the copy back, once the engine has ended; it tells whether it was newer. */
  async prepare(
    home: string,
    accountId: string,
    version: string,
    isService: boolean,
  ): Promise<() => Promise<boolean>> {
    const { serialize, standing, inspect } = this.#options;
    const engine = await inspect();
    const current = standing().accountId;
    if (!engine || !current) throw new Error(texts.unavailable);
    if (engine.version !== version || current !== accountId) {
      throw new Error(
        "The Google account or engine changed before the turn started. Retry the message.",
      );
    }
    const target = this.#registry.targetIn(home, isService);
    checkTarget(target);
    const { disconnects } = await serialize(() => this.#handOut(target, accountId, version));
    let released: Promise<boolean> | undefined;
    return () => {
      if (released) return Promise.resolve(false);
      released = this.#release({ home, accountId, version, isService, disconnects });
      return released;
    };
  }

  /** Whether the copy has become the account's credential. */
  async #release(session: Session): Promise<boolean> {
    if (!existsSync(session.home)) return false;
    const target = this.#registry.targetIn(session.home, session.isService);
    return this.#options.serialize(() => this.#takeBack(target, session));
  }

  /** The freshest credential of all that running sessions have. Call it in the line. */
  harvest(version: string, accountId: string, current: CredentialSnapshot): CredentialSnapshot {
    const { credentials } = this.#options;
    let best = current;
    for (const [target, seed] of this.#seeds) {
      const isMeant = seed.version === version && seed.accountId === accountId;
      const copy = isMeant ? this.#copyIfSafe(target, accountId) : undefined;
      if (!copy || copy.digest === seed.digest) continue;
      if (credentials.isNewer(copy, best)) best = copy;
      seed.digest = copy.digest;
    }
    if (best !== current) credentials.write(version, best);
    return best;
  }

  /** For a disconnect. */
  removeAll(): Promise<void> {
    this.#seeds.clear();
    return this.#registry.removeAll();
  }

  async #handOut(target: string, accountId: string, version: string): Promise<Seed> {
    const { credentials, standing, accountChanged } = this.#options;
    const existing = checkTarget(target);
    const { isPaused, disconnects } = standing();
    if (isPaused) throw new Error(texts.unavailable);
    const canonical = credentials.read(version);
    if (!canonical || accountIdForEmail(canonical.email) !== accountId) {
      accountChanged();
      throw new Error("The Google account changed before the turn started. Retry the message.");
    }
    credentials.adopt(canonical);
    let credential = this.harvest(version, accountId, canonical);
    const copy = existing && this.#copy(target, accountId);
    const isUnknown = copy && copy.digest !== this.#seeds.get(target)?.digest;
    if (isUnknown && credentials.isNewer(copy, credential)) {
      credentials.write(version, copy);
      credential = copy;
    }
    await this.#registry.add(target);
    const isThere = copy?.digest === credential.digest && isOwnersAlone(existing);
    if (!isThere) {
      mkdirSync(dirname(target), { recursive: true, mode: 0o700 });
      replaceFile(target, credential.bytes);
    }
    const seed = { accountId, version, digest: credential.digest, disconnects };
    this.#seeds.set(target, seed);
    return seed;
  }

  #takeBack(target: string, session: Session): boolean {
    const { credentials, standing } = this.#options;
    const { accountId, version, disconnects } = session;
    const found = this.#seeds.get(target);
    const seed = found?.disconnects === disconnects ? found : undefined;
    if (seed) this.#seeds.delete(target);
    const now = standing();
    if (now.disconnects !== disconnects) {
      // Unless a newer turn has got it in the meantime.
      if (found === seed) removeCredential(target);
      return false;
    }
    if (now.accountId !== accountId) return false;
    const canonical = credentials.read(version);
    if (!canonical || accountIdForEmail(canonical.email) !== accountId) return false;
    credentials.adopt(canonical);
    const copy = this.#copy(target, accountId);
    if (!copy || copy.digest === seed?.digest || !credentials.isNewer(copy, canonical))
      return false;
    credentials.write(version, copy);
    return true;
  }

  #copy(target: string, accountId: string): CredentialSnapshot | undefined {
    return readCredentialCopy(this.#options.root, target, accountId);
  }

  #copyIfSafe(target: string, accountId: string): CredentialSnapshot | undefined {
    try {
      return this.#copy(target, accountId);
    } catch {
      return undefined;
    }
  }
}

const texts = { unavailable: "Google subscription access is unavailable." };

function checkTarget(target: string): Stats | undefined {
  const status = lstatSync(target, { throwIfNoEntry: false });
  if (status && (!status.isFile() || status.nlink !== 1)) {
    throw new Error("A Google session credential was redirected.");
  }
  return status;
}

const isOwnersAlone = (status: Stats | undefined) =>
  process.platform === "win32" || (status && (status.mode & 0o777) === 0o600) === true;
