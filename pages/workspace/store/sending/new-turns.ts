import type { Chats } from "../chats/chats.ts";
import type { ComposerCapture } from "../composer/composer-session.ts";
import type { Composer } from "../composer/composer.ts";
import type { ComposerWork } from "../composer-work.ts";
import { hasContent } from "../drafts/draft-keys.ts";
import type { Notices } from "../notices.ts";
import type { WorkspaceState } from "../workspace-state.ts";
import type { Deliveries } from "./deliveries.ts";
import type { Outbox } from "./outbox.ts";
import { comingChatId, type Message, type Outgoing, outgoingMessage } from "./outgoing.ts";

export interface NewTurnsOptions {
  state: WorkspaceState;
  notices: Pick<Notices, "notifyError">;
  composer: Composer;
  work: ComposerWork;
  chats: Pick<Chats, "ensureChat">;
  outbox: Outbox;
  deliveries: Deliveries;
}

/** Makes turns out of messages: each is on the page at once, and gone again when it can't be sent. */
export class NewTurns {
  readonly #options: NewTurnsOptions;

  constructor(options: NewTurnsOptions) {
    this.#options = options;
  }

  /** What the composer holds leaves it now; it comes back if it can't be sent. */
  async sendDraft(capture: ComposerCapture, message: Message): Promise<void> {
    const outgoing = this.#outgoing(message, capture.clientMessageId);
    const sending = this.#send(outgoing, message, (isUncertain) =>
      this.#giveBack(capture, outgoing, isUncertain),
    );
    this.#options.composer.complete(capture);
    await sending;
  }

  /** Sends a text that isn't the user's, or that they have elsewhere; the composer stays as it is. */
  async sendBeside(message: Message): Promise<void> {
    await this.#send(this.#outgoing(message), message, () => undefined);
  }

  #outgoing(message: Message, id?: string): Outgoing {
    const { state, composer } = this.#options;
    const { chat, config, agent } = state.getSnapshot();
    const { model, effort, executionMode } = chat ?? config;
    const choice = { agent, model, effort, ...(executionMode && { executionMode }) };
    return outgoingMessage({ session: composer.session, message, choice, id });
  }

  /** The message is shown before this gives back anything. */
  async #send(
    outgoing: Outgoing,
    message: Message,
    giveBack: (isUncertain: boolean) => void,
  ): Promise<void> {
    const { state, chats, outbox, deliveries } = this.#options;
    const { session } = outgoing;
    const isNew = session.selected === null;
    const isSameAccount = state.noteAccount();
    const endWork = this.#begin(outgoing, () => giveBack(false));
    let chatId: string | undefined;
    try {
      chatId = await chats.ensureChat({ session }, (id) => outbox.change(outgoing, { chatId: id }));
      const delivery = await deliveries.deliver(outgoing, message);
      if (delivery === "arrived" || !isSameAccount()) return;
      if (delivery !== "withdrawn") this.#fail(outgoing, delivery, giveBack);
      const mayHaveArrived = delivery !== "withdrawn" && delivery.isUncertain;
      if (isNew && !mayHaveArrived) this.#stage(outgoing, chatId);
    } catch (error) {
      if (isSameAccount()) this.#fail(outgoing, { error, isUncertain: false }, giveBack);
    } finally {
      endWork();
    }
  }

  /** Shows the message and keeps its composer busy until it has arrived, or the returned function is called. */
  #begin(outgoing: Outgoing, onWithdrawn: () => void): () => void {
    const { state, composer, work, outbox } = this.#options;
    const failed = outgoing.chatId && outbox.takeFailed(outgoing.chatId);
    if (failed) composer.keepAside(failed.draft);
    const endWork = work.begin(outgoing.session);
    outbox.add(outgoing, (fate) => {
      endWork();
      if (fate === "withdrawn") onWithdrawn();
    });
    const { followBottomRequest } = state.getSnapshot();
    const { chatId = comingChatId } = outgoing;
    const version = (followBottomRequest?.version ?? 0) + 1;
    state.commit({ notice: null, followBottomRequest: { chatId, version } });
    return endWork;
  }

  #fail(
    outgoing: Outgoing,
    { error, isUncertain }: { error: unknown; isUncertain: boolean },
    giveBack: (isUncertain: boolean) => void,
  ): void {
    const { notices, outbox } = this.#options;
    if (!outbox.has(outgoing)) return;
    outbox.remove(outgoing);
    giveBack(isUncertain);
    notices.notifyError(error, "agent-error");
  }

  #giveBack(capture: ComposerCapture, outgoing: Outgoing, isUncertain: boolean): void {
    const { composer } = this.#options;
    const { session, draft, attachments, workflowMode, replyTarget } = capture;
    const isFree = !hasContent(session);
    // Together with other words it would be another message, and could arrive twice.
    if (isUncertain && !isFree) {
      composer.keepAside(outgoing.draft);
      return;
    }
    composer.giveBack(session, { draft, attachments });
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
