import { lstatSync, readdirSync, rmSync } from "node:fs";
import { join } from "node:path";
import * as z from "zod";
import { type Clock, systemClock } from "@zundra/system/clock";
import { privateRuntimeDirectory } from "@zundra/system/private-folders";
import { readCheckedFile } from "@zundra/system/read-file";
import { replaceFile } from "@zundra/system/replace-file";
import { sha256 } from "@zundra/system/sha256";
import { forgetHomes } from "../engine/home/private-files.ts";

/** Whose conversation it is, and on what it runs. With another account, engine or folder a new one begins. */
export interface LinkedIdentity {
  uid: string;
  /** The chat in the cloud. */
  chatId: string;
  accountId: string;
  version: string;
  /** The real path of the user's own folder, where the chat works in one. */
  cwd?: string | undefined;
}

export interface SessionLease {
  helperId: string;
  cwd: string;
  /** The engine's conversation to go on with. */
  sessionId: string | undefined;
  /** Once; keeps the newer conversation for the next turn. */
  release: (sessionId?: string) => Promise<void>;
}

const keyForm = /^[a-f0-9]{40}$/;
const bindingSchema = z.strictObject({
  format: z.literal(1),
  key: z.string().regex(keyForm),
  uid: z.string().min(1),
  chatId: z.string().min(1),
  accountId: z.string().regex(/^[a-f0-9]{24}$/),
  version: z.string().regex(/^\d+\.\d+\.\d+$/),
  helperId: z.string(),
  cwd: z.string().min(1),
  updatedAt: z.number(),
  sessionId: z.optional(z.string().regex(/^[\w.:-]{1,128}$/)),
});
type Binding = z.infer<typeof bindingSchema>;

const identitySchema = bindingSchema.pick({
  uid: true,
  chatId: true,
  accountId: true,
  version: true,
});
const helperIdOf = (key: string) => `substream-${key}`;
const keptMs = 30 * 60_000;
const mostKept = 32;
const folders = ["runtime", "linked-subscription-sessions"];

export interface LinkedSessionsOptions {
  /** The program's own folder. */
  root: string;
  clock?: Pick<Clock, "now">;
}

/**
 * Remembers with which of the engine's conversations a chat of the cloud goes on. It holds nothing that opens an
 * account.
 */
export class LinkedSessions {
  readonly #root: string;
  readonly #clock: Pick<Clock, "now">;
  readonly #inUse = new Set<string>();

  constructor({ root, clock = systemClock }: LinkedSessionsOptions) {
    this.#root = root;
    this.#clock = clock;
  }

  async acquire(identity: LinkedIdentity): Promise<SessionLease> {
    const { uid, chatId, accountId, version, cwd } = identity;
    if (!identitySchema.safeParse({ uid, chatId, accountId, version }).success) {
      throw new Error("Invalid subscription session identity.");
    }
    const known = { uid, chatId, accountId, version };
    const key = sha256(JSON.stringify({ ...known, ...(cwd && { cwd }) })).slice(0, 40);
    await this.#prune();
    if (this.#inUse.has(key)) throw new Error("subscription_session_busy");
    const before = this.#read(key);
    const folder = privateRuntimeDirectory(this.#root, [...folders, key]);
    const binding: Binding = before ?? {
      format: 1,
      key,
      ...known,
      helperId: helperIdOf(key),
      cwd: cwd ?? privateRuntimeDirectory(folder, ["workspace"]),
      updatedAt: 0,
    };
    this.#write(binding);
    this.#inUse.add(key);
    const { helperId, cwd: place, sessionId } = binding;
    return { helperId, cwd: place, sessionId, release: (newer) => this.#release(binding, newer) };
  }

  /** With the chat its conversations go. */
  async forget(uid: string, chatId: string): Promise<void> {
    const meant = this.#all().filter((binding) => binding.uid === uid && binding.chatId === chatId);
    if (meant.some(({ key }) => this.#inUse.has(key))) throw new Error("subscription_session_busy");
    for (const binding of meant) await this.#remove(binding);
  }

  async #release(binding: Binding, sessionId: string | undefined): Promise<void> {
    if (!this.#inUse.has(binding.key)) return;
    try {
      this.#write({ ...binding, ...(sessionId !== undefined && { sessionId }) });
    } finally {
      this.#inUse.delete(binding.key);
      await this.#prune();
    }
  }

  async #prune(): Promise<void> {
    for (const key of this.#keys()) if (!this.#read(key)) await this.#drop(key);
    const newestFirst = this.#all().toSorted((a, b) => b.updatedAt - a.updatedAt);
    const oldest = this.#clock.now() - keptMs;
    for (const [index, binding] of newestFirst.entries()) {
      if (index >= mostKept || binding.updatedAt < oldest) await this.#remove(binding);
    }
  }

  async #remove({ key, updatedAt }: Binding): Promise<void> {
    if (this.#read(key)?.updatedAt === updatedAt) await this.#drop(key);
  }

  async #drop(key: string): Promise<void> {
    if (this.#inUse.has(key)) return;
    rmSync(join(this.#root, ...folders, key), { recursive: true, force: true });
    await forgetHomes(join(this.#root, "runtime", "zundra"), (id) => id === helperIdOf(key));
  }

  #keys(): string[] {
    const folder = join(this.#root, ...folders);
    if (!lstatSync(folder, { throwIfNoEntry: false })) return [];
    const names = readdirSync(privateRuntimeDirectory(this.#root, folders));
    return names.filter((name) => keyForm.test(name));
  }

  #all(): Binding[] {
    return this.#keys().flatMap((key) => this.#read(key) ?? []);
  }

  /** Nothing for a damaged one: nobody knows any more whose conversation it was. */
  #read(key: string): Binding | undefined {
    const path = this.#file(key);
    if (!lstatSync(path, { throwIfNoEntry: false })) return undefined;
    try {
      const { bytes, status } = readCheckedFile(path, { maximumBytes: 16_384, singleLink: true });
      const isPrivate = process.platform === "win32" || (status.mode & 0o077) === 0;
      const binding = bindingSchema.parse(JSON.parse(bytes.toString()));
      const isOwn = binding.key === key && binding.helperId === helperIdOf(key);
      return isPrivate && isOwn ? binding : undefined;
    } catch {
      return undefined;
    }
  }

  #write(binding: Binding): void {
    const updated = { ...binding, updatedAt: this.#clock.now() };
    replaceFile(this.#file(binding.key), JSON.stringify(updated));
  }

  #file(key: string): string {
    return join(this.#root, ...folders, key, "binding.json");
  }
}
