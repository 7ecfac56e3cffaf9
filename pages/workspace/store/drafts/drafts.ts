import type { Translate } from "@zundra/localization/strings";
import type {
  DraftEntry,
  DraftProblem,
  DraftSnapshot,
  DraftTextChange,
} from "@zundra/protocol/records/drafts";
import { changeBetween } from "@zundra/protocol/text-change";
import { NewestRequest } from "../newest-request.ts";
import { tryUntilDone } from "../try-until-done.ts";
import type { WorkspaceApi } from "../workspace-api.ts";
import type { WorkspaceState } from "../workspace-state.ts";
import { draftKey, hasContent } from "./draft-keys.ts";
import { UnsentFields } from "./unsent-fields.ts";

/** In characters: from here on each key press would be felt. */
const longText = 4096;

const problemTexts: Readonly<Record<DraftProblem["part"], string>> = {
  files: "local.draft.files",
  characters: "local.draft.characters",
  draft: "drafts.saveFailed",
};

export interface DraftsOptions {
  api: WorkspaceApi | undefined;
  state: WorkspaceState;
  translate: Translate;
  /** Reads the saved drafts once more, after that had failed. */
  reload: () => Promise<unknown>;
}

type Source = () => readonly DraftEntry[];

/**
 * Keeps what was typed and not yet sent with the main process. Each edit goes out at once, without waiting
 * for the last answer: as a page goes away, nothing can be sent any more.
 */
export class Drafts {
  readonly fields = new UnsentFields(() => void this.persistDrafts());
  readonly #options: DraftsOptions;
  readonly #sources: Source[] = [];
  /** What the main process has heard, unless a save failed since. */
  #sent = new Map<string, DraftEntry>();
  #sentOrder = "";
  #hasNewKnown = true;
  /** Attachments that this page has seen: one that it leaves out was removed, not overlooked. */
  readonly #known = new Set<string>();
  /** The drafts on the disk that have something in them. */
  #durable = new Set<string>();
  #status: "unread" | "unreadable" | "ready" = "unread";
  readonly #saves = new NewestRequest();
  #newest: Promise<void> = Promise.resolve();
  /** Texts are moving: what is saved now would have them twice, or not at all. */
  #isMoving = false;
  /** While something is still to be saved: what tells one series of attempts from the next. */
  #retries: object | undefined;

  constructor(options: DraftsOptions) {
    this.#options = options;
  }

  /** Saved drafts can be written: they have been read, or there is nowhere to write them. */
  get isReady(): boolean {
    return this.#status === "ready" || !this.#options.api?.drafts?.save;
  }

  /** Whatever has drafts says here which. An entry that is the same object hasn't changed. */
  readonly addSource = (entries: Source): void => void this.#sources.push(entries);

  readonly addKnownAttachments = (attachments: readonly { id: string }[]): void => {
    const unknown = attachments.filter(({ id }) => !this.#known.has(id));
    for (const { id } of unknown) this.#known.add(id);
    this.#hasNewKnown ||= unknown.length > 0;
  };

  /** Rejects when the saved drafts can't be read; what is written meanwhile waits. */
  async loadDrafts(): Promise<DraftSnapshot | null> {
    const { api, state } = this.#options;
    const isSameAccount = state.noteAccount();
    try {
      const snapshot = (await api?.drafts?.load?.()) ?? null;
      if (!isSameAccount()) return null;
      for (const { attachments } of snapshot?.entries ?? []) this.addKnownAttachments(attachments);
      this.fields.load(snapshot?.fields ?? {});
      this.#durable = keysWithContent(snapshot?.entries ?? []);
      this.#status = "ready";
      return snapshot;
    } catch (error) {
      if (isSameAccount()) this.#status = "unreadable";
      throw error;
    }
  }

  /**
   * Sends what has changed. Resolves when it is on the disk, and rejects when it can't get there; then it is
   * tried again by itself.
   */
  readonly persistDrafts = (): Promise<void> => this.#save(false);

  /** The same for what must not be lost by what is done next: it is on the disk at once. */
  readonly persistAtOnce = (): Promise<void> => this.#save(true);

  /** Moves a text from one draft to another; both changes are saved as one. */
  readonly move = <Result>(work: () => Result): Result => {
    this.#isMoving = true;
    try {
      return work();
    } finally {
      this.#isMoving = false;
      void this.persistDrafts();
    }
  };

  #save(atOnce: boolean): Promise<void> {
    const save = this.#options.api?.drafts?.save;
    if (!save || this.#status === "unread" || this.#isMoving) return this.#newest;
    const entries = this.#sources.flatMap((source) => source());
    if (this.#status === "unreadable") {
      if (entries.some(hasContent)) this.#failed(entries);
      return this.#newest;
    }

    const currentKey = draftKey(this.#options.state.getSnapshot());
    const keys = entries.map(({ key }) => key);
    const changed = entries.filter((entry) => this.#sent.get(entry.key) !== entry);
    // Those of a message that had left before its files came were forgotten meanwhile.
    this.addKnownAttachments(changed.flatMap(({ attachments }) => attachments));
    const order = JSON.stringify([currentKey, keys]);
    const fields = this.fields.takeChanges();
    const isNews = changed.length > 0 || order !== this.#sentOrder || fields !== undefined;
    if (!isNews && !atOnce) return this.#newest;

    const texts = changed.flatMap((entry) => textChange(this.#sent.get(entry.key), entry) ?? []);
    const inPart = new Set(texts.map(({ key }) => key));
    this.#sent = new Map(entries.map((entry) => [entry.key, entry]));
    this.#sentOrder = order;
    const known = this.#hasNewKnown && { knownAttachmentIds: [...this.#known] };
    this.#hasNewKnown = false;
    const answer = save({
      currentKey,
      keys,
      changed: changed.filter(({ key }) => !inPart.has(key)),
      ...(texts.length > 0 && { texts }),
      ...known,
      ...(fields && { fields }),
      ...(atOnce && { atOnce }),
    });
    this.#newest = this.#settle(answer, entries, fields);
    // Most callers don't wait: a failure is shown and tried again here.
    this.#newest.catch(() => undefined);
    return this.#newest;
  }

  /** Tries again after a while, longer each time. */
  readonly retryDraftSave = (): void => {
    if (this.#retries || this.#options.state.isClosed) return;
    const retries = (this.#retries = {});
    void tryUntilDone(this.#tryAgain, () => this.#retries === retries);
  };

  stop(): void {
    this.#retries = undefined;
  }

  forgetAccount(): void {
    this.stop();
    this.#forgetSent();
    this.#known.clear();
    this.fields.clear();
    this.#durable.clear();
    this.#status = "unread";
    this.#newest = Promise.resolve();
  }

  readonly #tryAgain = async (): Promise<void> => {
    if (this.#status === "unreadable") await this.#options.reload();
    this.#forgetSent();
    await this.persistDrafts();
    if (!this.#sentOrder) throw new Error("What was written meanwhile couldn't be saved.");
    this.stop();
  };

  async #settle(
    answer: ReturnType<NonNullable<NonNullable<WorkspaceApi["drafts"]>["save"]>>,
    entries: readonly DraftEntry[],
    fields: Readonly<Record<string, unknown>> | undefined,
  ): Promise<void> {
    const isSameAccount = this.#options.state.noteAccount();
    const isNewest = this.#saves.begin();
    const result = await answer.catch((error: unknown) => ({ saved: false, error: String(error) }));
    if (!isSameAccount()) throw new Error("Workspace changed before saving draft.");
    if (!result.saved) {
      // Nobody knows what has arrived: the next one has everything.
      this.#forgetSent();
      this.fields.putBack(fields);
      if (isNewest()) this.#failed(entries);
      throw new Error(this.#options.translate("drafts.saveFailed"));
    }
    this.#durable = keysWithContent(entries);
    if (!isNewest()) return;
    this.#succeeded(entries, "problems" in result ? result.problems : []);
    // An earlier one failed: what it had may be missing.
    if (this.#sent.size === 0) void this.persistDrafts();
  }

  /** `problems`: what is too large to be saved, and would be the next time, too. */
  #succeeded(entries: readonly DraftEntry[], problems: readonly DraftProblem[] = []): void {
    const { state, translate } = this.#options;
    this.stop();
    const draftSaveErrors = problems.map(({ key, part, saved, count }) => ({
      key,
      message: translate(problemTexts[part], { saved, count }),
    }));
    const isNews = draftSaveErrors.length > 0 || state.getSnapshot().draftSaveErrors.length > 0;
    if (isNews) state.commit({ draftSaveErrors });
    const held = new Set(entries.flatMap(({ attachments }) => attachments.map(({ id }) => id)));
    for (const id of this.#known) if (!held.has(id)) this.#known.delete(id);
  }

  #failed(entries: readonly DraftEntry[]): void {
    const { state, translate } = this.#options;
    const key = draftKey(state.getSnapshot());
    const written = keysWithContent(entries);
    const clearing = this.#durable.has(key) && !written.has(key);
    if (written.size > 0 || clearing) {
      const message = translate("drafts.saveFailed");
      state.commit({ draftSaveErrors: [{ key, message, ...(clearing && { clearing }) }] });
    }
    this.retryDraftSave();
  }

  #forgetSent(): void {
    this.#sent = new Map();
    this.#sentOrder = "";
    this.#hasNewKnown = true;
  }
}

const withoutText = ({ draft: _draft, ...others }: DraftEntry) => JSON.stringify(others);

/** Nothing where the whole draft costs as little. */
function textChange(before: DraftEntry | undefined, now: DraftEntry): DraftTextChange | undefined {
  if (!before || now.draft.length < longText || withoutText(before) !== withoutText(now)) {
    return undefined;
  }
  const { key, draft } = now;
  return { key, before: before.draft.length, ...changeBetween(before.draft, draft) };
}

/** By the chats that they belong to, whatever became of them since. */
const keysWithContent = (entries: readonly DraftEntry[]): Set<string> =>
  new Set(entries.filter(hasContent).map(draftKey));
