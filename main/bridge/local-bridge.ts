import {
  bridgeApprovalResponse,
  bridgeDesktopTurnStart,
  bridgePeerNotice,
  bridgeRequest,
  bridgeRevisionNotice,
  bridgeSubscriptionTurnStart,
} from "@zundra/protocol/bridge";
import type { BridgeStatus } from "@zundra/protocol/records/device-bridge";
import { textOf } from "@zundra/protocol/values";
import { type Clock, systemClock } from "@zundra/system/clock";
import { inBackground } from "../in-background.ts";
import { ActiveRequests } from "./active-requests.ts";
import { CloudApprovals } from "./approvals.ts";
import { AttachmentTransfers } from "./attachment-transfer.ts";
import type { BridgeLine, BridgeMessage } from "./bridge-line.ts";
import { computeOffer } from "./capabilities.ts";
import { CloudTurns } from "./cloud-turns.ts";
import { BridgeConnection } from "./connection.ts";
import {
  type BridgeContext,
  BridgeError,
  type BridgeNews,
  type ConflictNews,
  type LiveMount,
} from "./context.ts";
import { localDeviceInfo } from "./device-info.ts";
import { LocalGrants } from "./local-grants.ts";
import { deriveDesktopMachineKey } from "./machine-key.ts";
import { MountRequests } from "./mount-requests.ts";
import { Mounts } from "./mounts.ts";
import { BridgeProjectTasks } from "./project-tasks/project-tasks.ts";
import type { DeviceIdentity } from "./provisioning.ts";
import { Reattachment } from "./reattachment.ts";
import { MountRegistry } from "./registry.ts";
import { RequestRouting } from "./request-routing.ts";
import type { BridgeServices } from "./services.ts";
import { CloudFolders } from "./sync/cloud-folders.ts";
import { CloudMode } from "./sync/cloud-mode.ts";
import { ProjectCopies } from "./sync/project-copies.ts";
import { BridgeFiles } from "./worker/bridge-files.ts";
import { openWorkspaceApi } from "./workspace-api.ts";

/** Between two searches for folders that were missing. */
const lookMs = 60_000;

export interface LocalBridgeOptions {
  /** Where the program keeps its data. */
  home: string;
  uid: string;
  /** Of the workspace service. */
  origin: string;
  appVersion: string;
  /** Another device each time, for a program under development. */
  ephemeral: boolean;
  /** A fresh one. Fails once another account is signed in. */
  token: () => Promise<string>;
  /** Reach further than mounted folders; missing until the user has agreed to that on this computer. */
  services: () => BridgeServices | undefined;
  /** Where the previews of a folder's projects are served. */
  previewPorts: (folder: string) => number[];
  /** What the host names of stored files end with. */
  blobHostSuffix: string;
  tell: (news: BridgeNews) => void;
  tellConflicts: (news: ConflictNews) => void;
  /** `isBusy` may be another one. */
  workChanged: () => void;
  onProblem: (error: unknown) => void;
  clock?: Clock;
}

/**
 * This computer's end of the line to the workspace service, for one account: through it, chats elsewhere reach the
 * folders that the user has mounted here. It is nothing but its families, which share a `BridgeContext`.
 */
export class LocalBridge {
  readonly uid: string;
  readonly deviceId: string;
  readonly mounts: Mounts;
  /** Takes mounted folders back after a new installation, or points them elsewhere. */
  readonly reattachment: Reattachment;
  /** Files and folders that chats were given beside their own. */
  readonly grants: LocalGrants;
  readonly connection: BridgeConnection;
  /** Keeps folders in step that the cloud has too. */
  readonly sync: CloudFolders;
  /** Which folders and files those are. */
  readonly cloudMode: CloudMode;
  /** Brings projects of the cloud into folders here. */
  readonly copies: ProjectCopies;
  readonly #options: LocalBridgeOptions;
  readonly #context: BridgeContext;
  readonly #end = new AbortController();
  readonly #active: ActiveRequests;
  readonly #approvals: CloudApprovals;
  readonly #requests: MountRequests;
  readonly #transfers: AttachmentTransfers;
  readonly #turns: CloudTurns;
  readonly #routing: RequestRouting;
  readonly #device: () => Promise<DeviceIdentity>;
  readonly #clock: Clock;
  /** Ends the search for folders whose disks come and go. */
  #stopLooking = () => {};
  #closing: Promise<void> | undefined;

  constructor(options: LocalBridgeOptions) {
    const { home, uid, origin, token, services, clock = systemClock } = options;
    this.#options = options;
    this.#clock = clock;
    this.uid = uid;
    const registry = new MountRegistry(home, uid, options.onProblem);
    this.deviceId = registry.deviceId;
    const stopped = this.#end.signal;
    const { api, send, time } = openWorkspaceApi({ origin, token, stopped, clock });
    const open = new Map<string, LiveMount>();
    const context: BridgeContext = {
      uid,
      deviceId: registry.deviceId,
      folder: registry.folder,
      mounts: open,
      api,
      send,
      stopped,
      now: time.now,
      saveMount: () => registry.save(),
      tell: options.tell,
      tellConflicts: options.tellConflicts,
    };
    this.#context = context;
    const active = new ActiveRequests(clock, options.workChanged);
    const approvals = new CloudApprovals(clock, options.workChanged);
    const sync = () => this.sync;
    const mounts = new Mounts({
      registry,
      open,
      connect: (mount) => this.connection.ensure(mount),
      connectSoon: (mount) => this.connection.ensureSoon(mount),
      replaced: (workspaceId) => options.tell({ workspaceId, error: "mount_disconnected" }),
      left: async () => {
        await this.sync.restClosed();
        await this.connection.tellMounts();
      },
      released: async (workspaceId) => {
        await Promise.all([this.sync.release(workspaceId), this.grants.release(workspaceId)]);
      },
    });
    let described: Promise<DeviceIdentity> | undefined;
    const device = () => (described ??= describeDevice(registry, options));
    this.#device = device;
    this.mounts = mounts;
    this.grants = new LocalGrants(context, (chatId) => mounts.folderOf(chatId), options.onProblem);
    this.#active = active;
    this.#approvals = approvals;
    this.#transfers = new AttachmentTransfers(context, this.grants);
    this.#turns = new CloudTurns({
      context,
      home,
      mounts,
      active,
      approvals,
      services,
      sync,
    });
    this.#requests = new MountRequests({
      context,
      clock,
      mounts,
      grants: this.grants,
      active,
      approvals,
      tasks: new BridgeProjectTasks({
        ports: options.previewPorts,
        openFiles: (mount) => new BridgeFiles(mount),
        now: time.now,
      }),
      services,
      sync,
    });
    this.#routing = new RequestRouting({
      context,
      mounts,
      active,
      turns: this.#turns,
      mountRequests: this.#requests,
      services,
      receiveAttachment: (request) => this.#transfers.handle(request),
    });
    this.connection = new BridgeConnection({
      context,
      registry,
      mounts,
      origin,
      clock,
      ephemeral: options.ephemeral,
      device,
      offer: () => computeOffer(services()),
      hear: (message, line) => this.#hear(message, line),
      connected: () => this.#connected(),
      accepted: (mount) => this.sync.begin(mount),
    });
    this.reattachment = new Reattachment({
      context,
      registry,
      mounts,
      connection: this.connection,
      device,
    });
    this.sync = new CloudFolders({
      context,
      blobHostSuffix: options.blobHostSuffix,
      clock,
      mounts,
      connection: this.connection,
    });
    const parts = { context, mounts, connection: this.connection, folders: this.sync };
    this.cloudMode = new CloudMode(parts);
    this.copies = new ProjectCopies(parts);
  }

  /** Opens the folders that are still there, and connects. */
  restore(): void {
    this.mounts.restore();
    this.connection.ensureSoon();
    this.#stopLooking = this.#clock.after(lookMs, () => this.lookForFolders());
  }

  /** Folders come and go with their disks, and nobody tells of it. */
  lookForFolders(): void {
    this.#stopLooking();
    if (this.#end.signal.aborted) return;
    this.#stopLooking = this.#clock.after(lookMs, () => this.lookForFolders());
    inBackground(this.mounts.look());
    this.sync.lookForDisks();
  }

  /** Whether the cloud has work under way here that doesn't wait for the user. */
  get isBusy(): boolean {
    const syncing = [...this.#context.mounts.keys()].filter((id) => this.sync.status(id).syncing);
    const working = this.#active.size + this.#requests.size + syncing.length;
    return working > this.#approvals.waiting;
  }

  /** The user has given or taken back what reaches further than files. Taking it back ends what runs. */
  async followConsent(): Promise<void> {
    if (!this.#options.services()) this.#active.cancelAll();
    await this.connection.refresh();
  }

  /** An agent waits for the user's hand in a browser or on the desktop; they may be elsewhere. */
  publishHandover(place: "browser" | "computer", notice: Readonly<Record<string, unknown>>): void {
    const { line } = this.connection;
    line?.send({
      type: `bridge.${place}.handover`,
      leaseId: line.leaseId,
      notice: { ...notice, deviceId: this.deviceId },
    });
  }

  async status(): Promise<BridgeStatus> {
    const { deviceId, machineKey, info } = await this.#device();
    const connected = this.connection.line !== undefined;
    return {
      connected,
      deviceId,
      ...(machineKey && { machineKey }),
      clientKind: "desktop",
      ...info,
      mounts: [...this.#context.mounts.values()].map(({ record }) => ({
        workspaceId: record.id,
        ...(record.chatId && { chatId: record.chatId }),
        chatIds: record.chatIds ?? [],
        ...(record.projectId && { projectId: record.projectId }),
        cwd: record.root,
        ...(record.branch !== undefined && { branch: record.branch }),
        ...(record.repoFingerprint && { repoFingerprint: record.repoFingerprint }),
        connected,
        syncPolicy: record.policy,
        ...this.sync.status(record.id),
      })),
    };
  }

  /** Ends everything that runs for the cloud. Folders and grants are there again with the next bridge. */
  close(): Promise<void> {
    this.#closing ??= this.#close();
    return this.#closing;
  }

  async #close(): Promise<void> {
    this.#end.abort(new BridgeError("expired"));
    this.#stopLooking();
    this.connection.close();
    // What it receives becomes grants.
    await this.#transfers.close();
    await Promise.allSettled([
      this.grants.close(),
      this.#requests.settled(),
      this.mounts.close(),
      this.sync.close(),
    ]);
  }

  #connected(): void {
    for (const id of this.#context.mounts.keys()) this.#keepInStep(id);
    this.#options.tell({ synced: true });
  }

  /** In the background: it tells itself how it went. */
  #keepInStep(workspaceId: string, force = true): void {
    this.sync.run(workspaceId, force).catch(() => {});
  }

  /** A message that can't be read ends the line; one that doesn't concern this device is passed over. */
  #hear(message: BridgeMessage, line: BridgeLine): void {
    const isCurrent = message.leaseId === line.leaseId;
    switch (message.type) {
      case "bridge.request":
        inBackground(this.#routing.answer(bridgeRequest.parse(message), line));
        break;
      case "bridge.turn.start":
        inBackground(this.#turns.runLocalTurn(bridgeDesktopTurnStart.parse(message), line));
        break;
      case "bridge.subscription.turn": {
        const start = bridgeSubscriptionTurnStart.parse(message);
        inBackground(this.#turns.runSubscriptionTurn(start, line));
        break;
      }
      case "bridge.subscription.cancel":
        if (isCurrent) this.#turns.cancel(textOf(message.requestId), message.turnId);
        break;
      case "bridge.approval.response": {
        const { approvalId, approved } = bridgeApprovalResponse.parse(message);
        if (isCurrent) this.#approvals.answer(approvalId, approved);
        break;
      }
      case "bridge.peer.notice": {
        const notice = bridgePeerNotice.parse(message);
        if (isCurrent) this.#turns.notice(notice.requestId, notice);
        break;
      }
      case "bridge.revision":
        // It says nothing of the folder here.
        this.#keepInStep(bridgeRevisionNotice.parse(message).workspaceId, false);
        break;
      case "bridge.unmount":
        if (isCurrent) inBackground(this.#unmount(textOf(message.workspaceId)));
        break;
    }
  }

  async #unmount(workspaceId: string): Promise<void> {
    await this.mounts.release(workspaceId);
    await this.connection.tellMounts();
  }
}

async function describeDevice(
  { deviceId, publicKey }: MountRegistry,
  { home, uid, appVersion }: LocalBridgeOptions,
): Promise<DeviceIdentity> {
  const [machineKey, info] = await Promise.all([
    deriveDesktopMachineKey(uid, home),
    localDeviceInfo(appVersion),
  ]);
  return { deviceId, publicKey, machineKey, info };
}
