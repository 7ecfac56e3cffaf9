import type { SessionTurn, TurnSubmission } from "@zundra/protocol/session";
import type { Account } from "../accounts/account.ts";
import type { Project } from "../accounts/projects.ts";
import type { Chat } from "../chats/chat.ts";
import type { Line } from "../transport/line.ts";
import { Refusal, WrongRequest } from "../transport/refusal.ts";
import type { Approval, Bridge } from "./bridge.ts";
import type { DeviceMessage, Registration } from "./device-messages.ts";
import { TurnOnDevice } from "./turn-on-device.ts";

/** The devices of an account that are connected by their bridges. */
export class Bridges {
  /** What a device has to sign; tests can ask for something else. */
  makeNonce = (): string => crypto.randomUUID();
  readonly #bridges = new Map<string, Bridge>();
  readonly #nonces = new WeakMap<Line, string>();
  readonly #turns = new Map<string, TurnOnDevice>();
  readonly #account: Account;

  constructor(account: Account) {
    this.#account = account;
    account.chats.onRemove.push((chat) => this.cancelTurn(chat));
  }

  get all(): Bridge[] {
    return [...this.#bridges.values()];
  }

  find(deviceId: string): Bridge | undefined {
    return this.#bridges.get(deviceId);
  }

  /** For tests, which know that it is there. */
  get(deviceId: string): Bridge {
    const bridge = this.find(deviceId);
    if (!bridge) throw new Refusal(409, "device_offline");
    return bridge;
  }

  /** Asks a device who it is; once more where that is known already. */
  challenge(line: Line): void {
    const nonce = this.makeNonce();
    this.#nonces.set(line, nonce);
    line.uid = this.#account.uid;
    line.send({ type: "bridge.challenge", nonce });
  }

  /** Each is good for one registration. */
  takeNonce(line: Line): string | undefined {
    const nonce = this.#nonces.get(line);
    this.#nonces.delete(line);
    return nonce;
  }

  /** A device has one connection: a second one ends the first. */
  add(bridge: Bridge): void {
    const earlier = this.#bridges.get(bridge.deviceId);
    this.#bridges.set(bridge.deviceId, bridge);
    earlier?.cut();
    this.#describe(bridge);
  }

  remove(bridge: Bridge): void {
    bridge.end();
    // Its successor may be there already, and knows nothing of its turns.
    for (const turn of this.#turns.values()) turn.lose(bridge);
    if (this.#bridges.get(bridge.deviceId) !== bridge) return;
    this.#bridges.delete(bridge.deviceId);
    this.#account.devices.look(bridge.deviceId);
  }

  hear(bridge: Bridge, message: Exclude<DeviceMessage, Registration>): void {
    bridge.hear(message);
    if (message.type === "bridge.mounts") {
      this.expectMounts(bridge.deviceId, message.mounts);
      this.#describe(bridge);
      // It may offer now what a message has waited for.
      this.#account.wakes.deliver();
    }
    if (message.type === "bridge.approval.request") this.#ask(bridge, message);
    if (message.type === "bridge.browser.handover")
      this.#account.handovers.browser.add(message.notice);
    if (message.type === "bridge.computer.handover") {
      this.#account.handovers.computer.add(message.notice);
    }
  }

  /** A device connects, and speaks, only of folders that it has provisioned. */
  expectMounts(deviceId: string, mounts: readonly { workspaceId: string }[]): void {
    for (const { workspaceId: id } of mounts) {
      const isKnown = this.#account.workspaces.get(id).mounts.has(deviceId);
      if (!isKnown) throw new WrongRequest(`the device hasn't said that it has ${id}`);
    }
  }

  /** The devices that have the workspace hear of a new head, but for the one that made it. */
  tellRevision(workspaceId: string, sender?: string): void {
    for (const bridge of this.all) {
      if (bridge.deviceId === sender) continue;
      const has = bridge.description.mounts.some((mount) => mount.workspaceId === workspaceId);
      if (has) bridge.send({ type: "bridge.revision", workspaceId });
    }
  }

  /** The copies of a project on the account's devices. */
  replicasOf({ id, defaultWorkspaceId }: Project) {
    const { workspaces } = this.#account;
    return workspaces.all.flatMap(({ id: workspaceId, mounts }) =>
      [...mounts.values()]
        .filter(({ projectId }) => projectId === id || workspaceId === defaultWorkspaceId)
        .map(({ deviceId, deviceName, machineKey, platform, cwd, syncPolicy, ...folder }) => {
          const { branch, headCommit, dirtyCount } = folder;
          const device = { deviceId, deviceName, machineKey, platform };
          const git = { branch, headCommit, dirtyCount };
          const online = this.#account.isOnline(deviceId);
          return { ...device, workspaceId, cwd, online, syncPolicy, ...git };
        }),
    );
  }

  /** A device works on the turn in the cloud's place. */
  giveTurn(bridge: Bridge, chat: Chat, turn: SessionTurn, message: TurnSubmission): void {
    this.#turns.set(chat.id, new TurnOnDevice(this.#account, bridge, chat, turn, message));
  }

  cancelTurn(chat: Chat): void {
    this.#turns.get(chat.id)?.cancel();
  }

  /** Passes on what the user adds, where a device works. */
  steerTurn(chat: Chat, text: string): void {
    this.#turns.get(chat.id)?.steer(text);
  }

  /** Hands a file to the device on which the chat lives. */
  transfer({ id, summary }: Chat, transfer: Record<string, unknown>): Promise<unknown> {
    const bridge = this.get(summary.targetDeviceId ?? "");
    const { workspaceId } = summary;
    return bridge
      .request("bridge.attachment.transfer", transfer, { chatId: id, workspaceId })
      .catch((error: Error) => {
        throw new Refusal(409, error.message);
      });
  }

  #describe({ deviceId, description }: Bridge): void {
    const { deviceName, platform, machineKey, mounts, capabilities } = description;
    const { appVersion, osVersion, hardware, hardwareModel, ephemeral } = description;
    const versions = { appVersion, osVersion, hardware, hardwareModel };
    this.#account.devices.describe({
      deviceId,
      deviceName,
      platform,
      machineKey,
      ephemeral,
      ...versions,
      clientKind: "desktop",
      formFactor: "computer",
      mountCount: mounts.length,
      hasGoogleSubscription: capabilities.includes("google-subscription-acp"),
    });
  }

  /** The user is asked in the chat, on whichever device they are. */
  #ask(bridge: Bridge, { approvalId, chatId, toolName, input }: Approval): void {
    const { chats } = this.#account;
    if (!chats.list.find(chatId)?.running) return;
    chats.ask(chatId, toolName, { input }, (answer) => {
      const { decision } = answer as { decision?: string };
      bridge.approve(approvalId, decision === "accept" || decision === "acceptForSession");
    });
  }
}
