import { rmSync } from "node:fs";
import { join } from "node:path";
import { isRecord } from "@zundra/protocol/values";
import { readOrBeginAnew } from "@zundra/system/damaged-file";
import { readJsonState } from "@zundra/system/json-state";
import { atomicJson } from "@zundra/system/replace-file";

/** A deleted chat, as far as it takes to find what is left of it. Holds no word of the chat's. */
export interface GoneChat {
  id: string;
  createdAt: string;
  /** The agents' names for all sessions that it had. */
  sessions: string[];
  /** Folders that only it has used. */
  folders: string[];
}

/**
 * Removes what is left of deleted chats. Called again, also after the next start, until it succeeds; false means that
 * it has to wait.
 */
export type Eraser = (gone: readonly GoneChat[]) => Promise<boolean | void>;

/** Sees to it that all that belonged to deleted chats goes, whatever happens to the program meanwhile. */
export class ChatRemains {
  readonly #path: string;
  readonly #onProblem: (error: unknown) => void;
  readonly #erasers: Eraser[] = [];
  readonly #done = new Map<Eraser, WeakSet<GoneChat>>();
  #gone: GoneChat[];
  #work: Promise<void> | undefined;

  constructor(root: string, onProblem: (error: unknown) => void) {
    this.#path = join(root, "deleted-chats.json");
    this.#onProblem = onProblem;
    this.#gone = readOrBeginAnew(this.#path, onProblem, () =>
      readJsonState(this.#path, { empty: () => [], accept }),
    );
  }

  add(eraser: Eraser): void {
    this.#erasers.push(eraser);
  }

  /** Notes the chat, and then deletes it. */
  after(chat: GoneChat, deletion: () => void): void {
    this.#save([...this.#gone, chat]);
    try {
      deletion();
    } catch (error) {
      this.#save(this.#gone.filter((gone) => gone !== chat));
      throw error;
    }
  }

  /** The program may have been killed after the note: chats that are still there stay whole. */
  keep(isThere: (chatId: string) => boolean): void {
    if (this.#gone.some(({ id }) => isThere(id))) {
      this.#save(this.#gone.filter(({ id }) => !isThere(id)));
    }
  }

  /** Settles when nothing is left, or when all was tried. */
  async erase(): Promise<void> {
    await this.#work;
    if (this.#gone.length === 0) return;
    this.#work ??= this.#erase().finally(() => (this.#work = undefined));
    await this.#work;
  }

  /** Settles when nothing of it runs. */
  async settled(): Promise<void> {
    await this.#work;
  }

  async #erase(): Promise<void> {
    const gone = this.#gone;
    const ends = await Promise.allSettled(
      this.#erasers.map((eraser) => this.#eraseBy(eraser, gone)),
    );
    const failures = ends.flatMap((end) => (end.status === "rejected" ? [end.reason] : []));
    for (const failure of failures) this.#onProblem(failure);
    const isDone = ends.every((end) => end.status === "fulfilled" && end.value !== false);
    if (isDone) this.#save(this.#gone.filter((chat) => !gone.includes(chat)));
  }

  /** Whoever is done with a chat isn't asked again while others have to wait. */
  async #eraseBy(eraser: Eraser, gone: readonly GoneChat[]): Promise<boolean | void> {
    const done = this.#done.get(eraser) ?? new WeakSet();
    this.#done.set(eraser, done);
    const left = gone.filter((chat) => !done.has(chat));
    const isDone = left.length === 0 || (await eraser(left));
    if (isDone !== false) for (const chat of left) done.add(chat);
    return isDone;
  }

  #save(gone: GoneChat[]): void {
    this.#gone = gone;
    try {
      if (gone.length > 0) atomicJson(this.#path, gone);
      else rmSync(this.#path, { force: true });
    } catch (error) {
      // On a full disk chats must go all the same. Only if the program is killed now, something of them stays.
      this.#onProblem(error);
    }
  }
}

function accept(value: unknown): GoneChat[] {
  if (Array.isArray(value) && value.every(isGoneChat)) return value;
  throw new Error("Unknown format.");
}

const isTexts = (value: unknown) =>
  Array.isArray(value) && value.every((text) => typeof text === "string");

const isGoneChat = (value: unknown): value is GoneChat =>
  isRecord(value) &&
  typeof value.id === "string" &&
  typeof value.createdAt === "string" &&
  isTexts(value.sessions) &&
  isTexts(value.folders);
