import { existsSync } from "node:fs";
import type { BridgeRequest } from "@zundra/protocol/bridge";
import { accountChanged } from "@zundra/protocol/page-api/arguments";
import type { BridgeStatus } from "@zundra/protocol/records/device-bridge";
import { systemClock } from "@zundra/system/clock";
import { DeviceConsent } from "../bridge/consent.ts";
import { DeviceHost } from "../bridge/device-host/device-host.ts";
import { localDeviceInfo } from "../bridge/device-info.ts";
import { LocalBridge } from "../bridge/local-bridge.ts";
import { deriveDesktopMachineKey } from "../bridge/machine-key.ts";
import { registryPath } from "../bridge/registry.ts";
import type { BridgeServices } from "../bridge/services.ts";
import { removeChatFolders } from "../bridge/turns/chat-folders.ts";
import type { DesktopLocalTurns } from "../bridge/turns/local-turns.ts";
import { StayAwake } from "../bridge/stay-awake.ts";
import { inBackground } from "../in-background.ts";
import { bridgeOperations } from "../page-api/bridge-operations.ts";
import { localTurnOperations } from "../page-api/local-turn-operations.ts";
import { makeCloudWork } from "./cloud-work.ts";
import type { BridgeStart } from "./bridge-start.ts";

/** Lets the account's chats elsewhere reach this computer, as far as its user allows. */
export function openBridge(options: BridgeStart) {
  const { shell, home, service, accounts, windows, work, onProblem } = options;
  const { workbench, agents } = work;
  const { publicAgents } = agents;
  const { computer } = options;
  const { origin, blobHostSuffix = "" } = service ?? {};
  const { identity, account } = accounts;
  const { version } = shell.application;
  const consent = new DeviceConsent(home, shell.dialogs, onProblem);
  let bridge: LocalBridge | undefined;
  let services: BridgeServices | undefined;
  let localTurns: DesktopLocalTurns | undefined;
  /** Those that were there before write the same files until then. */
  let ended = Promise.resolve();
  const cloudWork = makeCloudWork({
    ...options,
    localFiles: (uid, { workspaceId, chatId }, files) =>
      bridgeFor(uid).grants.resolve(workspaceId, chatId, files),
  });
  const isBusy = () => bridge?.isBusy === true || localTurns?.busy === true;
  const awake = new StayAwake(shell.system, () => isBusy() && !computer.isWaiting(), systemClock);

  /** What reaches further than mounted folders, and only for the account that is signed in. */
  function makeServices(uid: string): BridgeServices {
    const { previewServers, googleWorkspace, tools } = workbench;
    const deviceHost = new DeviceHost({
      home,
      uid,
      previewPorts: (folder) => previewServers.portsForScope(folder),
      onProblem,
    });
    localTurns = cloudWork.localTurns(uid, ended);
    const useComputer = computer.forBridge?.(awake.check);
    return {
      deviceHost: deviceHost.request,
      googleWorkspace: googleWorkspace.isOffered
        ? ({ chatId, params }, signal) =>
            tools.deviceGoogleWorkspace(chatId, params.arguments, signal)
        : undefined,
      get computer() {
        return options.offersComputer() ? useComputer : undefined;
      },
      nativeAgents: () => publicAgents.publicNativeAgents(),
      localTurns,
      hasEngine: async () =>
        (await agents.status()).some(({ id, ready }) => id === "zundra" && ready),
      get browser() {
        const { pages, offersPages } = options;
        if (!offersPages()) return undefined;
        return (request: BridgeRequest, signal: AbortSignal) => pages.request(uid, request, signal);
      },
      subscription: cloudWork.subscription(uid),
    };
  }

  const servicesFor = (uid: string) =>
    account() === uid && consent.given(uid) ? (services ??= makeServices(uid)) : undefined;
  const localTurnsFor = (uid: string) => (servicesFor(uid) ? localTurns : undefined);

  /** Ends what reaches further than mounted folders. */
  async function closeServices(): Promise<void> {
    const closing = localTurns;
    services = undefined;
    localTurns = undefined;
    if (closing) ended = closing.close();
    await ended;
  }

  function bridgeFor(uid: string): LocalBridge {
    if (!origin || account() !== uid) throw new Error(accountChanged);
    if (bridge?.uid === uid) return bridge;
    inBackground(closeLocalBridge());
    bridge = new LocalBridge({
      home,
      uid,
      origin,
      appVersion: version,
      ephemeral: process.env.ZUNDRA_DEV_EPHEMERAL_DEVICE === "1",
      token: options.uploadIdentity(uid),
      services: () => servicesFor(uid),
      previewPorts: (folder) => workbench.previewServers.portsForScope(folder),
      blobHostSuffix,
      tell: (news) => {
        if (bridge?.uid === uid) windows.broadcast("zundra:bridge-status-change", news);
      },
      tellConflicts: (news) => {
        if (bridge?.uid === uid) windows.broadcast("zundra:bridge-conflicts", news);
      },
      workChanged: awake.check,
      onProblem,
    });
    bridge.restore();
    return bridge;
  }

  async function closeLocalBridge(): Promise<void> {
    const closing = bridge;
    bridge = undefined;
    awake.check();
    await Promise.all([closing?.close(), closeServices(), options.pages.stop()]);
  }

  /** Whoever has mounted folders here, or has agreed to more, is connected as long as they are signed in. */
  function follow(): void {
    const uid = account();
    if (!origin || uid === undefined || bridge?.uid === uid) return;
    if (!existsSync(registryPath(home, uid)) && !consent.given(uid)) return;
    try {
      bridgeFor(uid);
    } catch (error) {
      onProblem(error);
    }
  }

  const refresh = () => {
    publicAgents.forget();
    if (bridge && bridge.uid === account()) inBackground(bridge.connection.refresh());
  };
  workbench.events.on("event", ({ type }) => {
    if (type === "account-updated" || type === "agents-updated") refresh();
  });
  consent.onChanged((uid) => {
    follow();
    if (!consent.given(uid)) inBackground(closeServices());
    if (bridge?.uid === uid) inBackground(bridge.followConsent());
  });
  identity.on("changed", ({ status, user }) => {
    const isSettled = status === "signed-in" || status === "signed-out";
    // Other work may take long to end, and nobody reaches this computer meanwhile.
    if (isSettled && bridge && bridge.uid !== user?.uid) inBackground(closeLocalBridge());
    follow();
    if (origin) windows.broadcast("zundra:bridge-status-change", { synced: true });
  });
  // The user may just have connected a disk.
  windows.onFocused(() => bridge?.lookForFolders());
  options.ends.add({ account: closeLocalBridge, signOut: closeLocalBridge });

  async function status(): Promise<BridgeStatus> {
    if (bridge) return bridge.status();
    const uid = account();
    const machineKey = uid && (await deriveDesktopMachineKey(uid, home));
    return {
      connected: false,
      ...(machineKey && { machineKey }),
      clientKind: "desktop",
      ...(await localDeviceInfo(version)),
      mounts: [],
    };
  }

  const offers = () => [options.offersPages(), options.offersComputer()].join();
  let offered = offers();
  /** What this device can do for others may have changed. */
  function followPreferences(): void {
    if (offered === offers()) return;
    offered = offers();
    refresh();
  }

  return {
    isBusy,
    bridgeFor,
    followPreferences,
    /** The one of the account, if it has mounted anything here. */
    bridgeOf: (uid: string) => (bridge?.uid === uid ? bridge : undefined),
    /** A worktree is reached from elsewhere where the folder is that it was made of. */
    worktreeMade(folder: string, worktree: string): void {
      if (bridge?.mounts.authorizedRoots.includes(folder)) bridge.mounts.mount(worktree);
    },
    /** The copy of one of the account's chats in the cloud that is worked on here. */
    async copyOf(chatId: string) {
      const uid = account();
      if (!origin || uid === undefined) return undefined;
      return localTurnsFor(uid)?.copyOf(chatId, bridge?.mounts.folderOf(chatId));
    },
    /** The chat is gone from the cloud, and nothing of it stays here. */
    async forgetChat(uid: string, chatId: string): Promise<void> {
      if (bridge?.uid === uid) await bridge.grants.revoke(chatId);
      const turns = localTurnsFor(uid);
      if (turns) {
        await turns.forget(chatId);
        return;
      }
      // The user may have agreed to such turns once.
      await ended;
      await removeChatFolders({ home, uid }, chatId);
    },
    /** The Google account is about to go that pays for some of the cloud's turns here. */
    stopSubscription: async () => localTurns?.stopSubscription(),
    services: [{ stop: closeLocalBridge, resume: follow }],
    operations: [
      bridgeOperations({
        bridgeFor,
        account,
        status,
        consent,
        dialogs: shell.dialogs,
        reveal: (path) => shell.system.revealFile(path),
      }),
      localTurnOperations({ turnsOf: localTurnsFor, subscriptionOf: cloudWork.subscription }),
    ],
  };
}
