import type { Translate } from "@zundra/localization/strings";
import type { WorkbenchEvent } from "@zundra/protocol/records/events";
import type { GoalState } from "@zundra/protocol/records/goals";
import type { Chats } from "../chats/chats.ts";
import type { Composer } from "../composer/composer.ts";
import type { ComposerWork } from "../composer-work.ts";
import type { Notices } from "../notices.ts";
import type { Records } from "../records/records.ts";
import type { WorkspaceApi } from "../workspace-api.ts";
import type { WorkspaceState } from "../workspace-state.ts";

export interface GoalsOptions {
  api: WorkspaceApi | undefined;
  state: WorkspaceState;
  translate: Translate;
  notices: Pick<Notices, "setNotice" | "notifyError">;
  records: Records;
  composer: Composer;
  work: ComposerWork;
  chats: Pick<Chats, "ensureChat">;
}

type GoalsApi = NonNullable<WorkspaceApi["goals"]>;

/** What a chat works towards, turn after turn. */
export class Goals {
  readonly #options: GoalsOptions;

  constructor(options: GoalsOptions) {
    this.#options = options;
    options.state.addRule({
      settle: ({ selected, goalsByChat, activeGoal }) => {
        const own = (selected !== null && goalsByChat[selected]) || null;
        return own === activeGoal ? undefined : { activeGoal: own };
      },
      act: ({ selected }, before) => {
        if (selected !== null && selected !== before.selected) void this.#read(selected);
      },
    });
  }

  /** False when it didn't begin; the composer then keeps the text. */
  readonly startGoal = async (
    objective: string,
    criteria?: string,
    maxIterations?: number,
  ): Promise<boolean> => {
    const { api, state, translate, notices, records, composer, work, chats } = this.#options;
    const text = objective.trim();
    if (!text || work.isBusy(composer.session)) return false;
    const start = api?.goals?.start;
    if (!start) {
      notices.setNotice(translate("common.previewOnly"));
      return false;
    }
    const capture = composer.capture();
    const isSameAccount = state.noteAccount();
    const endWork = work.begin(capture.session);
    try {
      const chatId = await chats.ensureChat(capture);
      const askedAt = records.revision;
      const input = {
        objective: text,
        ...(criteria && { criteria }),
        ...(maxIterations && { maxIterations }),
      };
      const { chat, goal } = await start(chatId, input);
      if (!isSameAccount()) return true;
      composer.complete(capture);
      records.receive(chat, askedAt);
      this.#take(chatId, goal);
      return true;
    } catch (error) {
      if (isSameAccount()) notices.notifyError(error);
      return false;
    } finally {
      endWork();
    }
  };

  readonly pauseGoal = (): Promise<void> => this.#ask((goals, chatId) => goals.pause?.(chatId));
  readonly resumeGoal = (): Promise<void> => this.#ask((goals, chatId) => goals.resume?.(chatId));
  readonly stopGoal = (): Promise<void> => this.#ask((goals, chatId) => goals.stop?.(chatId));
  readonly dismissGoal = (): Promise<void> =>
    this.#ask(async (goals, chatId) => {
      if (!goals.dismiss) return undefined;
      await goals.dismiss(chatId);
      return null;
    });

  readonly goalUpdated = ({
    chatId,
    goal,
  }: Pick<Extract<WorkbenchEvent, { type: "goal-updated" }>, "chatId" | "goal">): void =>
    this.#take(chatId, goal);

  #take(chatId: string, goal: GoalState | null): void {
    const { state } = this.#options;
    const { goalsByChat } = state.getSnapshot();
    const known = goalsByChat[chatId];
    // Answers and events may come in any order.
    const isLate = goal && known?.id === goal.id && goal.updatedAt < known.updatedAt;
    if (!isLate) state.commit({ goalsByChat: { ...goalsByChat, [chatId]: goal } });
  }

  async #read(chatId: string): Promise<void> {
    const { api, state } = this.#options;
    const get = api?.goals?.get;
    if (!get) return;
    const isSameAccount = state.noteAccount();
    const known = state.getSnapshot().goalsByChat[chatId];
    // What can't be read is told with its next change.
    const goal = await get(chatId).catch(() => undefined);
    const isNews = state.getSnapshot().goalsByChat[chatId] === known;
    if (goal !== undefined && isNews && isSameAccount()) this.#take(chatId, goal);
  }

  async #ask(
    question: (
      goals: GoalsApi,
      chatId: string,
    ) => Promise<GoalState | null | undefined> | undefined,
  ): Promise<void> {
    const { api, state, notices } = this.#options;
    const { selected } = state.getSnapshot();
    if (!api?.goals || selected === null) return;
    const isSameAccount = state.noteAccount();
    try {
      const goal = await question(api.goals, selected);
      if (goal !== undefined && isSameAccount()) this.#take(selected, goal);
    } catch (error) {
      if (isSameAccount()) notices.notifyError(error);
    }
  }
}
