import type { ChatStore } from "../chats/chat-store.ts";
import type { AgentTaskReport, AgentTasks } from "../contracts/runtime-contract.ts";
import type { AgentRoom } from "./turn-neighbours.ts";

export interface ChatTasksOptions {
  store: Pick<ChatStore, "summary">;
  agents: Pick<AgentRoom, "runtimeFor">;
}

const workerActions: ReadonlySet<string> = new Set(["message", "stop", "refresh"]);
const longestWorkerId = 512;

/** What the agent of a chat's running turn has started beside its answer: helpers, and commands that go on. */
export class ChatTasks {
  readonly #options: ChatTasksOptions;

  constructor(options: ChatTasksOptions) {
    this.#options = options;
  }

  /** They are told of as items of the turn. */
  async refresh(chatId: string): Promise<void> {
    const tasks = this.#tasksOf(chatId);
    if (!tasks) throw new Error("Choose a Zundra chat to view its tasks.");
    await tasks.refresh(chatId);
  }

  /** Reads what a command prints ("output"), or ends it ("stop"). */
  async background(chatId: string, taskId: string, action: string): Promise<AgentTaskReport> {
    const tasks = this.#tasksOf(chatId);
    if (!tasks) throw new Error("Choose a Zundra task.");
    return tasks.background(chatId, taskId, action);
  }

  async act(chatId: string, workerId: string, action: string, text?: string): Promise<void> {
    const tasks = this.#tasksOf(chatId);
    if (!tasks || !workerActions.has(action) || workerId.length > longestWorkerId) {
      throw new Error("This worker action is unavailable.");
    }
    await tasks.act(chatId, workerId, action, text);
  }

  /** Nothing for an agent that shows them by itself, or has none. */
  #tasksOf(chatId: string): AgentTasks | undefined {
    const { store, agents } = this.#options;
    const chat = store.summary(chatId);
    return chat && agents.runtimeFor(chat).tasks;
  }
}
