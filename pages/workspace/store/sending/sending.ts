import type { Translate } from "@zundra/localization/strings";
import { isBotChatId, isChatActive } from "@zundra/protocol/chat-list";
import { UserError } from "@zundra/protocol/user-error";
import type { Agents } from "../agents/agents.ts";
import type { ChatList } from "../chat-list/chat-list.ts";
import type { Canvas } from "../canvas/canvas.ts";
import type { Chats } from "../chats/chats.ts";
import type { ComposerCapture, ComposerSession } from "../composer/composer-session.ts";
import type { Composer } from "../composer/composer.ts";
import type { Records } from "../records/records.ts";
import type { ComposerWork } from "../composer-work.ts";
import { hasContent } from "../drafts/draft-keys.ts";
import type { Drafts } from "../drafts/drafts.ts";
import { hasArrived } from "../has-arrived.ts";
import type { Goals } from "../goals/goals.ts";
import type { Notices } from "../notices.ts";
import type { Projects } from "../projects/projects.ts";
import type { Schedules } from "../schedules/schedules.ts";
import type { SideQuestions } from "../side-questions/side-questions.ts";
import type { Turns } from "../turns/turns.ts";
import { isEmptyMessage, userMessageOf } from "../turns/user-message.ts";
import type { WorkspaceSnapshot } from "../snapshot.ts";
import type { Ui } from "../ui.ts";
import type { WorkspaceApi } from "../workspace-api.ts";
import type { WorkspaceState } from "../workspace-state.ts";
import { AssistantMessages } from "./assistant-messages.ts";
import type { Deliveries } from "./deliveries.ts";
import { NewTurns } from "./new-turns.ts";
import type { Outbox } from "./outbox.ts";
import type { Message } from "./outgoing.ts";
import type { Refusals } from "./refusals.ts";
import { viewOf } from "./session-view.ts";
import { SelectionCheck } from "./selection-check.ts";
import { decideSend } from "./send-refusals.ts";
import type { Waking } from "./waking.ts";
import { SlashCommands } from "./slash-commands.ts";
import { WorkerMessages } from "./worker-messages.ts";

export interface SendingOptions {
  api: WorkspaceApi | undefined;
  state: WorkspaceState;
  translate: Translate;
  notices: Pick<Notices, "setNotice" | "notifyError">;
  records: Pick<Records, "get" | "whole">;
  drafts: Pick<Drafts, "move">;
  composer: Composer;
  work: ComposerWork;
  chatList: ChatList;
  chats: Chats;
  agents: Agents;
  turns: Turns;
  goals: Goals;
  sideQuestions: SideQuestions;
  schedules: Schedules;
  outbox: Outbox;
  deliveries: Deliveries;
  waking: Waking;
  refusals: Refusals;
  projects: Projects;
  canvas: Canvas;
  ui: Ui;
}

const planApproval =
  "Implement the plan above completely and run the relevant verification checks.";

/** Turns what the composer holds into work. */
export class Sending {
  readonly #options: SendingOptions;
  readonly #newTurns: NewTurns;
  readonly #selection: SelectionCheck;
  readonly #workers: WorkerMessages;
  readonly #assistants: AssistantMessages;

  /** False when the text is no command for the program, and goes to the agent. */
  readonly runSlashCommand: SlashCommands["run"];

  /** Composers whose message is still being looked at. */
  readonly #checking = new Set<ComposerSession>();

  constructor(options: SendingOptions) {
    this.#options = options;
    this.#newTurns = new NewTurns(options);
    this.#selection = new SelectionCheck(options);
    this.#workers = new WorkerMessages(options);
    this.#assistants = new AssistantMessages(options);
    const commands = new SlashCommands({
      ...options,
      startImageDraft: () => this.startImageDraft(),
      sendDraft: () => this.#sendDraft(options.composer.capture()),
      sendWithModel: (text, model) =>
        this.#newTurns.sendDraft(options.composer.capture(), { text, attachments: [], model }),
    });
    this.runSlashCommand = commands.run;
  }

  /**
   * Sends what the composer holds now, whatever is written there meanwhile and wherever the user goes. What can't be
   * sent comes back into the composer, and the user hears why.
   */
  readonly send = async (): Promise<void> => {
    const { composer } = this.#options;
    const capture = composer.capture();
    const { session } = capture;
    // A second click comes while the first one is still being looked at.
    if (this.#checking.has(session)) return;
    this.#checking.add(session);
    const release = composer.holdAttachmentChat(session);
    try {
      let isForAgent = false;
      try {
        isForAgent = await this.#isForAgent(capture);
      } finally {
        this.#checking.delete(session);
      }
      // At once: until it has left the composer, the message could be sent again.
      if (isForAgent) await this.#sendDraft(capture);
    } finally {
      release();
    }
  };

  readonly approveAndExecutePlan = async (): Promise<void> => {
    const { state, agents } = this.#options;
    const { chat } = state.getSnapshot();
    if (!chat || isChatActive(chat)) return;
    await agents.changeChat({ executionMode: "default" });
    const { chat: now } = state.getSnapshot();
    const isReady = now?.id === chat.id && now.executionMode !== "plan";
    if (isReady) await this.#sendBeside({ text: planApproval, attachments: [] });
  };

  /** What is being written stays as it is. */
  readonly sendText = (text: string): Promise<void> => this.#sendBeside({ text, attachments: [] });

  readonly resendAssistantTurn = async (turnId: string): Promise<void> => {
    const { chat } = this.#options.state.getSnapshot();
    const turn = chat?.turns.find(({ id }) => id === turnId);
    const message = turn && userMessageOf(turn);
    if (!message || isEmptyMessage(message)) return;
    const { replyTo } = turn;
    await this.#sendBeside({ ...message, ...(replyTo && { replyTo }) });
  };

  readonly startImageDraft = async (): Promise<void> => {
    const { translate, composer, chats, agents } = this.#options;
    chats.newChat();
    const { session } = composer;
    await agents.setAgent("zundra");
    const isUntouched = composer.isCurrent({ session }) && !session.draft;
    if (isUntouched && session.agent === "zundra") {
      composer.setDraft(translate("composer.imagePrompt"));
    }
  };

  /** The agent gets the message: now, or when it is free. */
  async #sendDraft(capture: ComposerCapture): Promise<void> {
    const { work, outbox, chatList } = this.#options;
    const { session, selected } = capture;
    // What was written for a chat that was deleted is a draft of its own now.
    if (selected !== null && chatList.isGone(selected)) return;
    // Behind a new message others may go, but a second click on it must not stop the agent.
    const ahead = outbox.of(session);
    const isBehind = ahead !== undefined && !ahead.replaces && hasContent(capture);
    if (work.isBusy(session) && !isBehind) return;
    const message = this.#messageOf(capture);
    const decision = this.#decide(message, session);
    const { composer, waking } = this.#options;
    const isForLater = decision === "send" && !message.isReview && composer.isCurrent(capture);
    if (decision === "stop") await this.#options.turns.stopCurrent();
    else if (isForLater && waking.isNeeded) await waking.queueForWake();
    else if (decision) {
      await this.#newTurns.sendDraft(capture, message, { waits: decision === "queue" });
    }
  }

  /** Does with the draft whatever else is to be done with it; true when it is a message for the agent. */
  async #isForAgent(capture: ComposerCapture): Promise<boolean> {
    const { api, translate, notices, composer } = this.#options;
    const { draft, attachments } = capture;
    if (attachments.some(({ unavailable }) => unavailable)) {
      notices.setNotice(translate("drafts.attachmentsUnavailable"), true);
      return false;
    }
    if (!api) {
      notices.setNotice(translate("common.previewOnly"));
      return false;
    }
    const isCommand =
      attachments.length === 0 && draft.trim().startsWith("/") && !isBotChatId(capture.selected);
    const isPlain = !isCommand && capture.workflowMode === null;
    return (
      (await this.#isUnsent(capture)) &&
      (await this.#selection.isConfirmed(capture)) &&
      // The others are done where the user is.
      (isPlain || composer.isCurrent(capture)) &&
      !(await this.#assistants.sendToAssistant(capture)) &&
      !(await this.#workers.send(capture)) &&
      !(isCommand && (await this.runSlashCommand(draft))) &&
      !(await this.#isDoneByMode(capture))
    );
  }

  /** A text that was sent before may have arrived: then it isn't sent again. */
  async #isUnsent(capture: ComposerCapture): Promise<boolean> {
    const { api, state, notices, composer, chats } = this.#options;
    const { session, clientMessageId, submissionChatId } = capture;
    if (!clientMessageId || !submissionChatId) return true;
    const isThere = await hasArrived(api, submissionChatId, clientMessageId);
    // Otherwise the text is another one by now.
    const isUnchanged = session.clientMessageId === clientMessageId;
    if (isThere === false || !isUnchanged) return isUnchanged;
    const isCurrent = composer.isCurrent(capture);
    if (isThere) {
      composer.complete(capture);
      if (isCurrent) await chats.selectChat(submissionChatId, { preserveComposer: true });
    } else if (isCurrent) {
      // Of a chat that can't be read nobody can tell what has arrived there.
      const isUnreadable = state.getSnapshot().chatLoadFailed;
      const unsure = new Error("Submission acknowledgement unavailable.");
      notices.notifyError(isUnreadable ? new UserError("error.historyUnreadable") : unsure);
    }
    return false;
  }

  async #isDoneByMode(capture: ComposerCapture): Promise<boolean> {
    const { state, translate, notices, composer, turns, goals, sideQuestions, schedules } =
      this.#options;
    const { workflowMode, draft, attachments } = capture;
    const { chat } = state.getSnapshot();
    const isActive = chat !== null && isChatActive(chat);
    const refuse = (key: string) => notices.setNotice(translate(key), true);
    if (workflowMode === null || workflowMode === "review") return false;
    if (draft.trim() === "") {
      if (workflowMode === "side" && isActive) await turns.stopCurrent();
    } else if (workflowMode === "schedule") await schedules.createScheduleFromText(draft);
    else if (workflowMode === "goal" && isActive) refuse("local.send.goalBusy");
    else if (workflowMode === "goal") await goals.startGoal(draft);
    else if (attachments.length > 0) refuse("local.send.sideAttachments");
    else if (await sideQuestions.askSideQuestion(draft)) composer.complete(capture);
    return true;
  }

  #messageOf({ draft, attachments, replyTarget, workflowMode }: ComposerCapture): Message {
    const instructions = draft.trim();
    return {
      text: draft,
      attachments,
      ...(replyTarget && { replyTo: replyTarget }),
      ...(workflowMode === "review" && {
        isReview: true,
        text: instructions,
        displayText: instructions || this.#options.translate("composer.modeReviewLabel"),
      }),
    };
  }

  /** What is in the composer stays there. */
  async #sendBeside(message: Message): Promise<void> {
    const { api, translate, notices, work, composer } = this.#options;
    if (!api) notices.setNotice(translate("common.previewOnly"));
    if (!api || work.isBusy(composer.session)) return;
    const decision = this.#decide(message, composer.session);
    if (decision === "send" || decision === "queue") {
      await this.#newTurns.sendBeside(message, { waits: decision === "queue" });
    }
  }

  /** What is left to do with a message of this composer; a refusal is told here. */
  #decide(message: Message, session: ComposerSession): "send" | "queue" | "stop" | undefined {
    const { api, refusals } = this.#options;
    const { text, attachments, isReview = false } = message;
    const hasQueue = Boolean(api?.messageQueue?.add);
    const decide = (now: WorkspaceSnapshot) =>
      decideSend({ snapshot: { ...now, draft: text, attachments }, isReview, hasQueue });
    const decision = decide(viewOf(session, this.#options));
    if (decision.do !== "refuse") return decision.do === "nothing" ? undefined : decision.do;
    refusals.tell(decision.refusal, (now) => {
      const later = decide(now);
      return later.do === "refuse" ? later.refusal : undefined;
    });
    return undefined;
  }
}
