import type { Translate } from "@zundra/localization/strings";
import { countChangedFiles } from "@zundra/protocol/changed-files";
import { isChatActive } from "@zundra/protocol/chat-list";
import type { ChatAttachment } from "@zundra/protocol/records/attachment";
import type { ChatActionOptions } from "@zundra/protocol/records/chat-input";
import type { ChatRecord } from "@zundra/protocol/records/chat";
import { emptyRestorePlan, type RestorePlan } from "@zundra/protocol/records/restore-plan";
import type { TurnRecord } from "@zundra/protocol/records/turn";
import { isRecord } from "@zundra/protocol/values";
import type { Composer } from "../composer/composer.ts";
import { focusPrompt } from "../composer/focus-prompt.ts";
import type { ComposerWork } from "../composer-work.ts";
import { hasArrived } from "../has-arrived.ts";
import type { Notices } from "../notices.ts";
import type { Records } from "../records/records.ts";
import type { Deliveries } from "../sending/deliveries.ts";
import type { Outbox } from "../sending/outbox.ts";
import { type Outgoing, outgoingMessage } from "../sending/outgoing.ts";
import type { Refusals } from "../sending/refusals.ts";
import { turnRefusal } from "../sending/send-refusals.ts";
import type { SharedFolders } from "../cloud/shared-folders.ts";
import type { OpenChat, RestoreConflict } from "../snapshot.ts";
import type { WorkspaceApi } from "../workspace-api.ts";
import type { WorkspaceState } from "../workspace-state.ts";
import type { Drafts } from "../drafts/drafts.ts";
import type { Stops } from "./stops.ts";
import type { TakenBack } from "./taken-back.ts";
import { isEmptyMessage, type UserMessage, userMessageOf } from "./user-message.ts";

export interface ReplaysOptions {
  api: WorkspaceApi | undefined;
  state: WorkspaceState;
  translate: Translate;
  notices: Pick<Notices, "setNotice" | "notifyError" | "friendlyError">;
  records: Records;
  drafts: Drafts;
  composer: Composer;
  work: ComposerWork;
  outbox: Outbox;
  deliveries: Deliveries;
  refusals: Refusals;
  stops: Stops;
  takenBack: TakenBack;
  sharedFolders: Pick<SharedFolders, "settle">;
}

export interface ReplayOptions {
  /** What becomes of the files that the turns changed. */
  restoreFiles?: "none" | "smart" | "force";
  /** The user knows what goes, and has said what becomes of the files. */
  skipCheck?: boolean;
}

/** What is to be done with a turn and all that came after it. */
interface Replay extends Required<ReplayOptions> {
  kind: Exclude<RestoreConflict["kind"], "bridge">;
  chat: OpenChat;
  turn: TurnRecord;
  message: UserMessage;
}

interface RestoreResult {
  restoredFilesCount?: number;
  /** Their names: others have changed these files. */
  skippedFiles?: readonly string[];
}
type CutChat = ChatRecord & { restoreResult?: RestoreResult };

/** Cuts a chat back to before one of its turns, and sends a message in its place. */
export class Replays {
  readonly #options: ReplaysOptions;

  constructor(options: ReplaysOptions) {
    this.#options = options;
  }

  /** False keeps the editor and its text. */
  readonly editTurn = async (
    turnId: string,
    text: string,
    attachments: readonly ChatAttachment[] = [],
    { restoreFiles = "none", skipCheck = false }: ReplayOptions = {},
  ): Promise<boolean> => {
    const message = { text, attachments };
    const found = this.#find(turnId);
    if (!found || isEmptyMessage(message) || this.#isRefused()) return false;
    return this.#replace({ kind: "edit", ...found, message, restoreFiles, skipCheck });
  };

  readonly regenerateTurn = async (turnId: string, options: ReplayOptions = {}): Promise<void> => {
    const found = this.#find(turnId);
    const message = found && userMessageOf(found.turn);
    if (!message || isEmptyMessage(message)) return;
    if (this.#isRefused(message)) return;
    const { restoreFiles = usualMode(found), skipCheck = false } = options;
    await this.#replace({ kind: "regenerate", ...found, message, restoreFiles, skipCheck });
  };

  /** Takes back the turn and all after it; its message is in the composer again. */
  readonly restoreTurn = async (turnId: string, options: ReplayOptions = {}): Promise<boolean> => {
    const { api, translate, notices, composer, takenBack } = this.#options;
    const { session } = composer;
    const found = this.#find(turnId);
    if (!found) return false;
    if (!api) {
      notices.setNotice(translate("common.previewOnly"));
      return false;
    }
    const message = userMessageOf(found.turn);
    const { restoreFiles = usualMode(found), skipCheck = false } = options;
    const restored = await this.#work(async () => {
      const replay = { kind: "restore", ...found, message, restoreFiles, skipCheck } as const;
      if (this.#dropFailed(replay)) {
        composer.giveBack(session, { draft: message.text, attachments: message.attachments });
      } else {
        if (await this.#isAsked(replay)) return false;
        const cut = () => this.#cut(replay);
        const done = await takenBack.take({ session, id: found.turn.id, message }, cut);
        if (done && !done.wayBack) this.#tellRestored(done.restoreResult);
        else await this.#options.records.read(found.chat.id);
      }
      if (!isEmptyMessage(message) && composer.isCurrent({ session })) focusPrompt();
      return true;
    });
    return restored ?? false;
  };

  /** Where nothing leads back, and so nothing else tells of it. */
  #tellRestored({ restoredFilesCount: count = 0, skippedFiles = [] }: RestoreResult = {}): void {
    const { translate, notices } = this.#options;
    const parts = [
      count > 0 && translate("turn.restoreSuccess", { count }),
      skippedFiles.length > 0 && `${translate("question.skipped")}: ${skippedFiles.join(", ")}`,
    ].filter((part) => part !== false);
    if (parts.length > 0) notices.setNotice(parts.join(" · "));
  }

  /** Takes back the turn and all after it, but nothing that they did. False when it can't be done. */
  readonly rewindTo = async (turnId: string): Promise<boolean> => {
    const found = this.#find(turnId);
    if (!found) return false;
    const message = userMessageOf(found.turn);
    const mode = { restoreFiles: "none", skipCheck: true } as const;
    const isDone = await this.#work(async () => {
      const replay = { kind: "restore", ...found, message, ...mode } as const;
      if (!this.#dropFailed(replay)) await this.#cut(replay);
      return true;
    });
    return isDone ?? false;
  };

  /** Brings back what the last step back has taken, or takes it again. An answer that is under way is stopped. */
  readonly bringBack = async (direction: "undo" | "redo"): Promise<void> => {
    const { api, state, records } = this.#options;
    const { chat } = state.getSnapshot();
    if (!chat?.wayBack) return;
    await this.#work(async () => {
      const answer = await api?.chats?.action?.(chat.id, direction);
      // What was told before it is older, also of the answer that was stopped.
      if (isRecord(answer)) records.receive(answer as ChatRecord, records.revision);
    });
  };

  readonly resolveRestoreConflict = async (
    choice: "cancel" | "smart" | "force" | "none",
  ): Promise<boolean> => {
    const { state, sharedFolders } = this.#options;
    const { restoreConflict } = state.getSnapshot();
    state.commit({ restoreConflict: null });
    if (!restoreConflict || choice === "cancel") return false;
    const { kind, turnId, text = "", attachments } = restoreConflict;
    if (kind === "bridge") {
      return sharedFolders.settle(restoreConflict, choice === "force" ? "cloud" : "local");
    }
    const options = { restoreFiles: choice, skipCheck: true };
    if (kind === "edit") return this.editTurn(turnId, text, attachments, options);
    if (kind === "restore") return this.restoreTurn(turnId, options);
    await this.regenerateTurn(turnId, options);
    return true;
  };

  #find(turnId: string): Pick<Replay, "chat" | "turn"> | undefined {
    const { chat, busy } = this.#options.state.getSnapshot();
    const turn = chat?.turns.find(({ id }) => id === turnId);
    return chat && turn && !isChatActive(chat) && !busy ? { chat, turn } : undefined;
  }

  /** `message`: goes into the composer when the user first has to find somebody who pays. */
  #isRefused(message?: UserMessage): boolean {
    const { api, state, translate, notices, composer, refusals } = this.#options;
    if (!api) {
      notices.setNotice(translate("common.previewOnly"));
      return true;
    }
    const refusal = turnRefusal(state.getSnapshot());
    if (!refusal) return false;
    if (message && refusal.opens === "access") {
      composer.editUserMessage(message.text, message.attachments);
    }
    refusals.tell(refusal, turnRefusal);
    return true;
  }

  /** Keeps the composer busy meanwhile. A failure is told, and gives nothing. */
  async #work<Result>(work: (endWork: () => void) => Promise<Result>): Promise<Result | undefined> {
    const { state, notices, composer, work: works } = this.#options;
    const isSameAccount = state.noteAccount();
    const endWork = works.begin(composer.session);
    state.commit({ notice: null, restoreConflict: null });
    try {
      return await work(endWork);
    } catch (error) {
      if (isSameAccount()) notices.notifyError(error, "agent-error");
      return undefined;
    } finally {
      endWork();
    }
  }

  /** True when the message has become a turn. */
  async #replace(replay: Replay): Promise<boolean> {
    const { state, drafts, composer, outbox, deliveries } = this.#options;
    const { chat, turn, message } = replay;
    const { agent = "zundra", model, effort, executionMode } = chat;
    const choice = { agent, ...(model && { model }), ...(effort && { effort }), executionMode };
    const { session } = composer;
    const isSameAccount = state.noteAccount();
    const replaced = await this.#work(async (endWork) => {
      const isCut = this.#dropFailed(replay);
      if (!isCut && (await this.#isAsked(replay))) return false;
      const outgoing = outgoingMessage({ session, message, choice, replaces: turn.id });
      outbox.add(outgoing, (fate) => {
        endWork();
        if (fate === "arrived") return;
        composer.giveBack(session, { draft: message.text, attachments: message.attachments });
      });
      try {
        if (!isCut) {
          await drafts.persistAtOnce();
          await this.#cut(replay);
        }
      } catch (error) {
        const isThere = await hasArrived(this.#options.api, chat.id, turn.id);
        if (!isSameAccount()) throw error;
        if (isThere !== false) {
          outbox.remove(outgoing);
          // The editor may be gone with the turn.
          if (isThere === undefined) composer.keepAside(outgoing.draft);
          throw error;
        }
        await this.#options.records.read(chat.id).catch(() => undefined);
      }
      const delivery = await deliveries.deliver(outgoing, message);
      if (typeof delivery === "object") this.#fail(outgoing, delivery.error);
      return delivery === "arrived";
    });
    return replaced ?? false;
  }

  /**
   * A message that couldn't be sent after its chat had been cut back stands there as a failed turn. Whatever comes
   * next takes its place; true when it is what the user means, so that nothing is left to cut.
   */
  #dropFailed({ chat, turn }: Pick<Replay, "chat" | "turn">): boolean {
    const { composer, outbox } = this.#options;
    const failed = outbox.takeFailed(chat.id);
    if (!failed) return false;
    const isMeant = failed.turn.id === turn.id;
    if (!isMeant) composer.keepAside(failed.draft);
    return isMeant;
  }

  /**
   * The one question before anything goes: only if later messages would go, too, or if it isn't sure whose work a file
   * is. The user's answer begins anew.
   */
  async #isAsked(replay: Replay): Promise<boolean> {
    const { state, stops, composer } = this.#options;
    const { kind, chat, turn, message, restoreFiles, skipCheck } = replay;
    if (skipCheck) return false;
    const { session } = composer;
    const laterMessages = countLaterMessages(chat, turn);
    let plan = emptyRestorePlan(chat.id, turn.id);
    if (restoreFiles === "smart" && countChangedFiles(chat.turns, turn.id) > 0) {
      await stops.ended(chat.id);
      plan = ((await this.#fork(replay, { restoreFiles: "check" })) as RestorePlan | null) ?? plan;
    }
    if (laterMessages === 0 && !plan.hasConflicts) return false;
    if (composer.isCurrent({ session })) {
      const restoreConflict = { plan, kind, turnId: turn.id, laterMessages, ...message };
      state.commit({ restoreConflict });
    }
    return true;
  }

  async #cut(replay: Replay): Promise<Pick<CutChat, "restoreResult" | "wayBack">> {
    const { records, stops } = this.#options;
    const { chat, restoreFiles } = replay;
    await stops.ended(chat.id);
    const askedAt = records.revision;
    const answer = await this.#fork(replay, restoreFiles === "none" ? {} : { restoreFiles });
    if (!isRecord(answer) || answer.id !== chat.id) return {};
    const { restoreResult, ...cut } = answer as CutChat;
    records.receive(cut, askedAt);
    return { restoreResult, wayBack: cut.wayBack };
  }

  #fork({ chat, turn }: Replay, options: ChatActionOptions): Promise<unknown> {
    const action = this.#options.api?.chats?.action;
    if (!action) throw new Error("This chat can't be changed here.");
    const place = { turnId: turn.id, before: true, inPlace: true };
    return action(chat.id, "fork", { ...place, ...options });
  }

  /** The chat has been cut back: the message stays where it was to be, so that it can be sent again. */
  #fail(outgoing: Outgoing, error: unknown): void {
    const { notices, outbox } = this.#options;
    if (!outbox.has(outgoing)) return;
    const turn: TurnRecord = {
      ...outgoing.turn,
      status: "failed",
      completedAt: new Date().toISOString(),
      error: notices.friendlyError(error),
    };
    outbox.change(outgoing, { turn });
  }
}

const countLaterMessages = ({ turns }: OpenChat, { id }: TurnRecord): number =>
  turns
    .slice(turns.findIndex((turn) => turn.id === id) + 1)
    .filter((turn) => !isEmptyMessage(userMessageOf(turn))).length;

/** Undoing turns undoes what they did to files, as the buttons say. */
const usualMode = ({ chat, turn }: Pick<Replay, "chat" | "turn">) =>
  countChangedFiles(chat.turns, turn.id) > 0 ? "smart" : "none";
