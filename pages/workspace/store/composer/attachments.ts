import type { Translate } from "@zundra/localization/strings";
import { pathBaseName } from "@zundra/protocol/paths";
import type {
  AttachmentItem,
  ChatAttachment,
  ContextReference,
} from "@zundra/protocol/records/attachment";
import type { ContextCandidate } from "@zundra/protocol/records/files";
import { UserError } from "@zundra/protocol/user-error";
import type { Drafts } from "../drafts/drafts.ts";
import type { Notices } from "../notices.ts";
import { refusesOffline } from "../projects/offline-project.ts";
import type { WorkspaceApi } from "../workspace-api.ts";
import type { WorkspaceState } from "../workspace-state.ts";
import { type ComposerCapture, type ComposerSession, isPlaceholder } from "./composer-session.ts";
import { isChatIndependent, isWanted, withReference } from "./references.ts";
import type { StagedChats } from "./staged-chats.ts";

export interface AttachOptions {
  /** Comes behind the text once something was attached. */
  appendDraft?: string;
  onStaged?: (attachments: readonly ChatAttachment[]) => void;
  /** Rejects in place of telling the user. */
  reportFailure?: boolean;
}

interface AttachmentsOptions {
  api: WorkspaceApi | undefined;
  state: WorkspaceState;
  translate: Translate;
  notices: Pick<Notices, "setNotice" | "notifyError">;
  drafts: Pick<Drafts, "addKnownAttachments">;
  staged: StagedChats;
  capture: () => ComposerCapture;
  isCurrent: (capture: Pick<ComposerCapture, "session">) => boolean;
  change: (session: ComposerSession, changes: Partial<ComposerSession>) => void;
}

/** What a message takes along. */
export interface TakenFiles {
  attachments: readonly ChatAttachment[];
  /** Why some of them are missing. */
  problem?: unknown;
}

/** Files that are being attached. */
interface Coming {
  files: Promise<readonly ChatAttachment[]>;
  /** Their message has left, and gets them there. */
  isTaken?: boolean;
}

interface AttachSteps {
  reportFailure?: boolean;
  /** Nobody has to choose them first: they belong to the message from now on. */
  isGiven?: boolean;
  attached?: (
    session: ComposerSession,
    attachments: readonly ChatAttachment[],
    hasNew: boolean,
  ) => void;
}

/**
 * Files, folders and mentions of a message. What arrives after the user has gone elsewhere goes into the
 * message that it was meant for.
 */
export class Attachments {
  readonly #options: AttachmentsOptions;
  /** By the placeholder that stands in the message meanwhile. */
  readonly #lookups = new WeakMap<ChatAttachment, Promise<ChatAttachment>>();
  /** What is being attached to each message. */
  readonly #coming = new Map<ComposerSession, Set<Coming>>();

  constructor(options: AttachmentsOptions) {
    this.#options = options;
  }

  readonly attachFiles = async (
    items?: readonly AttachmentItem[],
    { appendDraft = "", onStaged, reportFailure = false }: AttachOptions = {},
  ): Promise<void> => {
    if (items?.length === 0 || refusesOffline(this.#options)) return;
    await this.#attach(
      async (chatId) => this.#options.api?.chats?.attach?.(chatId, items && [...items]),
      {
        reportFailure,
        isGiven: items !== undefined,
        attached: (session, attachments, hasNew) => {
          const texts = [session.draft, hasNew ? appendDraft : ""].filter(Boolean);
          this.#options.change(session, { draft: texts.join("\n") });
          onStaged?.(attachments);
        },
      },
    );
  };

  readonly attachFolder = async (): Promise<void> => {
    const { api } = this.#options;
    if (refusesOffline(this.#options)) return;
    await this.#attach(async (chatId) => {
      if (api?.chats?.attachFolder) return api.chats.attachFolder(chatId);
      const path = await api?.chats?.chooseFolder?.();
      if (path) return api?.chats?.attach?.(chatId, [{ path, name: pathBaseName(path) }]);
      return undefined;
    });
  };

  readonly addContextReference = async (
    candidate: ContextCandidate,
    given: ContextReference,
  ): Promise<void> => {
    if (!this.#options.api?.chats?.contextReference) return;
    const { session } = this.#options.capture();
    const reference = { ...given, sourceId: given.sourceId ?? (candidate.id || undefined) };
    const { label: name, path } = candidate;
    const placeholder: ChatAttachment = {
      id: `context-pending:${reference.token}`,
      name,
      path: path ?? `${session.config.cwd ?? "/context"}/${candidate.id}`,
      kind: candidate.kind === "folder" ? "folder" : "file",
      size: 0,
      reference,
    };
    if (isChatIndependent(reference) || session.draft.includes(reference.token)) {
      this.#place(session, placeholder);
    }
    const lookup = this.#lookUp(session, candidate, { ...placeholder, reference });
    this.#lookups.set(placeholder, lookup);
    await lookup;
  };

  /**
   * The files of a message that leaves the composer now, once all that it mentions has been looked up, and all that
   * was still being attached is there. Never rejects.
   */
  readonly takeFiles = async (
    session: ComposerSession,
    given: readonly ChatAttachment[],
  ): Promise<TakenFiles> => {
    const coming = [...(this.#coming.get(session) ?? [])].filter(({ isTaken }) => !isTaken);
    if (coming.length === 0 && !given.some(isPlaceholder)) return { attachments: given };
    for (const each of coming) each.isTaken = true;
    const found = await Promise.all(
      given.map(async (attachment) => (await this.#lookups.get(attachment)) ?? attachment),
    );
    const attached = await Promise.allSettled(coming.map(({ files }) => files));
    const added = attached.flatMap((each) => (each.status === "fulfilled" ? each.value : []));
    const problem = found.some(({ unavailable }) => unavailable)
      ? new UserError("drafts.attachmentsUnavailable")
      : attached.find((each) => each.status === "rejected")?.reason;
    return { attachments: merged(found, added), problem };
  };

  async #attach(
    ask: (chatId: string) => Promise<readonly ChatAttachment[] | undefined>,
    { reportFailure = false, isGiven = false, attached }: AttachSteps = {},
  ): Promise<void> {
    const { api, state, translate, notices, drafts, staged, change } = this.#options;
    if (!api) {
      notices.setNotice(translate("common.previewOnly"));
      return;
    }
    const capture = this.#options.capture();
    const { session } = capture;
    const isSameAccount = state.noteAccount();
    const coming: Coming = { files: Promise.resolve([]) };
    coming.files = staged.use(session, async (chatId) => {
      const attachments = (await ask(chatId)) ?? [];
      if (!isSameAccount() || attachments.length === 0) return [];
      drafts.addKnownAttachments(attachments);
      if (coming.isTaken) {
        // They are in the saved draft already, and have to leave it.
        change(session, {});
        return attachments;
      }
      const known = new Set(session.attachments.map(({ id }) => id));
      change(session, { attachments: merged(session.attachments, attachments) });
      attached?.(session, attachments, !attachments.every(({ id }) => known.has(id)));
      return attachments;
    });
    const all = this.#coming.get(session) ?? new Set();
    if (isGiven) this.#coming.set(session, all.add(coming));
    try {
      await coming.files;
    } catch (error) {
      if (reportFailure) throw error;
      // The message comes back, and says why.
      const isTold = coming.isTaken || !this.#options.isCurrent(capture);
      if (isSameAccount() && !isTold) notices.notifyError(error);
    } finally {
      all.delete(coming);
      if (all.size === 0) this.#coming.delete(session);
    }
  }

  /** Never rejects: what can't be found stays in the message, and says so. */
  async #lookUp(
    session: ComposerSession,
    candidate: ContextCandidate,
    placeholder: ChatAttachment & { reference: ContextReference },
  ): Promise<ChatAttachment> {
    const { api, state, notices, drafts, staged, isCurrent } = this.#options;
    const isSameAccount = state.noteAccount();
    const isStillWanted = () => isSameAccount() && isWanted(session, placeholder);
    let found: ChatAttachment = placeholder;
    try {
      await staged.use(session, async (chatId) => {
        const { reference } = placeholder;
        const attachment = await api?.chats?.contextReference?.(chatId, candidate, reference);
        if (!attachment) return;
        found = attachment;
        if (isSameAccount()) drafts.addKnownAttachments([attachment]);
        if (isStillWanted()) this.#place(session, attachment);
      });
    } catch (error) {
      found = { ...placeholder, id: `context:${crypto.randomUUID()}`, unavailable: true };
      if (!isStillWanted()) return found;
      this.#place(session, found);
      if (isCurrent({ session })) notices.notifyError(error);
    }
    return found;
  }

  #place(session: ComposerSession, attachment: ChatAttachment): void {
    const attachments = withReference(session.attachments, attachment);
    this.#options.change(session, { attachments });
  }
}

/** What is there already takes the new values in its place. */
function merged(
  known: readonly ChatAttachment[],
  added: readonly ChatAttachment[],
): ChatAttachment[] {
  return [...new Map([...known, ...added].map((entry) => [entry.id, entry])).values()];
}
