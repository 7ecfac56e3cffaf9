import { isTurnChangedError } from "../../facts/errors/error-markers.ts";
import type { Notices } from "../notices.ts";
import type { Records } from "../records/records.ts";
import type { WorkspaceApi } from "../workspace-api.ts";
import type { WorkspaceState } from "../workspace-state.ts";
import type { Stops } from "./stops.ts";

/** When the end of a stopped turn should have been told, in milliseconds. */
const lookAgainAfter = 4000;

export interface InterruptsOptions {
  api: WorkspaceApi | undefined;
  state: WorkspaceState;
  notices: Pick<Notices, "notifyError">;
  records: Records;
  stops: Stops;
}

/** Ends the turns that the user stops. */
export class Interrupts {
  readonly #options: InterruptsOptions;
  readonly #timers = new Set<ReturnType<typeof setTimeout>>();

  constructor(options: InterruptsOptions) {
    this.#options = options;
  }

  /** Shows the chat as stopped at once. Never rejects: a stop that fails is told, and the turn shown again. */
  readonly interrupt = async (chatId: string): Promise<void> => {
    const { api, state, notices, stops } = this.#options;
    if (!api?.chats?.interrupt) return;
    const isSameAccount = state.noteAccount();
    stops.begin(chatId);
    try {
      await api.chats.interrupt(chatId);
      if (isSameAccount() && stops.has(chatId)) this.#lookAgain(chatId);
    } catch (error) {
      if (!isSameAccount()) return;
      stops.end(chatId);
      if (isTurnChangedError(error)) await this.#read(chatId);
      else notices.notifyError(error);
    }
  };

  stop(): void {
    for (const timer of this.#timers) clearTimeout(timer);
    this.#timers.clear();
  }

  #lookAgain(chatId: string): void {
    const timer = setTimeout(() => {
      this.#timers.delete(timer);
      void this.#makeSure(chatId);
    }, lookAgainAfter);
    this.#timers.add(timer);
  }

  /** A stop that came just before its turn began had nothing to stop yet. */
  async #makeSure(chatId: string): Promise<void> {
    const { state, stops } = this.#options;
    const isSameAccount = state.noteAccount();
    if (stops.has(chatId)) await this.#read(chatId);
    if (isSameAccount() && stops.has(chatId)) await this.interrupt(chatId);
  }

  async #read(chatId: string): Promise<void> {
    const { records, stops } = this.#options;
    await records.read(chatId).catch(() => undefined);
    stops.check(chatId);
  }
}
