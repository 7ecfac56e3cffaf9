import type { BridgeDesktopTurnStart } from "@zundra/protocol/bridge";
import type { ChatAttachment } from "@zundra/protocol/records/attachment";
import { emptyRestorePlan } from "@zundra/protocol/records/restore-plan";
import type { TurnRecord } from "@zundra/protocol/records/turn";
import { inBackground } from "../../in-background.ts";
import type { ChatPlace } from "../../workbench/chat-place.ts";
import { BridgeError } from "../context.ts";
import type { ChangeMade, FolderChange, LocalTurns, TurnCallbacks } from "../services.ts";
import { isShown, recordCommand, recordFileChange } from "./change-records.ts";
import { removeChatFolders } from "./chat-folders.ts";
import { controlTurn, payloadOf, type TurnOrder } from "./control-turn.ts";
import { DeviceChat, type DeviceChatOptions, newCopy } from "./device-chat.ts";
import { runTurn, type TurnSetting } from "./run-turn.ts";

export interface LocalTurnsOptions extends DeviceChatOptions {
  blobHostSuffix: string;
  /** Others had the same files, and must have ended. */
  earlier?: Promise<void>;
  /** Where the files of this computer are that a message carries. */
  localFiles: (start: BridgeDesktopTurnStart) => readonly ChatAttachment[];
  createInference?: TurnSetting["createInference"];
  /** A turn of the cloud has gone on here. */
  told: (chatId: string, turnId: string, turn: TurnRecord) => void;
}

/**
 * Works on turns that belong to chats of the cloud: each chat has a copy here, in a workbench of its own, with the
 * agents of this computer.
 */
export class DesktopLocalTurns implements LocalTurns {
  readonly #options: LocalTurnsOptions;
  /** By the cloud's ids. */
  readonly #chats = new Map<string, DeviceChat>();
  /** Those in which a turn is being worked on. */
  readonly #running = new Map<string, { ended: Promise<unknown>; signal: AbortSignal }>();
  /** A chat may be wanted again while it is being put away. */
  readonly #closing = new Map<string, Promise<void>>();
  #isClosed = false;

  constructor(options: LocalTurnsOptions) {
    this.#options = options;
  }

  /** Whether anything goes on in the chats here. */
  get busy(): boolean {
    return [...this.#chats.values()].some((chat) => chat.isBusy);
  }

  async run(
    start: BridgeDesktopTurnStart,
    folder: string,
    callbacks: TurnCallbacks,
    signal: AbortSignal,
  ): Promise<{ text: string }> {
    const { chatId, turnId } = start;
    const before = this.#running.get(chatId);
    // One that was stopped there may take a moment to end here.
    if (before && !before.signal.aborted) throw new BridgeError("desktop_turn_busy");
    if (!this.#isOpen) throw new BridgeError("desktop_device_offline");
    const { uid, blobHostSuffix, localFiles, createInference, told, clock } = this.#options;
    const work = async () => {
      await before?.ended;
      return runTurn({
        chat: await this.#chat(chatId),
        start,
        folder,
        callbacks,
        signal,
        owner: { uid, blobHostSuffix },
        localFiles,
        createInference,
        told: (turn) => told(chatId, turnId, asCloudTurn(turn, turnId)),
        clock,
      });
    };
    const result = work();
    const running = { ended: result.catch(() => undefined), signal };
    this.#running.set(chatId, running);
    try {
      return await result;
    } finally {
      if (this.#running.get(chatId) === running) this.#running.delete(chatId);
    }
  }

  async control(
    chatId: string,
    turnId: string,
    action: string,
    payload: unknown,
  ): Promise<unknown> {
    const order: TurnOrder = { chatId, turnId, action, payload: payloadOf(payload) };
    const chat = await this.#known(chatId);
    if (!chat && action === "rollback") return emptyRestorePlan(order.chatId, order.turnId);
    if (!chat && action === "checkpoint") return { accepted: true };
    if (!chat) throw new BridgeError("scope");
    return controlTurn(chat, order);
  }

  notice(chatId: string, turnId: string): void {
    const chat = this.#chats.get(chatId);
    if (chat?.turn?.turnId === turnId) chat.notice();
  }

  readonly fileChange = async (change: FolderChange & { path: string }): Promise<ChangeMade> =>
    this.#record(change, (chat, turnId) =>
      recordFileChange(chat, turnId, change.root, change.path),
    );

  readonly command = async (change: FolderChange): Promise<ChangeMade> =>
    this.#record(change, (chat, turnId) => recordCommand(chat, turnId, change.root));

  /** What this computer knows of a turn of the cloud; nothing of one that ran elsewhere. */
  async snapshot(chatId: string, turnId: string): Promise<TurnRecord | undefined> {
    const chat = await this.#known(chatId);
    const turn = await chat?.turnFor(turnId);
    return turn && structuredClone(asCloudTurn(turn, turnId));
  }

  /** The further folders in which the chat may work here. */
  async localState(chatId: string): Promise<{ additionalDirectories: string[] } | undefined> {
    const { summary } = (await this.#known(chatId)) ?? {};
    return summary && { additionalDirectories: [...(summary.additionalDirectories ?? [])] };
  }

  /** The copy of the chat. One that works in a mounted folder gets it now, if it has none. */
  async copyOf(chatId: string, folder: string | undefined): Promise<ChatPlace | undefined> {
    const chat = folder === undefined ? await this.#known(chatId) : await this.#chat(chatId);
    if (folder !== undefined) await chat?.open({ ...newCopy, cwd: folder });
    return chat?.summary && { workbench: chat.workbench, chatId: chat.id };
  }

  /** Ends the turns for which the Google account pays that is connected here. */
  async stopSubscription(): Promise<void> {
    const paid = [...this.#chats.values()].filter(
      ({ turn }) => turn?.billingSource === "google-subscription",
    );
    await Promise.allSettled(paid.map(({ workbench }) => workbench.ending.stop()));
  }

  /** The chat is gone from the cloud, and so is its copy. */
  async forget(chatId: string): Promise<void> {
    // Its agent may still do something for it, also when nobody has used the copy for long.
    const chat = await this.#known(chatId).catch(() => undefined);
    await this.#putAway(chatId, async () => {
      await chat?.forget();
      await removeChatFolders(this.#options, chatId);
    });
  }

  /** Ends everything that runs here for the account. */
  async close(): Promise<void> {
    this.#isClosed = true;
    const chats = [...this.#chats.values()];
    this.#chats.clear();
    await Promise.allSettled([...chats.map((chat) => chat.close()), ...this.#closing.values()]);
    await Promise.all([...this.#running.values()].map(({ ended }) => ended));
  }

  get #isOpen(): boolean {
    return !this.#isClosed && this.#options.authorize();
  }

  async #record(
    { chatId, turnId }: FolderChange,
    record: (chat: DeviceChat, turnId: string) => Promise<ChangeMade>,
  ): Promise<ChangeMade> {
    if (turnId === undefined || !this.#isOpen) return async () => {};
    return record(await this.#chat(chatId), turnId);
  }

  /** The copy of a chat that has one. */
  async #known(chatId: string): Promise<DeviceChat | undefined> {
    if (!this.#isOpen) throw new BridgeError("scope");
    const isThere = this.#chats.has(chatId) || DeviceChat.exists(this.#options, chatId);
    return isThere ? this.#chat(chatId) : undefined;
  }

  async #chat(chatId: string): Promise<DeviceChat> {
    await this.#options.earlier;
    await this.#closing.get(chatId);
    if (!this.#isOpen) throw new BridgeError("desktop_device_offline");
    const chat =
      this.#chats.get(chatId) ??
      new DeviceChat(chatId, this.#options, () => inBackground(this.#putAway(chatId)));
    this.#chats.set(chatId, chat);
    chat.rest();
    return chat;
  }

  /** Whoever wants the chat meanwhile waits for it. */
  #putAway(chatId: string, more = async () => {}): Promise<void> {
    const chat = this.#chats.get(chatId);
    this.#chats.delete(chatId);
    const before = this.#closing.get(chatId);
    const work = async () => {
      await before;
      await chat?.close();
      await more();
    };
    const closing = work().finally(() => {
      if (this.#closing.get(chatId) === closing) this.#closing.delete(chatId);
    });
    this.#closing.set(chatId, closing);
    return closing;
  }
}

/** Pages know the turn by the cloud's name. */
const asCloudTurn = (turn: TurnRecord, id: string): TurnRecord => ({
  ...turn,
  id,
  items: turn.items.filter(isShown),
});
