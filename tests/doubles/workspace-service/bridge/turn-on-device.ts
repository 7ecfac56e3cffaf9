import type { SessionTurn, TurnSubmission } from "@zundra/protocol/session";
import type { Account } from "../accounts/account.ts";
import type { Chat } from "../chats/chat.ts";
import type { Bridge } from "./bridge.ts";
import type { TurnEvent } from "./device-messages.ts";
import type { DeviceTurn } from "./device-turn.ts";

/** What the cloud keeps of a chat that lives on a device: messages and receipts. */
const keptTypes = ["userMessage", "peerMessage", "approvalReceipt", "answeredQuestion"];

/** Who pays for agents that have accounts of their own. */
const nativeSources: Partial<Record<string, string>> = {
  codex: "codex-account",
  claude: "claude-account",
};

/** The files that the turn works on: those of the device, or the cloud's through tools. */
function placeOf(account: Account, { channel }: Bridge, chat: Chat, turnId: string) {
  const { storageMode, workspaceId } = chat.summary;
  if (storageMode === "local") return { workspaceId };
  const kind = "sandbox/workspace-tools";
  const workspaceTools = account.world.grants.give({ account, chat, turnId, kind });
  return { workspaceId, execution: "cloud", deviceWorkspaceId: channel, workspaceTools };
}

/** A turn of a cloud chat that is worked on by one of the account's devices. */
export class TurnOnDevice {
  readonly #account: Account;
  readonly #bridge: Bridge;
  readonly #chat: Chat;
  readonly #turnId: string;
  readonly #turn: DeviceTurn;
  #said: string | undefined;

  constructor(
    account: Account,
    bridge: Bridge,
    chat: Chat,
    { id: turnId, agent, model, effort, permission, executionMode }: SessionTurn,
    { text, attachmentIds, localAttachments = [], readOnly, workflowKind }: TurnSubmission,
  ) {
    this.#account = account;
    this.#bridge = bridge;
    this.#chat = chat;
    this.#turnId = turnId;
    const earlier = chat.document.turns.filter(({ id }) => id !== turnId);
    const message = {
      chatId: chat.id,
      turnId,
      ...placeOf(account, bridge, chat, turnId),
      billingSource: nativeSources[agent] ?? account.billingSource,
      selection: { agent, model, effort, permission, executionMode },
      proxy: account.world.grants.give({ account, chat, turnId, kind: "desktop/turn" }),
      preferences: account.preferences,
      extensions: [],
      additionalTools: [],
      attachments: attachmentIds.map((id) => account.attachments.forDevice(chat, id)),
      localAttachments,
      history: earlier.flatMap(({ items }) => items),
      prompt: text,
      ...(readOnly && { readOnly }),
      ...(workflowKind && { workflowKind }),
    };
    this.#turn = bridge.startTurn("bridge.turn.start", message, (event) => this.#hear(event));
  }

  cancel(): void {
    if (this.#isAtWork) this.#bridge.cancelTurn(this.#turn.requestId, this.#turnId);
  }

  /** The device has gone in mid-turn. */
  lose(bridge: Bridge): void {
    if (bridge !== this.#bridge || !this.#isAtWork) return;
    const midTurnDeviceDisconnected = true;
    const { chats } = this.#account;
    chats.end(this.#chat.id, "failed", "device_offline", { midTurnDeviceDisconnected });
  }

  get #isAtWork(): boolean {
    return this.#chat.running?.id === this.#turnId;
  }

  #hear(event: TurnEvent): void {
    if (!this.#isAtWork) return;
    const { chats } = this.#account;
    const { id, summary } = this.#chat;
    const keepsAll = summary.storageMode !== "local";
    if (event.kind === "delta" && keepsAll) this.#say(event.text);
    if (event.kind === "item") {
      const { type } = event.item;
      if (type === "desktopRequest") this.#ask(event.item);
      else if (keepsAll || keptTypes.includes(type)) chats.item(id, event.item);
    }
    if (event.kind === "done") chats.end(id);
    if (event.kind === "error") chats.end(id, "failed", event.code);
  }

  #say(text: string): void {
    const { chats } = this.#account;
    this.#said ??= chats.item(this.#chat.id, { type: "agentMessage", text: "" }).id;
    chats.grow(this.#chat.id, { id: this.#said }, text);
  }

  /** The device's agent wants to know something of the user. */
  #ask({ request }: Record<string, unknown>): void {
    const { id, method, params } = request as { id: string; method: string; params: object };
    this.#account.chats.ask(this.#chat.id, method, { ...params }, (answer) => {
      const payload = { id, answer };
      const place = { chatId: this.#chat.id, turnId: this.#turn.requestId };
      const control = { executionRequestId: this.#turn.requestId, action: "answer", payload };
      // A device that has gone by now has ended the turn already.
      this.#bridge.request("bridge.turn.control", control, place).catch(() => {});
    });
  }
}
