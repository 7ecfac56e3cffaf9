import type { Chats } from "../chats/chats.ts";
import type { TakenFiles } from "../composer/attachments.ts";
import {
  type ComposerCapture,
  type ComposerSession,
  isPlaceholder,
} from "../composer/composer-session.ts";
import type { Composer } from "../composer/composer.ts";
import type { ComposerWork } from "../composer-work.ts";
import { hasContent } from "../drafts/draft-keys.ts";
import type { Drafts } from "../drafts/drafts.ts";
import type { Notices } from "../notices.ts";
import type { Records } from "../records/records.ts";
import type { WorkspaceState } from "../workspace-state.ts";
import type { Deliveries } from "./deliveries.ts";
import type { Outbox } from "./outbox.ts";
import {
  comingChatId,
  type Message,
  type Outgoing,
  outgoingMessage,
  withFiles,
} from "./outgoing.ts";
import type { Waking } from "./waking.ts";
import { viewOf } from "./session-view.ts";

export interface NewTurnsOptions {
  state: WorkspaceState;
  notices: Pick<Notices, "notifyError">;
  records: Pick<Records, "get">;
  drafts: Pick<Drafts, "move">;
  composer: Composer;
  work: ComposerWork;
  chats: Pick<Chats, "ensureChat">;
  outbox: Outbox;
  deliveries: Deliveries;
  waking: Pick<Waking, "keep" | "tell">;
}

interface Letter extends Message {
  /** All that it takes along, where some of that may still be on its way. */
  files?: Promise<TakenFiles>;
}

interface SendOptions {
  /** The chat works: the message goes into the queue. */
  waits: boolean;
}

/** Makes turns out of messages: each is on the page at once, and gone again when it can't be sent. */
export class NewTurns {
  readonly #options: NewTurnsOptions;
  /**
   * When what was sent last from each composer has reached its chat, or won't: messages arrive in the order in
   * which they were written.
   */
  readonly #last = new WeakMap<ComposerSession, Promise<void>>();

  constructor(options: NewTurnsOptions) {
    this.#options = options;
  }

  /** What the composer holds leaves it now; it comes back if it can't be sent. */
  async sendDraft(
    capture: ComposerCapture,
    message: Message,
    { waits }: SendOptions = { waits: false },
  ): Promise<void> {
    const { drafts, composer } = this.#options;
    const { session, clientMessageId: id } = capture;
    const outgoing = this.#outgoing({ session, message, id, waits });
    const files = composer.takeFiles(session, message.attachments);
    await drafts.move(() => {
      const sending = this.#send(outgoing, { ...message, files }, (isUncertain) =>
        this.#giveBack(capture, outgoing, isUncertain),
      );
      composer.complete(capture);
      return sending;
    });
  }

  /** Sends a text that isn't the user's, or that they have elsewhere; the composer stays as it is. */
  async sendBeside(message: Message, { waits }: SendOptions): Promise<void> {
    const { session } = this.#options.composer;
    await this.#send(this.#outgoing({ session, message, waits }), message, () => undefined);
  }

  #outgoing(
    options: Pick<Parameters<typeof outgoingMessage>[0], "session" | "message" | "id" | "waits">,
  ): Outgoing {
    const { chat, config, agent } = viewOf(options.session, this.#options);
    const { model, effort, executionMode } = chat ?? config;
    const choice = { agent, model, effort, ...(executionMode && { executionMode }) };
    return outgoingMessage({ ...options, choice });
  }

  /** The message is shown before this gives back anything. */
  async #send(
    outgoing: Outgoing,
    message: Letter,
    giveBack: (isUncertain: boolean) => void,
  ): Promise<void> {
    const endWork = this.#begin(outgoing);
    const settled = new Promise<void>((settle) => {
      this.#options.outbox.add(outgoing, (fate) => {
        endWork();
        settle();
        if (fate === "withdrawn") giveBack(false);
      });
    });
    if (!outgoing.waits) this.#scrollTo(outgoing);
    const sending = this.#bring(outgoing, message, giveBack);
    this.#last.set(outgoing.session, Promise.race([settled, sending]));
    await sending;
    endWork();
  }

  /** Never rejects. */
  async #bring(
    outgoing: Outgoing,
    message: Letter,
    giveBack: (isUncertain: boolean) => void,
  ): Promise<void> {
    const { state, chats, outbox, deliveries, waking } = this.#options;
    const { session } = outgoing;
    const isSameAccount = state.noteAccount();
    const earlier = this.#last.get(session);
    const { attachments, problem }: TakenFiles = (await message.files) ?? message;
    const areLate = attachments !== message.attachments;
    if (areLate && isSameAccount()) this.#addFiles(outgoing, attachments);
    await earlier;
    if (!isSameAccount() || !outbox.has(outgoing)) return;
    const isNew = session.selected === null;
    let chatId: string | undefined;
    try {
      if (problem) throw problem;
      chatId = await chats.ensureChat(
        { session },
        (id) => outbox.change(outgoing, { chatId: id }),
        { isForMessage: true },
      );
      // An earlier message has made it.
      if (outgoing.chatId !== chatId) outbox.change(outgoing, { chatId });
      const delivery = await deliveries.deliver(outgoing, { ...message, attachments });
      if (delivery === "arrived" || !isSameAccount()) return;
      if (delivery !== "withdrawn" && !delivery.isUncertain) {
        if (await waking.keep(chatId, { ...message, attachments }, delivery.error)) {
          outbox.remove(outgoing);
          return;
        }
        if (!isSameAccount()) return;
      }
      if (delivery !== "withdrawn") this.#fail(outgoing, delivery, giveBack);
      const mayHaveArrived = delivery !== "withdrawn" && delivery.isUncertain;
      if (isNew && !mayHaveArrived) this.#stage(outgoing, chatId);
    } catch (error) {
      if (isSameAccount()) this.#fail(outgoing, { error, isUncertain: false }, giveBack);
    }
  }

  /** They go wherever their message is by now. */
  #addFiles(outgoing: Outgoing, attachments: TakenFiles["attachments"]): void {
    const { composer, outbox } = this.#options;
    if (outbox.has(outgoing)) outbox.change(outgoing, withFiles(outgoing, attachments));
    else composer.giveBack(outgoing.session, { draft: "", attachments });
  }

  /** Makes room for the message, and keeps its composer busy until the returned function is called. */
  #begin(outgoing: Outgoing): () => void {
    const { composer, work, outbox } = this.#options;
    if (outgoing.waits) return () => undefined;
    const failed = outgoing.chatId && outbox.takeFailed(outgoing.chatId);
    if (failed) composer.keepAside(failed.draft);
    return work.begin(outgoing.session);
  }

  #scrollTo({ chatId = comingChatId }: Outgoing): void {
    const { state } = this.#options;
    const { followBottomRequest } = state.getSnapshot();
    const version = (followBottomRequest?.version ?? 0) + 1;
    state.commit({ notice: null, followBottomRequest: { chatId, version } });
  }

  #fail(
    outgoing: Outgoing,
    { error, isUncertain }: { error: unknown; isUncertain: boolean },
    giveBack: (isUncertain: boolean) => void,
  ): void {
    const { notices, drafts, outbox, waking } = this.#options;
    if (!outbox.has(outgoing)) return;
    drafts.move(() => {
      outbox.remove(outgoing);
      giveBack(isUncertain);
    });
    if (waking.tell(outgoing.chatId ?? "", error)) return;
    notices.notifyError(error, outgoing.waits ? undefined : "agent-error");
  }

  #giveBack(capture: ComposerCapture, outgoing: Outgoing, isUncertain: boolean): void {
    const { composer } = this.#options;
    const { session, draft, workflowMode, replyTarget } = capture;
    const [{ attachments = [] } = {}] = outgoing.turn.items;
    const isFree = !hasContent(session);
    // Together with other words it would be another message, and could arrive twice.
    if (isUncertain && !isFree) {
      composer.keepAside(outgoing.draft);
      return;
    }
    const files = attachments.filter((attachment) => !isPlaceholder(attachment));
    composer.giveBack(session, { draft, attachments: files });
    const { id, chatId } = outgoing;
    composer.change(session, {
      workflowMode: session.workflowMode ?? workflowMode,
      replyTarget: session.replyTarget ?? replyTarget,
      // The next attempt begins with the question what became of this one.
      ...(isUncertain && chatId && { clientMessageId: id, submissionChatId: chatId }),
    });
  }

  /** Nothing has come into the new chat: it waits for the next attempt. */
  #stage({ session }: Outgoing, chatId: string): void {
    const { composer, outbox } = this.#options;
    const isUnused = session.selected === chatId && !outbox.of(session);
    if (isUnused) composer.change(session, { selected: null, stagedChatId: chatId });
  }
}
