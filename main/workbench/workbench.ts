import { EventEmitter } from "node:events";
import { join } from "node:path";
import { t } from "@zundra/localization/strings";
import type { WorkbenchEvent } from "@zundra/protocol/records/events";
import { desktopPlatform } from "../platform/desktop-platform.ts";
import { Agents } from "./agents/agents.ts";
import { GoalRunner } from "./automation/goal-runner.ts";
import { Goals } from "./automation/goals.ts";
import { PeerLinks } from "./automation/peer-links.ts";
import { ScheduleManager } from "./automation/schedule-manager.ts";
import { ScheduledRuns } from "./automation/scheduled-runs.ts";
import { ChatQueue } from "./chats/chat-queue.ts";
import { ChatReports } from "./chats/chat-reports.ts";
import { ChatSettings } from "./chats/chat-settings.ts";
import { ChatStore } from "./chats/chat-store.ts";
import { ChatTitles } from "./chats/chat-titles.ts";
import { Chats } from "./chats/chats.ts";
import { StagedSelections } from "./chats/staged-selections.ts";
import { TitleRequests } from "./chats/title-requests.ts";
import { CheckpointStore } from "./checkpoints/checkpoint-store.ts";
import { Ending } from "./ending.ts";
import { Extensions, noCodexHomes } from "./extensions/extensions.ts";
import { ChatFiles } from "./files/chat-files.ts";
import { InferenceGate } from "./inference-gate.ts";
import { ProjectStore } from "./projects/project-store.ts";
import { Projects } from "./projects/projects.ts";
import { WorkingFolders } from "./projects/working-folders.ts";
import { programTools } from "./tools/program-tools.ts";
import type { ProgramTools } from "./tools/turn-tools.ts";
import { ChatActions } from "./turns/chat-actions.ts";
import { Requests } from "./turns/requests.ts";
import { SideQuestions } from "./turns/side-questions.ts";
import { Steering } from "./turns/steering.ts";
import type { AgentRoom } from "./turns/turn-neighbours.ts";
import { Turns } from "./turns/turns.ts";
import { UsageRecorder } from "./usage/usage-recorder.ts";
import { UsageStore } from "./usage/usage-store.ts";
import type { WorkbenchOptions } from "./workbench-options.ts";

/**
 * Owns all chats, their turns and the agents that work on them. It only puts its families together;
 * each has its own state, and gets just what it uses. Callers go through the family:
 * `workbench.turns.send(…)`.
 *
 * - `chats/`: `chats` creates, opens, lists and deletes, `settings` changes; `reports` save and tell every
 *   change; `queue` holds messages for busy chats
 * - `turns/`: `turns` takes messages, drives one `AgentRuntime` a chat and ends every turn; `steering` stops and
 *   adds to running ones; `requests` has what waits for the user; `actions` work on whole chats, and
 *   `sideQuestions` are answered beside them
 * - `codex/`, `claude/`: the makers of runtimes; `agents/` knows which of them serves a chat, its
 *   models, its status, how it is prepared and signed in
 * - `tools/`: the program's own tools, leased to a turn
 * - `files/`, `projects/`: what a message carries, and where a chat works
 * - `extensions/`: the user's tool servers and skills
 * - `automation/`: queue, goals, schedules and other chats, as far as they send messages
 * - `ending.ts`: how everything stops, for good or for a changed key
 *
 * Everything that happens is told by one event, synchronously and with living records: a listener
 * keeps nothing of them, and never throws.
 */
export class Workbench extends EventEmitter<{ event: [WorkbenchEvent] }> {
  readonly store: ChatStore;
  readonly usage: UsageStore;
  readonly agents: AgentRoom;
  readonly chats: Chats;
  readonly files: ChatFiles;
  readonly extensions: Extensions;
  readonly tools: ProgramTools;
  readonly settings: ChatSettings;
  readonly queue: ChatQueue;
  readonly turns: Turns;
  readonly steering: Steering;
  readonly requests: Requests;
  readonly actions: ChatActions;
  readonly sideQuestions: SideQuestions;
  readonly projects: Projects;
  readonly folders: WorkingFolders;
  readonly goalRunner: GoalRunner;
  readonly goals: Goals;
  readonly schedules: ScheduleManager;
  readonly peers: PeerLinks;
  readonly ending: Ending;

  constructor(options: WorkbenchOptions) {
    super();
    // Agents that wait for other chats listen, too.
    this.setMaxListeners(0);
    const { root, paying, account, onProblem, clock } = options;
    const { workspaceDirectory = join(root, "workspaces") } = options;
    const timed = clock ? { clock } : {};
    const emit = (event: WorkbenchEvent) => {
      try {
        this.emit("event", event);
      } catch (error) {
        // What happened has happened, whoever can't hear of it.
        onProblem(error);
      }
    };

    const store = (this.store = new ChatStore(root, { onProblem, ...timed }));
    const gate = new InferenceGate();
    const extensions = (this.extensions = new Extensions({
      root,
      codex: () => this.agents.codexHomes ?? noCodexHomes(root),
      isAtWork: () =>
        store.summaries().some(({ status }) => status === "running" || status === "waiting"),
      onProblem,
    }));
    const tools: ProgramTools = (this.tools = programTools({
      options,
      reports: () => reports,
      requests: () => requests,
      usage: () => usage,
      peers: () => this.peers,
      file: (chatId, path) => files.scope.file(chatId, path),
      servers: extensions.effectiveMcpServers,
      emit,
    }));
    const { makeAgents = (around) => new Agents(around) } = options;
    const agents = (this.agents = makeAgents({ extensions, options, store, gate, tools, emit }));
    const usage = (this.usage = new UsageStore(root, { onProblem, ...timed }));
    const recorder = new UsageRecorder(usage);
    const checkpoints = new CheckpointStore(root, desktopPlatform.isCloudPlaceholder);
    const projectStore = new ProjectStore(root);

    const selections = new StagedSelections({
      useZundraRuntime: options.ownEngine?.useZundraRuntime,
      forgetLoaded: agents.forgetLoaded,
    });
    const reports = new ChatReports({
      store,
      emit,
      settle: (chat) => selections.apply(chat),
      shown: (summary) => selections.shown(summary),
      onProblem,
      clock,
    });
    const requests = (this.requests = new Requests({ reports, emit }));
    const titleRequests = new TitleRequests(paying, gate);
    const titles = new ChatTitles({
      reports,
      requests: titleRequests,
      usage: recorder,
      emit,
      rename: (chat) => agents.runtimeFor(chat).rename?.(chat),
    });

    const files = (this.files = new ChatFiles({
      root,
      store,
      projects: () => projectStore.list(true),
      skills: extensions.effectiveSharedSkills,
      forgetLoaded: agents.forgetLoaded,
      workspaceRoot: (path) => this.folders.workspaceRoot(path),
    }));
    const turns = (this.turns = new Turns({
      store,
      reports,
      selections,
      checkpoints,
      requests,
      titles,
      usage: recorder,
      gate,
      agents,
      paying,
      account,
      takeMail: (chat) => this.peers.takeMail(chat),
      itemChanged: (live, item) => this.peers.itemChanged(live, item),
      tools,
      files: files.attachments,
      extensions,
      artifacts: join(root, "artifacts"),
      emit,
      onProblem,
    }));
    const isBusy = (chatId: string) => turns.isBusy(chatId);

    const runs = new ScheduledRuns({
      turns,
      store,
      selections,
      queue: () => this.queue,
      schedules: () => this.schedules,
    });
    const queue = (this.queue = new ChatQueue({
      root,
      isBusy,
      send: async (item) => {
        const { chatId, text, attachments, displayText, id: queueId, schedule } = item;
        const { turn } = schedule
          ? await runs.sendQueued(item, schedule)
          : await turns.send(chatId, { text, attachments, displayText, queueId });
        return { turnId: turn.id };
      },
    }));
    const goalRunner = (this.goalRunner = new GoalRunner({
      root,
      isBusy,
      sendContinuation: (chatId, text, displayText) =>
        turns.send(chatId, { text, displayText, workflowKind: "goal" }),
      ...timed,
    }));
    const schedules = (this.schedules = new ScheduleManager({
      root,
      dispatch: runs.dispatch,
      ...timed,
    }));
    this.goals = new Goals({ runner: goalRunner, turns, reports });
    this.steering = new Steering({ turns, store, reports, queue, emit });
    this.peers = new PeerLinks({
      root,
      uid: () => account.getPeerUid?.(),
      store,
      reports,
      requests,
      turns,
      steering: this.steering,
      queue,
      subscribe: (listener) => {
        this.on("event", listener);
        return () => this.off("event", listener);
      },
      emit,
      onProblem,
    });

    queue.on("changed", (state) => {
      emit({ type: "queue-updated", chatId: state.chatId, state });
      runs.queueChanged(state);
    });
    queue.on("problem", (problem) => emit({ type: "queue-problem", ...problem }));
    goalRunner.on("changed", (change) => emit({ type: "goal-updated", ...change }));
    goalRunner.on("problem", (message) => onProblem(new Error(message)));
    schedules.on("changed", (tasks) => emit({ type: "schedules-updated", tasks }));
    schedules.on("problem", (message) => emit({ type: "schedule-problem", message }));

    turns.onEnded(runs.turnEnded);
    turns.onEnded(({ chat, turn, status }) => {
      queue.onTurnCompleted({ chatId: chat.id, turnId: turn.id, status, queueId: turn.queueId });
    });
    turns.onEnded(this.goals.turnEnded);
    turns.onEnded(this.peers.turnEnded);
    turns.onIdle((chatId) => queue.onChatIdle(chatId));

    this.actions = new ChatActions({ turns, store, reports, checkpoints, agents, paying });
    const sideQuestions = (this.sideQuestions = new SideQuestions({
      store,
      agents,
      paying,
      gate,
      titles: titleRequests,
      usage: recorder,
      isStopping: () => this.ending.isStopping,
    }));
    this.settings = new ChatSettings({
      store,
      projects: projectStore,
      reports,
      selections,
      models: agents.models,
      titled: titles.titled,
      forgetLoaded: agents.forgetLoaded,
    });
    const chats = (this.chats = new Chats({
      store,
      projects: projectStore,
      reports,
      selections,
      models: agents.models,
      emit,
      workspaceDirectory,
      scheduledTasks: (chatId) => (schedules.available ? schedules.list(chatId).length : 0),
      forgetLoaded: agents.forgetLoaded,
      retitle: titles.retitle,
    }));
    const projects = (this.projects = new Projects({
      store: projectStore,
      chatStore: store,
      chats,
      reports,
      emit,
    }));
    this.folders = new WorkingFolders({
      root,
      workspaceDirectory,
      chats: () => store.summaries(true),
      projects: () => projects.list().filter(({ state }) => state !== "removed"),
      addProject: (folder, name) => projects.add(folder, name),
    });

    chats.addCompanion({
      refusal: (chatId) => (isBusy(chatId) ? t("error.stopBeforeDelete") : undefined),
      forget: (chatId) => {
        checkpoints.discardActiveTurn(chatId);
        agents.runtimeFor(store.summary(chatId) ?? {}).forget?.(chatId);
      },
    });
    chats.addCompanion({
      refusal: (chatId) =>
        sideQuestions.isRunning(chatId)
          ? "Close the running side question before deleting this chat."
          : undefined,
      forget: () => undefined,
    });
    chats.addCompanion({
      isUsed: (chatId) => queue.state(chatId).items.length > 0,
      forget: (chatId) => {
        for (const { id } of queue.state(chatId).items) queue.remove(id);
      },
    });
    chats.addCompanion({ forget: (chatId) => void goalRunner.deleteChat(chatId) });
    chats.addCompanion({
      isUsed: (chatId) => schedules.available && schedules.list(chatId).length > 0,
      forget: (chatId) => schedules.available && schedules.deleteForChat(chatId),
    });

    this.ending = new Ending({
      gate,
      agents,
      tools,
      turns,
      titles,
      reports,
      queue,
      goals: goalRunner,
      schedules,
      checkpoints,
      store,
      usage,
      sideQuestions,
      emit,
    });
  }
}
