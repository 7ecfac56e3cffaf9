import type { SessionTurn, TurnSubmission } from "@zundra/protocol/session";
import type { Account } from "../accounts/account.ts";
import type { Chat } from "../chats/chat.ts";
import { Refusal } from "../transport/refusal.ts";
import type { Bridge } from "./bridge.ts";
import type { TurnEvent } from "./device-messages.ts";
import { projectToolNames } from "../internal/workspace-tools.ts";
import type { DeviceTurn } from "./device-turn.ts";

/** Who pays for agents that have accounts of their own. */
const nativeSources: Partial<Record<string, string>> = {
  codex: "codex-account",
  claude: "claude-account",
};

/** The files that the turn works on: those of the device, or the cloud's through tools. */
function placeOf(account: Account, { channel }: Bridge, chat: Chat, turnId: string) {
  const { storageMode, workspaceId } = chat.summary;
  if (storageMode === "local") return { workspaceId, additionalTools: [] };
  const kind = "sandbox/workspace-tools";
  const workspaceTools = account.world.grants.give({ account, chat, turnId, kind });
  const place = { workspaceId, execution: "cloud", deviceWorkspaceId: channel, workspaceTools };
  const additionalTools = projectToolNames.map((name) => ({
    name: `workspace_${name}`,
    description: "Works on the project in the cloud.",
    inputSchema: { type: "object" },
  }));
  return { ...place, additionalTools };
}

/** A turn of a cloud chat that is worked on by one of the account's devices. */
export class TurnOnDevice {
  readonly #account: Account;
  readonly #bridge: Bridge;
  readonly #chat: Chat;
  readonly #turnId: string;
  readonly #turn: DeviceTurn;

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
      extensions: [...account.extensions.snapshots.values()].flat(),
      attachments: attachmentIds.map((id) => account.attachments.forDevice(chat.id, id)),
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

  steer(text: string): void {
    if (!this.#isAtWork) return;
    if (!this.#bridge.description.capabilities.includes("turn-steering-v1")) {
      throw new Refusal(409, "steering_unavailable");
    }
    this.#control("steer", { text });
  }

  /** The device has gone in mid-turn. */
  lose(bridge: Bridge): void {
    if (bridge !== this.#bridge || !this.#isAtWork) return;
    const midTurnDeviceDisconnected = true;
    const { chats } = this.#account;
    chats.end(this.#chat.id, "failed", "device_offline", { midTurnDeviceDisconnected });
  }

  get #isAtWork(): boolean {
    const isThere = this.#account.chats.list.find(this.#chat.id) === this.#chat;
    return isThere && this.#chat.running?.id === this.#turnId;
  }

  #hear(event: TurnEvent): void {
    if (!this.#isAtWork) return;
    const { chats } = this.#account;
    const { id, running } = this.#chat;
    if (event.kind === "item") {
      if (event.item.type === "desktopRequest") this.#ask(event.item);
      else chats.item(id, event.item);
    }
    if (event.kind === "done") {
      const isSaid = running?.items.some(({ type }) => type === "agentMessage");
      if (event.text && !isSaid) chats.say(id, event.text);
      chats.end(id);
    }
    if (event.kind === "error") chats.end(id, "failed", event.code);
  }

  /** The device's agent wants to know something of the user. */
  #ask({ request }: Record<string, unknown>): void {
    const { id, method, params } = request as { id: string; method: string; params: object };
    this.#account.chats.ask(this.#chat.id, method, { ...params }, (answer) => {
      this.#control("answer", { id, answer });
    });
  }

  #control(action: string, payload: object): void {
    const turnId = this.#turnId;
    const place = { chatId: this.#chat.id, turnId, workspaceId: this.#bridge.channel };
    const control = { executionRequestId: turnId, action, payload };
    // A device that has gone by now has ended the turn already.
    this.#bridge.request("bridge.turn.control", control, place).catch(() => {});
  }
}
