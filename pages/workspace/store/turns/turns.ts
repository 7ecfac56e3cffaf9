import type { QueuedMessage } from "@zundra/protocol/records/queue";
import type { ChatList } from "../chat-list/chat-list.ts";
import { focusPrompt } from "../composer/focus-prompt.ts";
import { Interrupts } from "./interrupts.ts";
import { Replays, type ReplaysOptions } from "./replays.ts";
import { TakenBack } from "./taken-back.ts";
import { TurnMarks } from "./turn-marks.ts";

export interface TurnsOptions extends Omit<ReplaysOptions, "takenBack"> {
  chatList: ChatList;
}

/** Stopping, editing, repeating and marking turns. */
export class Turns {
  readonly #options: TurnsOptions;
  readonly #interrupts: Interrupts;
  readonly #marks: TurnMarks;
  readonly #takenBack: TakenBack;

  readonly editTurn: Replays["editTurn"];
  readonly restoreTurn: Replays["restoreTurn"];
  readonly regenerateTurn: Replays["regenerateTurn"];
  readonly rewindTo: Replays["rewindTo"];
  readonly bringBack: Replays["bringBack"];
  readonly resolveRestoreConflict: Replays["resolveRestoreConflict"];

  readonly reactTurn: TurnMarks["reactTurn"];
  readonly rateTurn: TurnMarks["rateTurn"];
  readonly bookmarkTurn: TurnMarks["bookmarkTurn"];
  readonly pinTurn: TurnMarks["pinTurn"];

  constructor(options: TurnsOptions) {
    this.#options = options;
    this.#interrupts = new Interrupts(options);
    const takenBack = (this.#takenBack = new TakenBack(options));
    const replays = new Replays({ ...options, takenBack });
    this.editTurn = replays.editTurn;
    this.restoreTurn = replays.restoreTurn;
    this.regenerateTurn = replays.regenerateTurn;
    this.rewindTo = replays.rewindTo;
    this.bringBack = replays.bringBack;
    this.resolveRestoreConflict = replays.resolveRestoreConflict;
    const marks = (this.#marks = new TurnMarks(options));
    this.reactTurn = marks.reactTurn;
    this.rateTurn = marks.rateTurn;
    this.bookmarkTurn = marks.bookmarkTurn;
    this.pinTurn = marks.pinTurn;
  }

  /** A message that hasn't left yet comes back into the composer. */
  readonly stopCurrent = async (): Promise<void> => {
    const { state, composer, outbox } = this.#options;
    const { selected } = state.getSnapshot();
    const isWithdrawn = outbox.withdraw(composer.session);
    if (!isWithdrawn && selected !== null) await this.#interrupts.interrupt(selected);
  };

  /** Takes a waiting message back into the composer; `remove` takes it out of where it waits. */
  readonly editQueuedMessage = async (
    message: QueuedMessage,
    remove: ((id: string) => Promise<unknown>) | undefined = this.#options.api?.messageQueue
      ?.remove,
  ): Promise<void> => {
    const { state, notices, composer, outbox } = this.#options;
    // One that is on its way there can't be taken back yet.
    if (!remove || outbox.has(message)) return;
    const { session } = composer;
    const { id, text, displayText = text, attachments } = message;
    const isSameAccount = state.noteAccount();
    try {
      const taken = { session, id, message: { text: displayText, attachments } };
      await this.#takenBack.take(taken, () => remove(id));
      if (isSameAccount() && composer.isCurrent({ session })) focusPrompt();
    } catch (error) {
      if (isSameAccount()) notices.notifyError(error);
    }
  };

  stop(): void {
    this.#interrupts.stop();
  }

  forgetAccount(): void {
    this.#interrupts.stop();
    this.#marks.forgetAccount();
    this.#takenBack.forgetAccount();
  }
}
