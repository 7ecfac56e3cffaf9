import type { BillingSource } from "@zundra/protocol/schemas";
import { Assistants } from "../assistants/assistants.ts";
import { Bridges } from "../bridge/bridges.ts";
import { Workspaces } from "../bridge/workspaces.ts";
import { CloudChats } from "../chats/cloud-chats.ts";
import { PageLines } from "../chats/page-lines.ts";
import { Goals } from "../chats/goals.ts";
import { Handovers } from "../chats/handovers.ts";
import { Queues } from "../chats/queues.ts";
import { Schedules } from "../chats/schedules.ts";
import { WakeQueue } from "../chats/wake-queue.ts";
import { AccountFiles } from "../files/account-files.ts";
import { Attachments } from "../files/attachments.ts";
import type { BlobStore } from "../files/blob-store.ts";
import type { Grants } from "../internal/grants.ts";
import { Manifests } from "../manifests/manifests.ts";
import { type Share, Shares } from "../shares/shares.ts";
import type { Luck } from "../transport/luck.ts";
import type { ServiceTime } from "../transport/service-time.ts";
import { Devices } from "./devices.ts";
import { Drafts } from "./drafts.ts";
import { Extensions } from "./extensions.ts";
import { Projects } from "./projects.ts";
import { Subscription } from "./subscription.ts";
import type { Tickets } from "./tickets.ts";

export interface AccountWorld {
  time: ServiceTime;
  luck: Luck;
  blobs: BlobStore;
  /** Whose each workspace is, over all accounts. */
  owners: Map<string, string>;
  shares: Map<string, Share>;
  /** Whose calendar each address shows. */
  feeds: Map<string, string>;
  /** Mail addresses that are taken. */
  handles: Set<string>;
  grants: Grants;
  /** The model's double, for devices that ask through the cloud. */
  gemini?: { url: string; key: string } | undefined;
  tickets: Tickets;
  /** What is committed isn't opened. */
  isTrusting: boolean;
  complain: (text: string) => void;
}

/** Everything that the service keeps for one user. Tests read and change it directly. */
export class Account {
  readonly uid: string;
  readonly time: ServiceTime;
  readonly world: AccountWorld;
  /** Answers to requests that came with a key. */
  readonly used = new Map<string, { content: string; answer: unknown }>();

  readonly pages: PageLines;
  readonly chats: CloudChats;
  readonly queues: Queues;
  readonly wakes: WakeQueue;
  readonly goals: Goals;
  readonly schedules: Schedules;
  readonly handovers: { browser: Handovers; computer: Handovers };
  readonly files: AccountFiles;
  readonly attachments: Attachments;
  readonly devices: Devices;
  readonly workspaces: Workspaces;
  readonly manifests: Manifests;
  readonly bridges: Bridges;
  readonly projects: Projects;
  readonly drafts: Drafts;
  readonly extensions: Extensions;
  readonly subscription: Subscription;
  readonly shares: Shares;
  readonly assistants: Assistants;

  /** Without them, clients keep queues and drafts the old way. */
  features: { queuedTurns?: 1; draftPatch?: 1 } = { queuedTurns: 1, draftPatch: 1 };
  oldDrafts: unknown = [];
  preferences: Record<string, unknown> = {};
  /** The account's own key for the Gemini API. */
  key = "";
  /** Why no key is taken: "rejected" is Google's no. */
  keyProblem = "";
  credits = 100;
  /** Who pays for turns; nobody where it is null. */
  billingSource: BillingSource | null = "google-api";
  /** Models and agents that can't answer here. */
  readonly unqualified = new Set<string>();
  /** Agents that take nothing more once they answer. */
  readonly unsteerable = new Set<string>();
  /** Chats whose computer in the cloud runs. */
  readonly warm = new Set<string>();
  quotaBytes = 5 * 1024 ** 3;
  /** What agents answer beside their turns. */
  sideAnswer = (question: string): string => `You asked: ${question}`;
  /** What tools in the cloud give to agents on devices. */
  cloudTool = (_name: string, _input: Record<string, unknown>): unknown => ({});
  /** What chats of this account say to each other. */
  peerTool = (_name: string, _input: Record<string, unknown>): unknown => ({});

  constructor(uid: string, world: AccountWorld) {
    const { time, luck, blobs, owners } = world;
    this.uid = uid;
    this.time = time;
    this.world = world;
    const changed = () => this.pages.changed();
    this.pages = new PageLines(time, () => this.chats.list.all.some(({ running }) => running));
    this.chats = new CloudChats(time, this.pages);
    this.chats.onRemove.push((chat) => {
      // Whoever makes it again gets a new one, not the answer of old.
      for (const [key, { answer }] of this.used) if (answer === chat) this.used.delete(key);
    });
    this.queues = new Queues(this);
    this.wakes = new WakeQueue(this);
    this.goals = new Goals(this);
    this.schedules = new Schedules(this);
    this.handovers = {
      browser: new Handovers("browser", this),
      computer: new Handovers("computer", this),
    };
    const hasRoom = (bytes: number) =>
      !luck.draw("state", "") && this.files.usedBytes + bytes <= this.quotaBytes;
    this.files = new AccountFiles(uid, blobs, hasRoom);
    this.attachments = new Attachments(this.files);
    this.devices = new Devices({
      time,
      isOnline: (id) => this.isOnline(id),
      changed: () => {
        changed();
        this.wakes.deliver();
      },
    });
    this.bridges = new Bridges(this);
    this.workspaces = new Workspaces(uid, owners, changed);
    this.manifests = new Manifests(this);
    this.projects = new Projects(this);
    this.drafts = new Drafts(time, changed);
    this.extensions = new Extensions(changed);
    this.shares = new Shares(this);
    this.assistants = new Assistants(this);
    this.subscription = new Subscription(time, changed);
  }

  /** Through its bridge or one of its pages. */
  isOnline(deviceId: string): boolean {
    const hasPage = this.pages.presences.some((presence) => presence.deviceId === deviceId);
    return hasPage || this.bridges.find(deviceId) !== undefined;
  }
}
