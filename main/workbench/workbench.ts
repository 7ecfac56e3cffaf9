import type { EventEmitter } from "node:events";
import type { WorkbenchEvent } from "@zundra/protocol/records/events";
import type { GoalRunner } from "./automation/goal-runner.ts";
import type { Goals } from "./automation/goals.ts";
import type { PeerLinks } from "./automation/peer-links.ts";
import type { ScheduleDrafts } from "./automation/schedule-drafts.ts";
import type { ScheduleManager } from "./automation/schedule-manager.ts";
import type { ScheduleRequests } from "./automation/schedule-requests.ts";
import type { ScheduledRuns } from "./automation/scheduled-runs.ts";
import type { ChatQueue } from "./chats/chat-queue.ts";
import type { ChatRemains } from "./chats/chat-remains.ts";
import type { ChatReports } from "./chats/chat-reports.ts";
import type { ChatSettings } from "./chats/chat-settings.ts";
import type { ChatStore } from "./chats/chat-store.ts";
import type { ChatTitles } from "./chats/chat-titles.ts";
import type { Chats } from "./chats/chats.ts";
import type { StagedSelections } from "./chats/staged-selections.ts";
import type { TitleRequests } from "./chats/title-requests.ts";
import type { CheckpointStore } from "./checkpoints/checkpoint-store.ts";
import type { Ending } from "./ending.ts";
import type { ZundraCustomizations } from "./extensions/customizations/customizations.ts";
import type { Extensions } from "./extensions/extensions.ts";
import type { Inventory } from "./extensions/inventory/inventory.ts";
import type { ChatFiles } from "./files/chat-files.ts";
import type { GoogleWorkspaceConnection } from "./google/workspace-connection.ts";
import type { InferenceGate } from "./inference-gate.ts";
import type { ZundraLocalSettings } from "./permissions/local-settings.ts";
import type { ChatPreviews } from "./projects/previews/chat-previews.ts";
import type { ProjectPreviews } from "./projects/previews/previews.ts";
import type { ProjectStore } from "./projects/project-store.ts";
import type { Projects } from "./projects/projects.ts";
import type { WorkingFolders } from "./projects/working-folders.ts";
import type { Subscription } from "./subscription/subscription.ts";
import type { ProgramTools } from "./tools/turn-tools.ts";
import type { Tidying } from "./tidying.ts";
import type { ChatActions } from "./turns/chat-actions.ts";
import type { ChatTasks } from "./turns/chat-tasks.ts";
import type { Requests } from "./turns/requests.ts";
import type { SideQuestions } from "./turns/side-questions.ts";
import type { Steering } from "./turns/steering.ts";
import type { AgentRoom } from "./turns/turn-neighbours.ts";
import type { Turns } from "./turns/turns.ts";
import type { UsageRecorder } from "./usage/usage-recorder.ts";
import type { UsageStore } from "./usage/usage-store.ts";
import type { WorkbenchOptions } from "./workbench-options.ts";

/**
 * Owns all chats, their turns and the agents that work on them. It is nothing but its families: each has its own
 * state, and gets just what it uses. Callers go through the family: `workbench.turns.send(…)`.
 *
 * A new family is a file in `families/`, its members here, and its place in `create-workbench.ts`.
 */
export interface Workbench {
  /**
   * Everything that happens is told by one event, synchronously and with living records: a listener keeps nothing
   * of them, and never throws.
   */
  events: EventEmitter<{ event: [WorkbenchEvent] }>;
  /** Stops everything, for good or for a changed key. */
  ending: Ending;

  /** All chats on disk. */
  store: ChatStore;
  /** Removes what deleted chats have left. */
  remains: ChatRemains;
  /** Creates, opens, lists and deletes them. */
  chats: Chats;
  settings: ChatSettings;

  /** Takes messages, drives one `AgentRuntime` a chat and ends every turn. */
  turns: Turns;
  /** Stops running turns, and adds to them. */
  steering: Steering;
  /** What waits for the user. */
  requests: Requests;
  /** Records which files turns change, and puts them back. */
  checkpoints: CheckpointStore;
  /** Work on whole chats. */
  actions: ChatActions;
  /** Helpers of agents, and commands that go on beside them. */
  tasks: ChatTasks;
  /** Answered beside a chat. */
  sideQuestions: SideQuestions;

  /** Knows who serves a chat, the models, and how each agent is prepared and signed in. */
  agents: AgentRoom;
  /** The program's own tools, leased to a turn. */
  tools: ProgramTools;
  /** The user's tool servers and skills. */
  extensions: Extensions;
  /** Lists all of them, with what the program itself brings. */
  inventory: Inventory;
  /** What the user has written for our own engine. */
  customizations: ZundraCustomizations;

  /** The user's own documents, mail and calendar at Google. */
  googleWorkspace: GoogleWorkspaceConnection;

  /** The user's AI plan with Google. Missing where our own engine can't work on one. */
  subscription: Subscription | undefined;

  /** What our own engine may always do, must ask for, or never does. */
  permissionRules: ZundraLocalSettings;

  /** What a message carries. */
  files: ChatFiles;
  projects: Projects;
  /** Where chats may work. */
  folders: WorkingFolders;
  /** Runs the web projects in the folders of chats and projects. */
  previews: ChatPreviews;
  /** The servers of those that run, by their folders. */
  previewServers: ProjectPreviews;

  /** Messages for busy chats. */
  queue: ChatQueue;
  goals: Goals;
  goalRunner: GoalRunner;
  schedules: ScheduleManager;
  /** Makes schedules as users ask for them. */
  scheduleRequests: ScheduleRequests;
  /** Has models write the prompts of their runs. */
  scheduleDrafts: ScheduleDrafts;
  /** Lets chats write to each other. */
  peers: PeerLinks;

  usage: UsageStore;
  /** Removes what nobody needs any more. */
  tidying: Tidying;
}

/** What only families have of each other. */
export interface Families extends Workbench {
  options: WorkbenchOptions;
  emit: (event: WorkbenchEvent) => void;
  /** Keeps Google's side closed while its key changes. */
  gate: InferenceGate;

  /** Save and tell every change of a chat. */
  reports: ChatReports;
  /** What was chosen for busy chats. */
  selections: StagedSelections;
  titles: ChatTitles;
  titleRequests: TitleRequests;
  /** Where new chats get their folders. */
  workspaceDirectory: string;

  projectStore: ProjectStore;
  scheduledRuns: ScheduledRuns;
  usageRecorder: UsageRecorder;
}
