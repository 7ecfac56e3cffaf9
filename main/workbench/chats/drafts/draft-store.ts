import { randomUUID } from "node:crypto";
import { join } from "node:path";
import type { ChatAttachment } from "@zundra/protocol/records/attachment";
import type {
  DraftEntry,
  DraftProblem,
  DraftSnapshot,
  LeftDraft,
  SavedDraft,
} from "@zundra/protocol/records/drafts";
import { sha256 } from "@zundra/system/sha256";
import { PrivateState } from "../../../files/private-state.ts";
import { compareTexts } from "@zundra/protocol/compare-texts";
import { type DraftDocument, type SavedWindow, validateDraftDocument } from "./draft-document.ts";
import { savableDrafts } from "./savable-drafts.ts";
import { uniqueById } from "../unique-by-id.ts";

/** What windows have typed and not sent. Each window has drafts of its own, and each account too. */
export class DraftStore {
  readonly #file: PrivateState<DraftDocument>;
  #document: DraftDocument;
  /** Owners whose windows are open. */
  readonly #claimed = new Set<string>();

  constructor(root: string) {
    this.#file = new PrivateState<DraftDocument>(
      join(root, "drafts.json"),
      validateDraftDocument,
      () => ({ version: 1, windows: {} }),
    );
    this.#document = this.#file.read();
  }

  /** Gives the owner whose drafts a new window shows and saves: the preferred, the latest, or a new one. */
  claim(account: string, restoreLatest: boolean, preferred?: string): string {
    const windows = this.#windowsOf(account).toSorted(([, a], [, b]) => newestFirst(a, b));
    if (preferred !== undefined && !windows.some(([owner]) => owner === preferred)) {
      throw unavailable();
    }
    const latest = restoreLatest && windows.find(([owner]) => !this.#claimed.has(owner));
    const owner = preferred ?? (latest ? latest[0] : randomUUID());
    if (this.#claimed.has(owner)) throw new Error("This saved draft is already open.");
    this.#claimed.add(owner);
    return owner;
  }

  release(owner: string): void {
    this.#claimed.delete(owner);
  }

  load(account: string, owner: string): DraftSnapshot | null {
    const saved = this.#document.windows[owner];
    if (!saved) return null;
    if (saved.account !== sha256(account)) throw unavailable();
    return structuredClone(saved.snapshot);
  }

  /** Gives what of them couldn't be saved. */
  save(account: string, owner: string, drafts: DraftSnapshot): DraftProblem[] {
    if (!this.#claimed.has(owner)) throw new Error("Unknown draft window.");
    const previous = this.#document.windows[owner];
    if (previous && previous.account !== sha256(account)) throw new Error("Invalid draft account.");
    const { snapshot, problems } = savableDrafts(previous?.snapshot, drafts);
    const saved = { account: sha256(account), snapshot, updatedAt: new Date().toISOString() };
    this.#write({ ...this.#windowsWorthKeeping(), [owner]: saved });
    return problems;
  }

  /** The account's drafts that hold anything, newest first. */
  list(account: string): SavedDraft[] {
    return this.#windowsOf(account)
      .flatMap(([owner, { snapshot, updatedAt }]) =>
        snapshot.entries.filter(hasContent).map((entry) => ({
          owner,
          key: entry.key,
          chatId: entry.selected,
          text: entry.draft.slice(0, 160),
          attachmentNames: entry.attachments.map(({ name }) => name),
          updatedAt,
        })),
      )
      .toSorted(newestFirst);
  }

  /** What a closed window has left for the chat, the newest first; nothing while an open one has a draft for it. */
  leftFor(account: string, chatId: string): LeftDraft | undefined {
    const drafts = this.#windowsOf(account)
      .toSorted(([, a], [, b]) => newestFirst(a, b))
      .flatMap(([owner, { snapshot }]) => snapshot.entries.map((entry) => ({ owner, entry })))
      .filter(({ entry }) => entry.selected === chatId && hasContent(entry));
    if (drafts.some(({ owner }) => this.#claimed.has(owner))) return undefined;
    // A message on its way may have arrived.
    return structuredClone(drafts.find(({ entry }) => !entry.pending && !entry.clientMessageId));
  }

  /** Another window has it now. */
  removeLeft(account: string, owner: string, key: string): void {
    const saved = this.#document.windows[owner];
    if (!saved || saved.account !== sha256(account) || this.#claimed.has(owner)) return;
    const entries = saved.snapshot.entries.filter((entry) => entry.key !== key);
    const snapshot = { ...saved.snapshot, entries };
    this.#write({ ...this.#document.windows, [owner]: { ...saved, snapshot } });
  }

  /** Adds to the window's draft for the chat; tells whether it has one. */
  appendAttachments(
    account: string,
    owner: string,
    chatId: string,
    attachments: readonly ChatAttachment[],
  ): boolean {
    const snapshot = this.load(account, owner);
    const entry = snapshot?.entries.find(
      ({ selected, stagedChatId }) => selected === chatId || stagedChatId === chatId,
    );
    if (!snapshot || !entry) return false;
    entry.attachments = uniqueById([...entry.attachments, ...attachments]);
    this.save(account, owner, snapshot);
    return true;
  }

  /** Whether some window, of any account, has a draft that needs the chat. */
  protectsChat(chatId: string): boolean {
    return Object.values(this.#document.windows)
      .flatMap(({ snapshot }) => snapshot.entries)
      .some(
        (entry) =>
          entry.stagedChatId === chatId || (entry.selected === chatId && hasContent(entry)),
      );
  }

  #write(windows: DraftDocument["windows"]): void {
    const document: DraftDocument = { version: 1, windows };
    this.#file.write(document);
    this.#document = document;
  }

  #windowsOf(account: string): [owner: string, SavedWindow][] {
    const wanted = sha256(account);
    return Object.entries(this.#document.windows).filter(([, saved]) => saved.account === wanted);
  }

  /**
   * The windows without those that are closed and empty, which would fill the file over the years. The
   * newest of each account stays: the next start opens with it.
   */
  #windowsWorthKeeping(): Record<string, SavedWindow> {
    const seen = new Set<string>();
    const windows = Object.entries(this.#document.windows)
      .toSorted(([, a], [, b]) => newestFirst(a, b))
      .filter(([owner, { account, snapshot }]) => {
        const isNewest = !seen.has(account);
        seen.add(account);
        return isNewest || this.#claimed.has(owner) || snapshot.entries.some(hasContent);
      });
    return Object.fromEntries(windows);
  }
}

function hasContent({ draft, attachments }: DraftEntry): boolean {
  return draft.trim() !== "" || attachments.length > 0;
}

function newestFirst(a: { updatedAt: string }, b: { updatedAt: string }): number {
  return compareTexts(b.updatedAt, a.updatedAt);
}

function unavailable(): Error {
  return new Error("Saved draft is unavailable for this account.");
}
