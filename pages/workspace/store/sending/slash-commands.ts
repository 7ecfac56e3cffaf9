import type { Translate } from "@zundra/localization/strings";
import { isChatActive } from "@zundra/protocol/chat-list";
import { isZundraAgent } from "@zundra/protocol/engine-identity";
import { activityText } from "@zundra/protocol/turn-text";
import { effortOptionsForModel, isAutomaticModel } from "../../facts/models/model-catalog.ts";
import { availableModels } from "../../facts/models/models.ts";
import { chatOrConfig } from "../../facts/open-chat.ts";
import type { Agents } from "../agents/agents.ts";
import type { Canvas } from "../canvas/canvas.ts";
import type { ChatList } from "../chat-list/chat-list.ts";
import type { Chats } from "../chats/chats.ts";
import type { Composer } from "../composer/composer.ts";
import type { Records } from "../records/records.ts";
import type { Goals } from "../goals/goals.ts";
import type { Notices } from "../notices.ts";
import { refusesOffline } from "../projects/offline-project.ts";
import type { Projects } from "../projects/projects.ts";
import type { Schedules } from "../schedules/schedules.ts";
import type { SideQuestions } from "../side-questions/side-questions.ts";
import type { OpenChat, WorkspaceSnapshot } from "../snapshot.ts";
import type { Turns } from "../turns/turns.ts";
import type { Ui } from "../ui.ts";
import type { WorkspaceApi } from "../workspace-api.ts";
import type { WorkspaceState } from "../workspace-state.ts";

export interface SlashCommandsOptions {
  api: WorkspaceApi | undefined;
  state: WorkspaceState;
  translate: Translate;
  notices: Pick<Notices, "setNotice" | "notifyError">;
  ui: Pick<Ui, "setUi" | "openCodeSearch" | "openTaskPanel">;
  records: Pick<Records, "whole">;
  composer: Composer;
  chatList: Pick<ChatList, "renameChat">;
  chats: Chats;
  projects: Pick<Projects, "addWorkingDirectory">;
  agents: Agents;
  canvas: Pick<Canvas, "openCanvasFile">;
  turns: Pick<Turns, "rewindTo">;
  goals: Goals;
  sideQuestions: SideQuestions;
  schedules: Pick<Schedules, "createScheduleFromText">;
  startImageDraft: () => Promise<void>;
  /** Sends the draft, which is no command any more. */
  sendDraft: () => Promise<void>;
  /** Sends a text with a model for that turn alone. */
  sendWithModel: (text: string, model: string) => Promise<void>;
}

/** `rest`: what stands behind the word. False: the text is no command, and goes to the agent. */
type Command = (rest: string, word: string) => unknown;

const unquoted = (path: string) => /^"([^]*)"$/.exec(path)?.[1] ?? path;

/** Places in the settings that have a word of their own. Each is a page that is there. */
const settingsPlaces: Readonly<Record<string, readonly [tab: string, section?: string]>> = {
  settings: ["general"],
  config: ["general"],
  usage: ["usage"],
  quota: ["account", "google-billing"],
  credits: ["account", "zundra-credits"],
  tools: ["capabilities"],
  skills: ["skills"],
  mcp: ["mcp"],
  plugin: ["plugins"],
  plugins: ["plugins"],
};

/** What can be said to the program in place of the agent: words that begin with "/". */
export class SlashCommands {
  readonly #options: SlashCommandsOptions;
  /** Other agents have commands of their own: these are only for ours. */
  readonly #own: Readonly<Record<string, Command>>;
  readonly #shared: Readonly<Record<string, Command>>;

  constructor(options: SlashCommandsOptions) {
    this.#options = options;
    this.#own = {
      ...this.#ownCommands(),
      ...Object.fromEntries(
        Object.entries({
          ...settingsPlaces,
          ...(options.api?.personalBots && { mates: ["mates"] as const }),
          ...(options.api?.browser?.sites && { browser: ["browser"] as const }),
          ...(options.api?.computer?.status && { computer: ["computer"] as const }),
        }).map(([word, [tab, section = null]]) => [
          word,
          alone(() => this.#openSettings(tab, section)),
        ]),
      ),
    };
    this.#shared = this.#sharedCommands();
  }

  /** False when the text is no command for the program. What fails is told. */
  readonly run = async (given: string): Promise<boolean> => {
    const { state, notices } = this.#options;
    const [, word = "", rest = ""] = /^\/([\w-]+)(?:\s+([^]*))?$/.exec(given.trim()) ?? [];
    const name = word.toLowerCase();
    const own = isZundraAgent(state.getSnapshot().agent) ? this.#own : {};
    const command = [own, this.#shared].find((commands) => Object.hasOwn(commands, name))?.[name];
    if (!command) return false;
    const isSameAccount = state.noteAccount();
    try {
      return (await command(rest.trim(), name)) !== false;
    } catch (error) {
      if (isSameAccount()) notices.notifyError(error);
      return true;
    }
  };

  get #snapshot(): WorkspaceSnapshot {
    return this.#options.state.getSnapshot();
  }

  #clear(): void {
    this.#options.composer.setDraft("");
  }

  #refuse(key: string): void {
    const { translate, notices } = this.#options;
    notices.setNotice(translate(key), true);
  }

  #ownCommands(): Record<string, Command> {
    const { state, ui, chatList, projects, canvas } = this.#options;
    const showDetails = (chatDetailsPanel: "context" | "diff" | "artifacts") =>
      alone(() => {
        this.#clear();
        state.commit({ chatDetailsPanel });
      });
    const search = this.#withFiles((query) => {
      this.#clear();
      ui.openCodeSearch(query);
    });
    const rewind: Command = (place) => this.#rewind(place);
    return {
      context: showDetails("context"),
      diff: showDetails("diff"),
      artifact: showDetails("artifacts"),
      rewind,
      undo: rewind,
      teamwork: () => this.#refuse("agent.zundraApproval"),
      codesearch: search,
      cs: search,
      search,
      "add-dir": this.#withFiles(async (path) => {
        if (!this.#snapshot.chat) return this.#refuse("local.command.noChat");
        await projects.addWorkingDirectory(unquoted(path) || undefined);
        return this.#clear();
      }),
      model: (rest) => (rest ? this.#useModel(rest) : this.#openMenu("model")),
      effort: (rest) => (rest ? this.#useEffort(rest) : this.#openMenu("effort")),
      rename: this.#inChat(async ({ id }, title) => {
        this.#clear();
        // Whoever writes tells of a failure.
        await chatList.renameChat(id, title).catch(() => undefined);
      }),
      open: this.#inChat(async ({ id }, path) => {
        if (refusesOffline(this.#options)) return;
        this.#clear();
        await canvas.openCanvasFile(id, unquoted(path));
      }),
      copy: (which) => {
        const { chat } = this.#snapshot;
        return chat ? this.#copy(chat, which) : false;
      },
    };
  }

  #sharedCommands(): Record<string, Command> {
    const { ui, composer, chats, agents, goals, schedules, startImageDraft } = this.#options;
    const side: Command = (question, word) => this.#askBeside(question, word);
    const changeMode = (executionMode: "default" | "plan") =>
      alone(async () => {
        await agents.changeChat({ executionMode });
        this.#clear();
      });
    const openTasks = alone(() => {
      this.#clear();
      return ui.openTaskPanel();
    });
    const searchChats = alone(() => {
      this.#clear();
      ui.setUi({ searchShown: true, search: "" });
    });
    const begin = alone(() => {
      this.#clear();
      chats.newChat();
    });
    const act = (action: "compact" | "fork") =>
      alone(() => {
        const { chat } = this.#snapshot;
        if (!chat) return false;
        this.#clear();
        return chats.runAction(chat.id, action);
      });
    return {
      // Nothing else leads to that menu, and other agents offer none of their own here.
      permissions: alone(() => this.#openMenu("permission")),
      btw: side,
      side,
      goal: this.#withFiles((objective) => {
        if (objective) return goals.startGoal(objective);
        this.#clear();
        return agents.setWorkflowMode("goal");
      }),
      schedule: this.#withFiles((text) => {
        if (text) return schedules.createScheduleFromText(text).then(() => true);
        this.#clear();
        return agents.setWorkflowMode("schedule");
      }),
      review: this.#withFiles((instructions) => this.#review(instructions)),
      execute: changeMode("default"),
      plan: changeMode("plan"),
      tasks: openTasks,
      agents: openTasks,
      resume: searchChats,
      switch: searchChats,
      conversation: searchChats,
      new: begin,
      clear: begin,
      image: alone(this.#withFiles(() => startImageDraft())),
      attach: alone(() => {
        this.#clear();
        return composer.attachFiles();
      }),
      compact: act("compact"),
      fork: act("fork"),
      branch: act("fork"),
    };
  }

  /** For what can't be done while the project's device is away. */
  #withFiles(command: Command): Command {
    return (rest, word) => refusesOffline(this.#options) || command(rest, word);
  }

  #inChat(command: (chat: OpenChat, rest: string) => Promise<void>): Command {
    return (rest) => {
      const { chat } = this.#snapshot;
      return chat && rest ? command(chat, rest) : false;
    };
  }

  #openSettings(settingsTab: string, settingsSection: string | null): void {
    this.#clear();
    this.#options.ui.setUi({ settingsOpen: true, settingsTab, settingsSection });
  }

  #openMenu(kind: "model" | "effort" | "permission"): void {
    this.#clear();
    const { model } = chatOrConfig(this.#snapshot);
    if (kind === "effort" && isAutomaticModel(model ?? ""))
      this.#refuse("local.command.effortAuto");
    else this.#options.state.commit({ composerMenuRequest: { kind, id: Date.now() } });
  }

  async #rewind(place: string): Promise<boolean> {
    if (!/^\d*$/.test(place)) return false;
    if (refusesOffline(this.#options)) return true;
    const { selected } = this.#snapshot;
    // Turns are counted from the first, which may not be here yet.
    if (place && selected !== null) await this.#options.records.whole(selected);
    if (this.#snapshot.selected !== selected) return true;
    const { chat } = this.#snapshot;
    const turn = place ? chat?.turns[Number(place) - 1] : chat?.turns.at(-1);
    if (!chat || !turn || isChatActive(chat)) this.#refuse("local.command.rewind");
    else if (await this.#options.turns.rewindTo(turn.id)) this.#clear();
    return true;
  }

  async #useEffort(given: string): Promise<void> {
    const { model = "" } = chatOrConfig(this.#snapshot);
    const effort = effortOptionsForModel(this.#snapshot, model).find((own) => own === given);
    if (!effort) return this.#refuse("local.command.effort");
    await this.#options.agents.changeChat({ effort });
    return this.#clear();
  }

  async #useModel(given: string): Promise<void> {
    const { agents, sendWithModel } = this.#options;
    const [model = "", ...words] = given.split(/\s+/);
    const { chat } = this.#snapshot;
    if (!availableModels(this.#snapshot).some(({ id }) => id === model)) {
      this.#refuse("local.command.model");
    } else if (words.length === 0) {
      await agents.changeChat({ model });
      this.#clear();
    } else if (chat && isChatActive(chat)) this.#refuse("local.command.modelBusy");
    else await sendWithModel(words.join(" "), model);
  }

  async #copy({ id, turns }: OpenChat, which: string): Promise<void> {
    const text = which.toLowerCase() === "btw" ? this.#sideAnswer(id) : nthAnswer(turns, which);
    if (!text) return;
    await navigator.clipboard.writeText(text);
    this.#clear();
  }

  #sideAnswer(chatId: string): string | undefined {
    const { sideQuestion, sideQuestions } = this.#snapshot;
    const own = Object.values(sideQuestions).filter((asked) => asked.chatId === chatId);
    return (own.find(({ id }) => id === sideQuestion?.id) ?? own.at(-1))?.text;
  }

  async #askBeside(question: string, word: string): Promise<void> {
    const { agents, sideQuestions } = this.#options;
    if (question) {
      await sideQuestions.askSideQuestion(question);
      return;
    }
    this.#clear();
    const { chat, sideQuestion } = this.#snapshot;
    const hasEarlier = chat !== null && this.#sideAnswer(chat.id) !== undefined;
    if (word === "btw" && hasEarlier && !sideQuestion) sideQuestions.showSideQuestion();
    else agents.setWorkflowMode("side");
  }

  async #review(instructions: string): Promise<void> {
    const { api, translate, notices, composer, chats, agents, sendDraft } = this.#options;
    if (!api) {
      notices.setNotice(translate("common.previewOnly"));
    } else if (instructions) {
      composer.setDraft(instructions);
      agents.setWorkflowMode("review");
      await sendDraft();
    } else {
      const capture = composer.capture();
      const chatId = await chats.ensureChat(capture);
      composer.complete(capture);
      await chats.runAction(chatId, "review");
    }
  }
}

/** A word that means something only when nothing else is said. */
const alone =
  (command: Command): Command =>
  (rest, word) =>
    rest === "" && command(rest, word);

/** Counted from the end; what is no number means the last one. */
function nthAnswer(turns: OpenChat["turns"], which: string): string | undefined {
  const texts = turns
    .flatMap(({ items }) => items)
    .filter(({ type }) => type === "agentMessage")
    .map(activityText)
    .filter(Boolean);
  return texts.at(-Math.max(1, Math.trunc(Number(which)) || 1));
}
