import { buildGoalContinuePrompt, buildGoalStartPrompt } from "@zundra/protocol/goal-prompts";
import type { GoalState } from "@zundra/protocol/records/goals";
import type { SessionTurn } from "@zundra/protocol/session";
import * as z from "zod/mini";
import type { Account } from "../accounts/account.ts";
import { Refusal } from "../transport/refusal.ts";
import { route } from "../transport/route.ts";
import type { Chat } from "./chat.ts";

/** What chats work towards, turn after turn. */
export class Goals {
  readonly #goals = new Map<string, GoalState>();
  readonly #account: Account;

  constructor(account: Account) {
    this.#account = account;
    account.chats.onEnd.push((chat, ended) => this.#goOn(chat, ended));
    account.chats.onRemove.push(({ id }) => this.#goals.delete(id));
  }

  get(chatId: string): GoalState | null {
    return this.#goals.get(chatId) ?? null;
  }

  start(chat: Chat, { maxIterations = 10, ...input }: z.infer<typeof newGoal>): GoalState {
    const now = this.#account.time.text();
    const goal: GoalState = {
      ...input,
      id: crypto.randomUUID(),
      chatId: chat.id,
      maxIterations,
      iteration: 1,
      status: "running",
      startedAt: now,
      updatedAt: now,
    };
    this.#work(goal, buildGoalStartPrompt(goal));
    this.#goals.set(chat.id, goal);
    return goal;
  }

  /** The agent has got there; tests say so before they end its turn. */
  reach(chatId: string, lastSummary: string): void {
    this.#change(chatId, {
      status: "completed",
      lastSummary,
      completedAt: this.#account.time.text(),
    });
  }

  act(chat: Chat, action: "pause" | "resume" | "stop"): GoalState {
    const status = ({ pause: "paused", resume: "running", stop: "stopped" } as const)[action];
    const goal = this.#change(chat.id, { status });
    if (action === "resume" && !chat.running) this.#next(goal);
    return goal;
  }

  dismiss(chatId: string): boolean {
    this.#account.pages.changed();
    return this.#goals.delete(chatId);
  }

  #goOn({ id, running }: Chat, { status, error }: SessionTurn): void {
    const goal = this.#goals.get(id);
    if (goal?.status !== "running" || running) return;
    if (status === "completed" && goal.iteration < goal.maxIterations) this.#next(goal);
    else if (status === "failed") this.#change(id, { status, ...(error && { lastError: error }) });
    else this.#change(id, { status: "paused" });
  }

  #next({ chatId, iteration }: GoalState): void {
    const goal = this.#change(chatId, { iteration: iteration + 1 });
    this.#work(goal, buildGoalContinuePrompt(goal));
  }

  #work({ chatId, objective }: GoalState, text: string): void {
    this.#account.chats.send(chatId, { text, displayText: objective, workflowKind: "goal" });
  }

  #change(chatId: string, changes: Partial<GoalState>): GoalState {
    const goal = this.#goals.get(chatId);
    if (!goal) throw new Refusal(404, "goal_not_found");
    this.#account.pages.changed();
    return Object.assign(goal, changes, { updatedAt: this.#account.time.text() });
  }
}

const newGoal = z.strictObject({
  objective: z.string().check(z.minLength(1)),
  criteria: z.optional(z.string()),
  maxIterations: z.optional(z.int().check(z.gte(1), z.lte(25))),
});
const goalAction = z.strictObject({ action: z.enum(["pause", "resume", "stop"]) });

const place = "/v1/sessions/:chat/goal";
export const goalRoutes = [
  route(`GET ${place}`, {}, ({ account, ids }) =>
    account.goals.get(account.chats.get(ids.chat).id),
  ),
  route(`POST ${place}`, { body: z.union([goalAction, newGoal]) }, ({ account, ids, body }) => {
    const chat = account.chats.get(ids.chat);
    if ("action" in body) return account.goals.act(chat, body.action);
    return { goal: account.goals.start(chat, body), chat };
  }),
  route(`DELETE ${place}`, {}, ({ account, ids }) =>
    account.goals.dismiss(account.chats.get(ids.chat).id),
  ),
];
