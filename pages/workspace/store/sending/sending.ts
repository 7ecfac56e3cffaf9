import type { Translate } from "@zundra/localization/strings";
import { isChatActive } from "@zundra/protocol/chat-list";
import type { Agents } from "../agents/agents.ts";
import type { ChatList } from "../chat-list/chat-list.ts";
import type { Canvas } from "../canvas/canvas.ts";
import type { Chats } from "../chats/chats.ts";
import type { ComposerCapture, ComposerSession } from "../composer/composer-session.ts";
import type { Composer } from "../composer/composer.ts";
import type { Records } from "../records/records.ts";
import { attachmentsOf } from "../composer/references.ts";
import type { ComposerWork } from "../composer-work.ts";
import type { Goals } from "../goals/goals.ts";
import type { Notices } from "../notices.ts";
import type { Projects } from "../projects/projects.ts";
import type { SideQuestions } from "../side-questions/side-questions.ts";
import type { Turns } from "../turns/turns.ts";
import { isEmptyMessage, userMessageOf } from "../turns/user-message.ts";
import type { WorkspaceSnapshot } from "../snapshot.ts";
import type { Ui } from "../ui.ts";
import type { WorkspaceApi } from "../workspace-api.ts";
import type { WorkspaceState } from "../workspace-state.ts";
import type { Deliveries } from "./deliveries.ts";
import { NewTurns } from "./new-turns.ts";
import type { Outbox } from "./outbox.ts";
import type { Message } from "./outgoing.ts";
import type { Refusals } from "./refusals.ts";
import { SelectionCheck } from "./selection-check.ts";
import { decideSend } from "./send-refusals.ts";
import { SlashCommands } from "./slash-commands.ts";
import { WorkerMessages } from "./worker-messages.ts";

export interface SendingOptions {
  api: WorkspaceApi | undefined;
  state: WorkspaceState;
  translate: Translate;
  notices: Pick<Notices, "setNotice" | "notifyError">;
  records: Pick<Records, "whole">;
  composer: Composer;
  work: ComposerWork;
  chatList: ChatList;
  chats: Chats;
  agents: Agents;
  turns: Turns;
  goals: Goals;
  sideQuestions: SideQuestions;
  outbox: Outbox;
  deliveries: Deliveries;
  refusals: Refusals;
  projects: Projects;
  canvas: Canvas;
  ui: Ui;
}

const planApproval =
  "Implement the plan above completely and run the relevant verification checks.";

/** Without what was written after the text. */
function captureOf(capture: ComposerCapture, sent: string): ComposerCapture {
  const { draft, attachments } = capture;
  if (!sent.trim() || draft === sent || !draft.startsWith(sent)) return capture;
  return { ...capture, draft: sent, attachments: attachmentsOf(sent, attachments) };
}

/** Turns what the composer holds into work. */
export class Sending {
  readonly #options: SendingOptions;
  readonly #newTurns: NewTurns;
  readonly #selection: SelectionCheck;
  readonly #workers: WorkerMessages;

  /** False when the text is no command for the program, and goes to the agent. */
  readonly runSlashCommand: SlashCommands["run"];

  /** Composers whose message is still being looked at. */
  readonly #checking = new Set<ComposerSession>();

  constructor(options: SendingOptions) {
    this.#options = options;
    this.#newTurns = new NewTurns(options);
    this.#selection = new SelectionCheck(options);
    this.#workers = new WorkerMessages(options);
    const commands = new SlashCommands({
      ...options,
      startImageDraft: () => this.startImageDraft(),
      sendDraft: () => this.#sendDraft(options.composer.session),
      sendWithModel: (text, model) =>
        this.#newTurns.sendDraft(options.composer.capture(), { text, attachments: [], model }),
    });
    this.runSlashCommand = commands.run;
  }

  /** What can't be sent comes back into the composer, and the user hears why. */
  readonly send = async (): Promise<void> => {
    const { session } = this.#options.composer;
    const { draft } = session;
    // A second click comes while the first one is still being looked at.
    if (this.#checking.has(session)) return;
    this.#checking.add(session);
    try {
      if (!(await this.#isForAgent(this.#options.composer.capture()))) return;
    } finally {
      this.#checking.delete(session);
    }
    await this.#sendDraft(session, draft);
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

  readonly continueInNewChat = (text: string): void => {
    const { composer, chats } = this.#options;
    chats.newChat();
    if (text.trim()) composer.setDraft(text);
  };

  /**
   * The agent gets what the composer holds: now, or when it is free. `sent`: the text as the user sent it; they
   * may have written on since.
   */
  async #sendDraft(session: ComposerSession, sent = session.draft): Promise<void> {
    const { composer, work } = this.#options;
    if (!composer.isCurrent({ session }) || work.isBusy(session)) return;
    // Nothing is left to send, and an empty message would stop the agent.
    if (sent.trim() && !session.draft.trim()) return;
    const capture = captureOf(composer.capture(), sent);
    const message = this.#messageOf(capture);
    const decision = this.#decide(message, capture.clientMessageId !== undefined);
    if (decision === "stop") await this.#options.turns.stopCurrent();
    if (decision === "send") await this.#newTurns.sendDraft(capture, message);
    if (decision === "queue" && (await this.#queue(message))) composer.complete(capture);
  }

  /** Does with the draft whatever else is to be done with it; true when it is a message for the agent. */
  async #isForAgent(capture: ComposerCapture): Promise<boolean> {
    const { api, translate, notices, composer } = this.#options;
    const { session } = capture;
    await composer.referencesSettled(session);
    const { draft, attachments } = session;
    if (attachments.some(({ unavailable }) => unavailable)) {
      notices.setNotice(translate("drafts.attachmentsUnavailable"), true);
      return false;
    }
    if (!api) {
      notices.setNotice(translate("common.previewOnly"));
      return false;
    }
    const isCommand = attachments.length === 0 && draft.trim().startsWith("/");
    return (
      composer.isCurrent(capture) &&
      (await this.#isUnsent(composer.capture())) &&
      (await this.#selection.isConfirmed(composer.capture())) &&
      !(await this.#workers.send(composer.capture())) &&
      !(isCommand && (await this.runSlashCommand(draft))) &&
      !(await this.#isDoneByMode(composer.capture()))
    );
  }

  /** A text that was sent before may have arrived: then it isn't sent again. */
  async #isUnsent(capture: ComposerCapture): Promise<boolean> {
    const { api, notices, composer, chats } = this.#options;
    const { session, clientMessageId, submissionChatId } = capture;
    if (!clientMessageId || !submissionChatId) return true;
    try {
      const status = await api?.chats?.submissionStatus?.(submissionChatId, clientMessageId);
      if (!status) throw new Error("Submission acknowledgement unavailable.");
      const isUnchanged =
        composer.isCurrent(capture) && session.clientMessageId === clientMessageId;
      if (!isUnchanged || status === "absent") return isUnchanged;
      composer.complete(capture);
      await chats.selectChat(submissionChatId, { preserveComposer: true });
    } catch (error) {
      if (composer.isCurrent(capture)) notices.notifyError(error);
    }
    return false;
  }

  async #isDoneByMode(capture: ComposerCapture): Promise<boolean> {
    const { state, translate, notices, composer, turns, goals, sideQuestions } = this.#options;
    const { workflowMode, draft, attachments } = capture;
    const { chat } = state.getSnapshot();
    const isActive = chat !== null && isChatActive(chat);
    const refuse = (key: string) => notices.setNotice(translate(key), true);
    if (workflowMode === null || workflowMode === "review") return false;
    if (draft.trim() === "") {
      if (workflowMode === "side" && isActive) await turns.stopCurrent();
    } else if (workflowMode === "schedule") notices.setNotice(translate("common.previewOnly"));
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
    const decision = this.#decide(message);
    if (decision === "send") await this.#newTurns.sendBeside(message);
    if (decision === "queue") await this.#queue(message);
  }

  /** What is left to do with the message; a refusal is told here. */
  #decide(message: Message, isRetry = false): "send" | "queue" | "stop" | undefined {
    const { api, state, refusals } = this.#options;
    const { text, attachments, isReview = false } = message;
    const hasQueue = Boolean(api?.messageQueue?.add);
    const decide = (now: WorkspaceSnapshot) => {
      const snapshot = { ...now, draft: text, attachments };
      return decideSend({ snapshot, isReview, isRetry, hasQueue });
    };
    const decision = decide(state.getSnapshot());
    if (decision.do !== "refuse") return decision.do === "nothing" ? undefined : decision.do;
    refusals.tell(decision.refusal, (now) => {
      const later = decide(now);
      return later.do === "refuse" ? later.refusal : undefined;
    });
    return undefined;
  }

  async #queue({ text, attachments }: Message): Promise<boolean> {
    const { api, state, notices, work, composer } = this.#options;
    const { selected, queueState } = state.getSnapshot();
    const chatId = selected ?? "";
    const endWork = work.begin(composer.session);
    try {
      await api?.messageQueue?.add?.({ chatId, text, attachments: [...attachments] });
      return true;
    } catch (error) {
      const known = new Set(queueState?.items.map(({ id }) => id));
      const now = await api?.messageQueue?.state?.(chatId).catch(() => undefined);
      // Only the answer was lost.
      if (now?.items.some((item) => !known.has(item.id) && item.text === text)) return true;
      notices.notifyError(error);
      return false;
    } finally {
      endWork();
    }
  }
}
