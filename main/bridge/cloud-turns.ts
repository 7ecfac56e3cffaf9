import type { BridgeDesktopTurnStart, BridgeSubscriptionTurnStart } from "@zundra/protocol/bridge";
import { localWorkspaceActivity } from "@zundra/protocol/local-activity";
import { privateRuntimeDirectory } from "@zundra/system/private-folders";
import type { ActiveRequests } from "./active-requests.ts";
import type { CloudApprovals } from "./approvals.ts";
import type { BridgeLine } from "./bridge-line.ts";
import {
  type BridgeContext,
  BridgeError,
  type FolderSync,
  isShared,
  type MountRecord,
} from "./context.ts";
import { isInPlace } from "./mount-admission.ts";
import type { Mounts } from "./mounts.ts";
import { channelOf } from "./provisioning.ts";
import type { BridgeServices, Steer } from "./services.ts";
import { chatFolder, turnFolders } from "./turns/chat-folders.ts";

const shortestMs = 1000;
const longestLocalMs = 25 * 60_000;

type TurnStart = BridgeDesktopTurnStart | BridgeSubscriptionTurnStart;
type TurnName = Pick<TurnStart, "chatId" | "turnId">;

export interface CloudTurnsOptions {
  context: BridgeContext;
  /** Where the program keeps its data. */
  home: string;
  mounts: Mounts;
  active: ActiveRequests;
  approvals: CloudApprovals;
  /** Missing until the user has agreed to more than files. */
  services: () => BridgeServices | undefined;
  sync: () => FolderSync | undefined;
}

/** Turns of the cloud's chats that are worked on here, told event by event to whoever began them. */
export class CloudTurns {
  readonly #options: CloudTurnsOptions;
  readonly #running = new Map<string, TurnName & { steer?: Steer | undefined }>();

  constructor(options: CloudTurnsOptions) {
    this.#options = options;
  }

  isRunning(chatId: string, turnId: string): boolean {
    return [...this.#running.values()].some(
      (turn) => turn.chatId === chatId && turn.turnId === turnId,
    );
  }

  cancel(requestId: string, turnId: unknown): void {
    const turn = this.#running.get(requestId);
    if (!turn || turn.turnId !== turnId) return;
    turn.steer = undefined;
    this.#options.active.cancel(requestId);
  }

  async steer(
    requestId: string,
    { chatId, turnId }: { chatId: string; turnId?: string | undefined },
    text: string,
  ): Promise<unknown> {
    const turn = this.#running.get(requestId);
    const isMeant = turn?.chatId === chatId && turn.turnId === turnId;
    if (!isMeant || !turn?.steer) throw new BridgeError("failed");
    return turn.steer(text);
  }

  /** A message for the chat has come. */
  notice(requestId: string, { chatId, turnId }: TurnName): void {
    const turn = this.#running.get(requestId);
    if (turn?.chatId !== chatId || turn.turnId !== turnId) return;
    const { localTurns, subscription } = this.#options.services() ?? {};
    localTurns?.notice(chatId, turnId);
    subscription?.notice(chatId, turnId);
  }

  /** A turn that this device's Google subscription pays for. */
  async runSubscriptionTurn(start: BridgeSubscriptionTurnStart, line: BridgeLine): Promise<void> {
    const { context, approvals, services, sync } = this.#options;
    const { workspaceId, chatId, turnId } = start;
    await this.#run(start, line, "subscription_turn_failed", async (tell) => {
      const subscription = services()?.subscription;
      if (!subscription || start.leaseId !== line.leaseId) {
        throw new BridgeError("subscription_device_offline");
      }
      const record = context.mounts.get(workspaceId)?.record;
      const isInCloud = record !== undefined && isShared(record);
      const isAtHome = record !== undefined && !isInCloud;
      const keepInStep = async () => {
        // It goes on with what is there.
        if (isInCloud)
          await sync()
            ?.run(workspaceId)
            .catch(() => {});
      };
      const folder = folderFor(start, record);
      const withinMs = Math.max(shortestMs, start.deadlineMs - context.now());
      const result = await this.#work(start, line, withinMs, async (control, signal) => {
        await keepInStep();
        return subscription.run(
          start,
          folder,
          {
            control,
            delta: (text) => text && tell("delta", { text }),
            thought: (text) => text && tell("thought", { text }),
            item: (item) =>
              tell("item", { item: isAtHome ? localWorkspaceActivity(item, folder) : item }),
            artifact: (artifact) => !isAtHome && tell("artifact", { artifact }),
            confirm: (toolName, input) =>
              approvals.ask(line, { chatId, turnId, toolName, input }, signal),
          },
          signal,
        );
      });
      await keepInStep();
      return { ...(result.text && { text: result.text }), revision: record?.base ?? null };
    });
  }

  /** A turn that one of this device's agents works on. */
  async runLocalTurn(start: BridgeDesktopTurnStart, line: BridgeLine): Promise<void> {
    const { context, services } = this.#options;
    await this.#run(start, line, "desktop_turn_failed", async (tell) => {
      const localTurns = services()?.localTurns;
      const leftMs = start.deadlineMs - context.now();
      if (!localTurns || start.leaseId !== line.leaseId || leftMs <= 0) {
        throw new BridgeError("scope");
      }
      const folder = this.#folderOf(start);
      const isWhole = start.execution === "cloud";
      const withinMs = Math.min(leftMs, longestLocalMs);
      const { text = "" } = await this.#work(start, line, withinMs, (control, signal) =>
        localTurns.run(
          start,
          folder,
          {
            control,
            item: (item) => {
              const isAsked = item.type === "desktopRequest";
              tell("item", {
                item: isWhole || isAsked ? item : localWorkspaceActivity(item, folder),
              });
            },
          },
          signal,
        ),
      );
      return { text, revision: null };
    });
  }

  /** Where a turn's agent works. Fails where the turn has no place on this device. */
  #folderOf(start: BridgeDesktopTurnStart): string {
    const { context, mounts, home } = this.#options;
    const { chatId, workspaceId } = start;
    const channel = channelOf(context.deviceId);
    const folderBeside = (name: string) =>
      privateRuntimeDirectory(home, chatFolder(name, context.uid, chatId));
    if (start.execution === "cloud") {
      const isOurs = start.deviceWorkspaceId === channel && start.workspaceTools !== undefined;
      if (!isOurs || !worksForCloud(start)) throw new BridgeError("scope");
      return folderBeside(turnFolders.cloudProjects);
    }
    if (workspaceId === channel) return folderBeside(turnFolders.scratch);
    const record = context.mounts.get(workspaceId)?.record;
    if (record?.policy !== "local" && record?.policy !== "bridge-only") {
      throw new BridgeError("scope");
    }
    mounts.bind(workspaceId, chatId);
    if (!isInPlace(record)) throw new BridgeError("scope");
    return record.root;
  }

  async #work(
    { requestId, chatId, turnId }: TurnStart,
    { ended }: BridgeLine,
    withinMs: number,
    work: (
      control: (steer: Steer | undefined) => void,
      signal: AbortSignal,
    ) => Promise<{ text?: string }>,
  ): Promise<{ text?: string }> {
    const { active } = this.#options;
    const turn: TurnName & { steer?: Steer | undefined } = { chatId, turnId };
    this.#running.set(requestId, turn);
    try {
      return await active.run(requestId, { ended, withinMs }, (signal) =>
        work((steer) => {
          turn.steer = signal.aborted ? undefined : steer;
        }, signal),
      );
    } finally {
      this.#running.delete(requestId);
    }
  }

  /** Tells the end of the turn, whatever it is. */
  async #run(
    { requestId, leaseId, turnId }: TurnStart,
    line: BridgeLine,
    otherFailure: string,
    work: (tell: (kind: string, fields: object) => void) => Promise<object>,
  ): Promise<void> {
    // The one that runs tells its own end.
    if (this.#running.has(requestId)) return;
    const event = { type: "bridge.subscription.event", requestId, leaseId, turnId };
    const tell = (kind: string, fields: object) => line.send({ ...event, kind, ...fields });
    try {
      tell("done", await work(tell));
    } catch (error) {
      const message = error instanceof Error ? error.message : "";
      const isCode = /^[a-z0-9_]{1,64}$/.test(message);
      tell("error", { code: isCode ? message : otherFailure });
    }
  }
}

/** The project lies in the cloud, and only the agent runs here. Our own engine then runs there, too. */
const worksForCloud = ({ billingSource, selection }: BridgeDesktopTurnStart): boolean =>
  ["codex-account", "claude-account", "anthropic-api"].includes(billingSource) ||
  (billingSource === "google-subscription" && selection.agent !== "zundra");

function folderFor(
  { execution }: BridgeSubscriptionTurnStart,
  record: MountRecord | undefined,
): string | undefined {
  return execution === "cloud" || record?.policy === "bridge-only" ? undefined : record?.root;
}
