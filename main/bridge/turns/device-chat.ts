import { existsSync } from "node:fs";
import { join } from "node:path";
import type { BridgeDesktopTurnStart } from "@zundra/protocol/bridge";
import { defaultModelId } from "@zundra/protocol/models";
import type { ChatRecord, ChatSummary } from "@zundra/protocol/records/chat";
import type { TurnItem, TurnRecord } from "@zundra/protocol/records/turn";
import { isRecord, textOf } from "@zundra/protocol/values";
import type { Clock } from "@zundra/system/clock";
import { privateRuntimeDirectory } from "@zundra/system/private-folders";
import type { DeviceRuntimeOptions } from "../../workbench/device-runtime.ts";
import type { ZundraSubscriptionInference } from "../../workbench/subscription/inference/subscription-inference.ts";
import type { Workbench } from "../../workbench/workbench.ts";
import type { GeminiCapabilities } from "../../workbench/contracts/paying-options.ts";
import { BridgeError } from "../context.ts";
import { chatFolder, turnFolders } from "./chat-folders.ts";
import { additionalTools, cloudTools, isPaidByCloud } from "./cloud-tools.ts";
import { GivenExtensions } from "./given-extensions.ts";
import { localChatId, readBinding, type TurnBinding, writeBinding } from "./turn-binding.ts";
import { DesktopTurnProxy } from "./turn-proxy.ts";
import { WaitingMail } from "./waiting-mail.ts";

/** How long a chat is kept ready that nobody works in. */
const restMs = 3 * 60_000;

export interface DeviceChatOptions {
  /** Where the program keeps its data. */
  home: string;
  uid: string;
  /** Of the workspace service. */
  origin: string;
  /** Whether the account is still signed in. */
  authorize: () => boolean;
  createRuntime: (options: DeviceRuntimeOptions) => Workbench;
  /** The cloud's other chats, for one of its turns. */
  peers: {
    call: (
      turn: BridgeDesktopTurnStart,
      name: string,
      args: Record<string, unknown>,
      signal: AbortSignal,
    ) => Promise<Record<string, unknown>>;
    takeMail: (turn: BridgeDesktopTurnStart) => Promise<string>;
  };
  clock: Clock;
  onProblem: (error: unknown) => void;
}

/** Until an agent works on the chat here, which then brings its own. */
export const newCopy = {
  agent: "zundra",
  model: defaultModelId,
  effort: "high",
  permission: "edit",
  scope: "folder",
  module: "code",
} as const;

/** What a new copy of a chat begins with. */
export type NewDeviceChat = Pick<ChatRecord, "agent" | "model" | "cwd" | "scope" | "module"> &
  Partial<ChatRecord>;

/** This computer's copy of a chat that belongs to the cloud, in a workbench of its own. */
export class DeviceChat {
  /** Of the copy. */
  readonly id: string;
  readonly root: string;
  readonly workbench: Workbench;
  readonly proxy: DesktopTurnProxy;
  readonly binding: TurnBinding;
  readonly extensions: GivenExtensions;
  /** The cloud's turn that is worked on. */
  turn: BridgeDesktopTurnStart | undefined;
  /** Answers for the turn's model where the user's own AI plan pays. */
  inference: Pick<ZundraSubscriptionInference, "fetch"> | undefined;
  readonly #mail = new WaitingMail();
  readonly #options: DeviceChatOptions;
  #record: ChatRecord | undefined;
  #stopResting: (() => void) | undefined;
  #isClosed = false;
  #isForgotten = false;

  constructor(cloudChatId: string, options: DeviceChatOptions, rest: () => void) {
    const { home, uid, origin, authorize, createRuntime, peers } = options;
    this.#options = options;
    this.id = localChatId(cloudChatId);
    this.root = privateRuntimeDirectory(home, copyOf(uid, cloudChatId));
    this.binding = readBinding(this.root, this.id);
    const proxy = (this.proxy = new DesktopTurnProxy(this.root, origin));
    const key = (isMeant: (turn: BridgeDesktopTurnStart) => boolean) =>
      this.turn && authorize() && isMeant(this.turn) ? proxy.token : null;
    const isPaidHere = () => this.inference !== undefined;
    this.workbench = createRuntime({
      root: this.root,
      authorize,
      paying: {
        getKey: () => key((turn) => isPaidByCloud(turn) || isPaidHere()),
        getMediaKey: () => key((turn) => isPaidByCloud(turn) || Boolean(turn.toolBillingSource)),
        getGeminiBaseUrl: () => proxy.baseUrl,
        getGeminiFetch: () => this.inference?.fetch,
        isSubscriptionPreferred: () => this.turn?.billingSource === "google-subscription",
        getApiBillingSource: () =>
          this.turn?.billingSource === "zundra-credits" ? "zundra-credits" : "google-api",
        getCapabilities: () => capabilitiesOf(this.turn?.preferences),
      },
      cloud: {
        turn: () => this.#running(),
        delegatedCall: cloudTools(() => this.#running(), proxy, origin),
        additionalTools: () => additionalTools(this.turn?.additionalTools),
        callPeers: (_owner, name, args, signal) => peers.call(this.#running(), name, args, signal),
        takeMail: () => this.#mail.take(() => peers.takeMail(this.#running())),
        instructions: () =>
          [this.turn?.execution === "cloud" && worksInCloud, this.extensions.rules]
            .filter(Boolean)
            .join("\n\n"),
      },
    });
    this.extensions = new GivenExtensions(this.workbench, this.root, this.binding);
    this.rest = () => {
      this.#stopResting?.();
      // A turn that ends with it wants it to rest, too.
      if (this.#isClosed) return;
      this.#stopResting = options.clock.after(restMs, () => (this.isBusy ? this.rest() : rest()));
    };
  }

  /** Whether this computer has a copy of the chat. Makes none. */
  static exists({ home, uid }: DeviceChatOptions, cloudChatId: string): boolean {
    const root = join(home, ...copyOf(uid, cloudChatId));
    return existsSync(join(root, "chats", localChatId(cloudChatId)));
  }

  /** Something was done with it; after a while without that, it ends. */
  readonly rest: () => void;

  get isBusy(): boolean {
    const isAtWork = this.turn !== undefined || this.workbench.previewServers.active;
    return isAtWork || this.#record?.turns.some(({ items }) => hasBackgroundWork(items)) === true;
  }

  /** Nothing where there is no copy yet. */
  get summary(): ChatSummary | undefined {
    return this.workbench.store.summary(this.id);
  }

  /** Makes the copy where there is none yet. */
  async open(fields: NewDeviceChat): Promise<ChatRecord> {
    const { store } = this.workbench;
    if (!this.summary) {
      const chat = store.create({ ...fields, automaticTitle: false }, this.id);
      chat.title = "Zundra";
      store.changed(chat, true, false);
    }
    return this.read();
  }

  /** Fails where there is none. */
  async read(): Promise<ChatRecord> {
    this.#record = await this.workbench.store.open(this.id);
    return this.#record;
  }

  /** This computer's turn for one of the cloud's. */
  async turnFor(cloudTurnId: string): Promise<TurnRecord | undefined> {
    const id = this.binding.turns.get(cloudTurnId);
    if (id === undefined || !this.summary) return undefined;
    return (await this.read()).turns.find((turn) => turn.id === id);
  }

  saveBinding(): void {
    if (!this.#isForgotten) writeBinding(this.root, this.id, this.binding);
  }

  /** Another chat has written to this one. */
  notice(): void {
    this.#mail.notice();
  }

  async close(): Promise<void> {
    this.#isClosed = true;
    this.#stopResting?.();
    await Promise.allSettled([this.workbench.ending.stop()]);
    await this.proxy.close();
  }

  /** It is to be deleted: ends what its agent still does for it, and writes nothing more. */
  async forget(): Promise<void> {
    this.#isForgotten = true;
    const { chats, remains, store } = this.workbench;
    if (this.summary) await chats.delete(this.id).catch(this.#options.onProblem);
    await remains.erase();
    await store.stop().catch(this.#options.onProblem);
  }

  #running(): BridgeDesktopTurnStart {
    if (!this.turn || !this.#options.authorize()) throw new BridgeError("inactive_desktop_turn");
    return this.turn;
  }
}

const worksInCloud =
  'This project lies in a cloud workspace. Read, search and change its files and run its commands only with the tools whose names begin with "workspace_". The folder that you are in is temporary and no part of the project: never use your own file and terminal tools for the project.';

const copyOf = (uid: string, cloudChatId: string) =>
  chatFolder(turnFolders.copies, uid, cloudChatId);

/** What the user has switched off in the cloud is off here. */
function capabilitiesOf(preferences: unknown): GeminiCapabilities {
  const chosen = isRecord(preferences) ? preferences : {};
  const isOn = (name: string) => chosen[name] !== false;
  return {
    ...chosen,
    googleSearch: isOn("googleSearch"),
    urlContext: isOn("urlContext"),
    imageGeneration: isOn("imageGeneration"),
    chartRendering: isOn("chartRendering"),
  };
}

const ended = new Set(
  "completed failed interrupted declined cancelled canceled stopped done".split(" "),
);

/** Whether agents have left something running beside their answers. */
function hasBackgroundWork(items: readonly TurnItem[]): boolean {
  return items.some(
    ({ type, status, items: inner = [] }) =>
      ((type === "backgroundTask" || type === "collaborationAgent") &&
        !ended.has(textOf(status))) ||
      hasBackgroundWork(inner),
  );
}
