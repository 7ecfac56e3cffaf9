import { isChatActive } from "@zundra/protocol/chat-list";
import type { Clock } from "@zundra/system/clock";
import { nextStep } from "@zundra/system/steps";
import { describeFields, withIds } from "../chat-changes.ts";
import type { HeldChat } from "../held-chat.ts";
import type { ChatIndex } from "./chat-index.ts";

const writeDelayMs = 500;
const retryDelayMs = 5000;
const megabyte = 1024 * 1024;
/** How many bytes of a chat are written anew in a millisecond at most, if it changes all the time. */
const wholeBytesPerMs = 10 * 1024;

export interface ChatSaverOptions {
  index: ChatIndex;
  /** All chats, in the order of the index. */
  chats: () => readonly HeldChat[];
  /** Whether the chat was not deleted. */
  isHeld: (chat: HeldChat) => boolean;
  clock: Clock;
  onProblem: (error: unknown) => void;
}

/**
 * Brings changed chats to disk. Changes are first added beside a chat's file, which takes no longer for a
 * long chat; the files themselves are written in steps, when there is time.
 */
export class ChatSaver {
  readonly #options: ChatSaverOptions;
  /** Chats with changes that aren't on disk at all. */
  readonly #unsaved = new Set<HeldChat>();
  /** Chats with changes that aren't in their files yet. */
  readonly #behind = new Set<HeldChat>();
  #cancelTimer: (() => void) | undefined;
  /** The end of everything that was begun so far. */
  #end: Promise<unknown> = Promise.resolve();

  constructor(options: ChatSaverOptions) {
    this.#options = options;
  }

  saveLater(chat: HeldChat): void {
    this.#unsaved.add(chat);
    this.#wait(writeDelayMs);
  }

  /** The chat's changes are on disk when this returns, or it fails and they are tried again later. */
  saveNow(chat: HeldChat): void {
    this.saveLater(chat);
    this.#add(chat, true);
  }

  /** For a new chat, whose own file is there already. */
  list(chat: HeldChat): void {
    try {
      this.#options.index.add(chat.row);
    } catch {
      // A start finds the chat by its folder.
    }
    this.#wait(writeDelayMs);
  }

  /** For an index that is behind at a start. */
  saveIndexLater(): void {
    this.#wait(writeDelayMs);
  }

  /** For a chat that was being changed when the program ended. */
  recover(chat: HeldChat): void {
    chat.files.clear();
    this.#behind.add(chat);
    this.#wait(writeDelayMs);
  }

  /** Whether all that was changed is on disk, if only beside the chat's file. */
  isSaved(chat: HeldChat): boolean {
    return !this.#unsaved.has(chat) && !chat.loaded?.changes.isUnclear;
  }

  forget(chat: HeldChat): void {
    this.#unsaved.delete(chat);
    this.#behind.delete(chat);
    this.#wait(writeDelayMs);
  }

  /** Writes everything into its own file. What fails is tried again later. */
  async flush(): Promise<void> {
    this.#cancelTimer?.();
    this.#cancelTimer = undefined;
    const [failure] = await this.#write(true);
    if (failure !== undefined) throw failure;
  }

  /** As `flush`, but nothing is tried later. */
  async stop(): Promise<void> {
    try {
      await this.flush();
    } finally {
      this.#cancelTimer?.();
      this.#cancelTimer = undefined;
    }
  }

  #wait(delayMs: number): void {
    this.#cancelTimer ??= this.#options.clock.after(delayMs, () => {
      this.#cancelTimer = undefined;
      void this.#write(false).then((failures) => failures.forEach(this.#options.onProblem));
    });
  }

  /** One after the other. Gives the failures; they hold up no other chat. */
  #write(everything: boolean): Promise<unknown[]> {
    const written = this.#end.then(async () => {
      const failures: unknown[] = [];
      const attempt = async (work: () => void | Promise<void>) => {
        try {
          await work();
        } catch (error) {
          failures.push(error);
        }
      };
      // Those that change meanwhile have to wait again.
      const unsaved = [...this.#unsaved];
      for (const chat of unsaved) {
        await nextStep();
        await attempt(() => this.#add(chat, false));
      }
      await attempt(() => this.#writeChats(everything, attempt));
      await attempt(() => this.#writeIndex(everything));
      if (failures.length > 0) this.#wait(retryDelayMs);
      return failures;
    });
    this.#end = written;
    return written;
  }

  /** Adds the chat's changes beside its file. */
  #add(chat: HeldChat, flush: boolean): void {
    const { index, isHeld } = this.#options;
    if (!isHeld(chat)) return;
    const { id, files, open, summary } = chat;
    index.expect(id, flush);
    this.#behind.add(chat);
    if (open && !flush && open.changes.areMany(open.record)) {
      // Left to `#writeChat`.
      open.changes.isUnclear = true;
      return;
    }
    if (open) {
      const { line, done } = open.changes.describe(open.record, summary);
      files.add(line, flush);
      done();
    } else {
      files.add(describeFields(summary, chat.fields), flush);
    }
    chat.markSaved(summary);
    this.#unsaved.delete(chat);
  }

  async #writeChats(
    everything: boolean,
    attempt: (work: () => Promise<void>) => Promise<void>,
  ): Promise<void> {
    const { index, isHeld } = this.#options;
    const written = new Map<HeldChat, () => void>();
    const behind = [...this.#behind];
    for (const chat of behind) {
      if (!everything && !this.#isDue(chat)) continue;
      await attempt(async () => void written.set(chat, await this.#writeChat(chat)));
    }
    // The rows must not be older than the chats once nothing newer lies beside these.
    for (const chat of written.keys()) if (isHeld(chat)) index.add(chat.row);
    if (written.size > 0) await index.flush();
    for (const end of written.values()) end();
  }

  /** Gives what is to be done when the chat's row is on disk, too. */
  async #writeChat(chat: HeldChat): Promise<() => void> {
    const { isHeld, clock } = this.#options;
    const { open, files, summary } = chat;
    const turns = withIds(open?.record.turns ?? []);
    if (open) open.changes.isUnclear = false;
    const beforeReplace = () => {
      if (!isHeld(chat)) throw new Error("The chat was deleted.");
      open?.changes.saved(turns);
      chat.markSaved(summary);
      // The file may hold changes that came while it was written: its row must tell of them, too.
      if (this.#unsaved.has(chat)) this.#add(chat, false);
    };
    try {
      const removeOlder = await files.write(open?.record, beforeReplace);
      chat.nextWholeAt = clock.now() + files.size / wholeBytesPerMs;
      return () => {
        removeOlder();
        if (files.newerSize === 0 && !chat.open?.changes.isUnclear) this.#behind.delete(chat);
      };
    } catch (error) {
      open?.changes.lost();
      if (open && isHeld(chat)) throw error;
      // Its changes are safe beside its file. It may be damaged, and would fail again and again.
      if (isHeld(chat)) this.#options.onProblem(error);
      this.#behind.delete(chat);
      return () => undefined;
    }
  }

  /** A chat that streams is written anew only when what lies beside it has become longer than itself. */
  #isDue({ open, summary, files, nextWholeAt }: HeldChat): boolean {
    const { newerSize, size } = files;
    if (open?.changes.isUnclear) {
      const isTime = this.#options.clock.now() >= nextWholeAt;
      if (!isTime) this.#wait(writeDelayMs);
      return isTime;
    }
    if (isChatActive(summary)) return newerSize > size + 8 * megabyte;
    return size < megabyte || newerSize > size / 4;
  }

  async #writeIndex(everything: boolean): Promise<void> {
    const { index, chats } = this.#options;
    if (everything ? index.isWhole : !index.isBehind) return;
    const changed = [...this.#behind].map(({ id }) => id);
    await index.write(
      chats().map(({ row }) => row),
      changed,
    );
  }
}
