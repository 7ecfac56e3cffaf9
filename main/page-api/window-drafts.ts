import type { ChatAttachment } from "@zundra/protocol/records/attachment";
import type {
  DraftChanges,
  DraftEntry,
  DraftProblem,
  DraftSnapshot,
  LeftDraft,
  SavedDraft,
} from "@zundra/protocol/records/drafts";
import { type Clock, steadyClock } from "@zundra/system/clock";
import {
  bringForward,
  type DraftOptions,
  type OpenWindow,
  type OpenWindows,
  sendToWindowWhenReady,
} from "../open-windows.ts";
import type { DraftStore } from "../workbench/chats/drafts/draft-store.ts";
import { GatheredDrafts } from "./gathered-drafts.ts";

const inCloud = /^zundra-attachment:[a-f\d-]{36}$/;

export interface WindowDraftsOptions {
  store: DraftStore;
  /** The user id of the account that is signed in. */
  account: () => string | undefined;
  windows: OpenWindows;
  createWindow: (window: { drafts: DraftOptions }) => Promise<OpenWindow>;
  /** What became of the files of a chat's draft; nothing for a chat that isn't on this computer. */
  restoreAttachments: (
    chatId: string,
    attachments: readonly ChatAttachment[],
  ) => Promise<ChatAttachment[]> | undefined;
  /** Whether a chat in the cloud can still use a file of this computer. */
  isGiven: (chatId: string, attachment: ChatAttachment) => boolean;
  /** Then every edit goes to the disk at once: it may be the last. */
  isQuitting: () => boolean;
  clock?: Clock;
}

/** Under which name a window's drafts are kept, and for whom. */
interface Binding {
  account: string;
  owner: string;
  drafts: GatheredDrafts;
}

/** The drafts that each window shows and saves. */
export class WindowDrafts {
  readonly #options: WindowDraftsOptions;
  readonly #bindings = new Map<OpenWindow, Binding>();
  readonly #writing = new Set<() => void>();

  constructor(options: WindowDraftsOptions) {
    this.#options = options;
    options.windows.onClosed((window) => this.#release(window));
  }

  /** Called whenever somebody has written something. */
  onWriting(listener: () => void): void {
    this.#writing.add(listener);
  }

  async load(window: OpenWindow): Promise<DraftSnapshot | null> {
    const { store } = this.#options;
    const uid = this.#account();
    if (this.#bindings.get(window)?.account !== uid) this.#release(window);
    this.flush();
    const owner = this.#bindings.get(window)?.owner ?? claim(store, uid, window.drafts);
    const snapshot = store.load(uid, owner);
    this.#bindings.set(window, { account: uid, owner, drafts: this.#gather(uid, owner, snapshot) });
    if (!snapshot) return null;
    const { key } = window.drafts;
    delete window.drafts.key;
    const currentKey = snapshot.entries.some((entry) => entry.key === key) ? key : undefined;
    return {
      ...snapshot,
      currentKey: currentKey ?? snapshot.currentKey,
      entries: await Promise.all(snapshot.entries.map((entry) => this.#withAvailability(entry))),
    };
  }

  /** Resolves when the edit is on the disk, but for what comes back. */
  async save(window: OpenWindow, changes: DraftChanges): Promise<DraftProblem[]> {
    const binding = this.#bindings.get(window);
    if (!binding || binding.account !== this.#options.account()) {
      throw new Error("The window has no drafts of this account.");
    }
    if (changes.changed.length > 0 || changes.texts) for (const tell of this.#writing) tell();
    const saved = binding.drafts.change(changes);
    if (this.#options.isQuitting()) binding.drafts.flush();
    return saved;
  }

  /** Keeps new attachments with the window's draft, whatever becomes of its page. False without a draft. */
  attached(window: OpenWindow, chatId: string, attachments: readonly ChatAttachment[]): boolean {
    const { store } = this.#options;
    const binding = this.#bindings.get(window);
    if (!binding) return false;
    const { account, owner, drafts } = binding;
    drafts.flush();
    if (!store.appendAttachments(account, owner, chatId, attachments)) return false;
    const saved = store.load(account, owner);
    if (saved) drafts.replace(saved);
    return true;
  }

  /** Writes at once what isn't on the disk. */
  flush(): void {
    for (const { drafts } of this.#bindings.values()) drafts.flush();
  }

  list(): SavedDraft[] {
    const uid = this.#account();
    this.flush();
    return this.#options.store.list(uid);
  }

  async left(chatId: string): Promise<LeftDraft | null> {
    const uid = this.#account();
    this.flush();
    const left = this.#options.store.leftFor(uid, chatId);
    return left ? { ...left, entry: await this.#withAvailability(left.entry) } : null;
  }

  taken(owner: string, key: string): void {
    this.#options.store.removeLeft(this.#account(), owner, key);
  }

  /** Shows the window that has the draft, or a new one. */
  async open(owner: string, key: string): Promise<void> {
    if (!this.list().some((draft) => draft.owner === owner && draft.key === key)) {
      throw new Error("This saved draft is unavailable.");
    }
    const [open] = [...this.#bindings].find(([, binding]) => binding.owner === owner) ?? [];
    if (!open) {
      await this.#options.createWindow({ drafts: { latest: false, owner, key } });
      return;
    }
    if (open.window.contents.isLoading()) open.drafts.key = key;
    else sendToWindowWhenReady(open, "app:restore-draft", key);
    bringForward(open, false);
  }

  #account(): string {
    const uid = this.#options.account();
    if (uid === undefined) throw new Error("Saved drafts are unavailable.");
    return uid;
  }

  async #withAvailability(entry: DraftEntry): Promise<DraftEntry> {
    const { selected, stagedChatId, attachments } = entry;
    if (attachments.length === 0) return entry;
    const chatId = selected ?? stagedChatId;
    const unavailable = () => attachments.map((each) => ({ ...each, unavailable: true }));
    if (!chatId) return { ...entry, attachments: unavailable() };
    const { restoreAttachments, isGiven } = this.#options;
    const inCloudChat = () =>
      attachments.map((each) => ({
        ...each,
        unavailable: !inCloud.test(each.path) && !isGiven(chatId, each),
      }));
    const restored = await (restoreAttachments(chatId, attachments) ?? inCloudChat());
    return { ...entry, attachments: restored };
  }

  #gather(account: string, owner: string, drafts: DraftSnapshot | null): GatheredDrafts {
    const { store, clock = steadyClock } = this.#options;
    return new GatheredDrafts({
      drafts: drafts ?? { currentKey: "", entries: [] },
      write: (changed) => store.save(account, owner, changed),
      clock,
    });
  }

  #release(window: OpenWindow): void {
    const binding = this.#bindings.get(window);
    binding?.drafts.flush();
    if (binding) this.#options.store.release(binding.owner);
    this.#bindings.delete(window);
  }
}

/** Drafts that the window was opened for are this account's; another one gets its own. */
function claim(store: DraftStore, uid: string, drafts: DraftOptions): string {
  const owner = store.claim(uid, drafts.latest, drafts.owner);
  delete drafts.owner;
  return owner;
}
