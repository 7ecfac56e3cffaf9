import type { Translate } from "@zundra/localization/strings";
import type { CanvasItem } from "../../facts/artifacts/canvas-item.ts";
import type { Agents } from "../agents/agents.ts";
import type { Canvas } from "../canvas/canvas.ts";
import type { Composer } from "../composer/composer.ts";
import { focusPrompt } from "../composer/focus-prompt.ts";
import type { Notices } from "../notices.ts";
import type { SideQuestion } from "../snapshot.ts";
import { refusesOffline } from "../projects/offline-project.ts";
import type { WorkspaceApi } from "../workspace-api.ts";
import type { SnapshotPatch, WorkspaceState } from "../workspace-state.ts";
import {
  answered,
  historyOf,
  messagesOf,
  sideQuestionItem,
  titleOf,
  withDelta,
} from "./side-messages.ts";

type TasksApi = NonNullable<WorkspaceApi["agentTasks"]>;
type SideQuestionEvent = Parameters<Parameters<NonNullable<TasksApi["onSideQuestionEvent"]>>[0]>[0];

export interface SideQuestionsOptions {
  api: WorkspaceApi | undefined;
  state: WorkspaceState;
  translate: Translate;
  notices: Pick<Notices, "setNotice" | "notifyError" | "friendlyError">;
  composer: Composer;
  agents: Pick<Agents, "setWorkflowMode">;
  canvas: Pick<Canvas, "openCanvas" | "closeCanvasTab">;
}

export interface AskOptions {
  followUp?: boolean;
  sideQuestionId?: string;
  /** The empty tab in which it was asked. */
  draftTabId?: string;
}

/**
 * Short exchanges beside a chat. They live in the page alone, under `sideQuestions`: those of a chat in the order in
 * which they were asked.
 */
export class SideQuestions {
  readonly #options: SideQuestionsOptions;
  #lastId = 0;

  constructor(options: SideQuestionsOptions) {
    this.#options = options;
  }

  /** False when it wasn't asked. */
  readonly askSideQuestion = async (
    given: string,
    { followUp = false, sideQuestionId, draftTabId }: AskOptions = {},
  ): Promise<boolean> => {
    const { api, state, translate, notices } = this.#options;
    const question = given.trim();
    if (!question) return false;
    const { chat, selected } = state.getSnapshot();
    const ask = api?.agentTasks?.sideQuestion;
    if (!ask || !chat || selected === null) {
      notices.setNotice(translate("local.side.noChat"), true);
      return false;
    }
    if (refusesOffline(this.#options, chat.id)) return false;
    const earlier = followUp ? this.#followed(chat.id, sideQuestionId) : undefined;
    if (earlier?.running) {
      notices.setNotice(translate("local.side.busy"), true);
      return false;
    }
    const history = earlier ? historyOf(earlier) : [];
    const { agent = "zundra", model, effort } = chat;
    const asked: SideQuestion = {
      ...(earlier?.title && { title: earlier.title }),
      id: earlier?.id ?? this.#newId(),
      chatId: chat.id,
      question,
      text: "",
      thought: "",
      running: true,
      agent,
      ...(model && { model }),
      ...(effort && { effort }),
      messages: [...history, { role: "user", text: question }],
    };
    if (!followUp && !draftTabId) this.#leaveComposer();
    this.#open(asked, draftTabId);
    void this.#answer(asked, history, ask);
    return true;
  };

  readonly eventHeard = (event: SideQuestionEvent): void => {
    const { chatId, sideQuestionId } = event;
    const own = this.#of(chatId);
    const asked = sideQuestionId
      ? own.find(({ id }) => id === sideQuestionId)
      : own.find(({ running }) => running);
    if (!asked?.running) return;
    if (event.type === "title") {
      if (event.title.trim()) this.#put({ ...asked, title: event.title.trim() });
    } else if (event.type === "meta") {
      const { billingSource, model } = event;
      this.#put({ ...asked, billingSource, model });
    } else {
      const field = event.type === "delta" ? "text" : "thought";
      this.#put(withDelta(asked, field, event.delta));
    }
  };

  readonly startNewSideChat = (): void => {
    const { state, translate, agents, canvas } = this.#options;
    if (refusesOffline(this.#options)) return;
    const { selected, canvasTabs } = state.getSnapshot();
    if (selected === null) {
      agents.setWorkflowMode("side");
      focusPrompt();
      return;
    }
    const isEmptyTab = ({ chatId, sideQuestionId }: CanvasItem) =>
      chatId === selected && sideQuestionId?.startsWith("new-");
    const id = `new-${this.#newId()}`;
    const empty: CanvasItem = {
      id: `side-question:${id}`,
      chatId: selected,
      kind: "side-question",
      title: translate("sideQuestion.new"),
      sideQuestionId: id,
    };
    canvas.openCanvas(canvasTabs.find(isEmptyTab) ?? empty);
  };

  /** `step`: from the one that is shown. */
  readonly showSideQuestion = (step = 0): void => {
    const { selected, sideQuestion } = this.#options.state.getSnapshot();
    const own = this.#of(selected);
    if (own.length === 0) return;
    const place = own.findIndex(({ id }) => id === sideQuestion?.id);
    const wanted = (place < 0 ? own.length - 1 : place) + step;
    const shown = own[Math.max(0, Math.min(wanted, own.length - 1))];
    if (shown) this.#open(shown);
  };

  readonly closeSideQuestion = (): void => {
    const { sideQuestion } = this.#options.state.getSnapshot();
    if (sideQuestion) this.#options.canvas.closeCanvasTab(sideQuestionItem(sideQuestion));
    // It may have had no tab.
    if (sideQuestion) this.forgetSideQuestion(sideQuestion.id);
  };

  readonly stopSideQuestion = async (id?: string): Promise<void> => {
    const { api, state, notices } = this.#options;
    const { sideQuestion } = state.getSnapshot();
    const asked = id === undefined ? sideQuestion : this.findSideQuestion(id);
    if (!asked?.running) return;
    const isSameAccount = state.noteAccount();
    try {
      await api?.agentTasks?.cancelSideQuestion?.(asked.chatId, asked.id);
    } catch (error) {
      if (isSameAccount()) notices.notifyError(error);
    }
  };

  readonly findSideQuestion = (id: string): SideQuestion | undefined =>
    this.#options.state.getSnapshot().sideQuestions[id];

  /** The exchange goes into the composer, behind what is there. */
  readonly promoteSideQuestionToChat = (): void => {
    const { state, translate, composer } = this.#options;
    const { sideQuestion, draft } = state.getSnapshot();
    if (!sideQuestion) return;
    const lines = messagesOf(sideQuestion).map(
      ({ role, text }) => `${role === "user" ? "Q" : "A"}: ${text}`,
    );
    const parts = [draft.trim(), translate("local.side.followUp"), ...lines].filter(Boolean);
    composer.setDraft(`${parts.join("\n\n")}\n\n`);
    this.closeSideQuestion();
  };

  /** Its tab was closed: whatever still comes is dropped. */
  readonly forgetSideQuestion = (id: string): void => {
    const { state } = this.#options;
    const { sideQuestions, sideQuestion } = state.getSnapshot();
    const { [id]: closed, ...others } = sideQuestions;
    if (!closed) return;
    if (closed.running) void this.stopSideQuestion(id);
    const isShown = sideQuestion?.id === id;
    const shown = { sideQuestion: undefined, sideQuestionPosition: undefined };
    state.commit({ sideQuestions: others, ...(isShown && shown) });
  };

  readonly chatDeleted = (chatId: string): void => {
    for (const { id } of this.#of(chatId)) this.forgetSideQuestion(id);
  };

  /** Its tab is shown. */
  readonly select = (id: string): void => {
    const asked = this.findSideQuestion(id);
    if (asked) this.#options.state.commit(this.#shown(asked));
  };

  #newId(): string {
    this.#lastId += 1;
    return String(this.#lastId);
  }

  #of(chatId: string | null): SideQuestion[] {
    const all = Object.values(this.#options.state.getSnapshot().sideQuestions);
    return all.filter((asked) => asked.chatId === chatId);
  }

  #followed(chatId: string, id: string | undefined): SideQuestion | undefined {
    const { sideQuestion } = this.#options.state.getSnapshot();
    const own = this.#of(chatId);
    return own.find((asked) => asked.id === id) ?? own.find(({ id }) => id === sideQuestion?.id);
  }

  #leaveComposer(): void {
    const { state, composer, agents } = this.#options;
    composer.setDraft("");
    if (state.getSnapshot().workflowMode === "side") agents.setWorkflowMode(null);
  }

  #shown(sideQuestion: SideQuestion): SnapshotPatch {
    const own = this.#of(sideQuestion.chatId);
    const index = Math.max(
      0,
      own.findIndex(({ id }) => id === sideQuestion.id),
    );
    return { sideQuestion, sideQuestionPosition: { index, count: own.length } };
  }

  #open(asked: SideQuestion, draftTabId?: string): void {
    const { state, canvas } = this.#options;
    const item = sideQuestionItem(asked);
    const { canvasTabs } = state.getSnapshot();
    const isDraft = (tab: CanvasItem) => [tab.id, tab.sideQuestionId].includes(draftTabId);
    if (draftTabId) {
      state.commit({ canvasTabs: canvasTabs.map((tab) => (isDraft(tab) ? item : tab)) });
    }
    this.#put(asked);
    state.commit(this.#shown(asked));
    canvas.openCanvas(item);
  }

  /** Takes the question as it is now, wherever it is shown. */
  #put(asked: SideQuestion): void {
    const { state } = this.#options;
    const { sideQuestions, sideQuestion, canvasTabs, canvasItem } = state.getSnapshot();
    const title = titleOf(asked);
    const retitled = (tab: CanvasItem) =>
      tab.sideQuestionId === asked.id && tab.title !== title ? { ...tab, title } : tab;
    const tabs = canvasTabs.map(retitled);
    state.commit({
      sideQuestions: { ...sideQuestions, [asked.id]: asked },
      ...(sideQuestion?.id === asked.id && { sideQuestion: asked }),
      ...(tabs.some((tab, place) => tab !== canvasTabs[place]) && { canvasTabs: tabs }),
      ...(canvasItem &&
        retitled(canvasItem) !== canvasItem && { canvasItem: retitled(canvasItem) }),
    });
  }

  async #answer(
    asked: SideQuestion,
    history: ReturnType<typeof historyOf>,
    ask: NonNullable<TasksApi["sideQuestion"]>,
  ): Promise<void> {
    const { state, notices } = this.#options;
    const { id, chatId, question, messages } = asked;
    const isSameAccount = state.noteAccount();
    const startedAt = new Date().toISOString();
    const told = history.map(({ role, text }) => ({ role, text }));
    const result = await ask(chatId, question, told, id).catch((error: unknown) => ({ error }));
    const now = this.findSideQuestion(id);
    // Closed meanwhile.
    if (!isSameAccount() || !now) return;
    if ("error" in result) {
      const { text, thought } = now;
      const error = notices.friendlyError(result.error);
      const end = { asked: messages, startedAt, text: text.trim(), thought: thought.trim(), error };
      this.#put(answered(now, end));
      return;
    }
    const { text, thought = now.thought, billingSource, model, title } = result;
    const known = title?.trim() || now.title;
    const taken = { ...now, billingSource, model, ...(known && { title: known }) };
    this.#put(answered(taken, { asked: messages, startedAt, text, thought }));
  }
}
