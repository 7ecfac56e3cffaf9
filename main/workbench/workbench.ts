import { EventEmitter } from "node:events";
import type { WorkbenchEvent } from "@zundra/protocol/records/events";
import type { WorkbenchOptions } from "./workbench-options.ts";

/**
 * Owns all chats, their turns and the agents that work on them. It only puts its families together;
 * each has its own state, and gets just what it uses. Callers go through the family:
 * `workbench.turns.send(…)`.
 *
 * - `chats/`: `reports` save and tell every change; `chats` creates, reads, changes and deletes;
 *   titles and settings
 * - `turns/`: `turns` takes messages, drives one `AgentRuntime` a chat and ends every turn;
 *   `requests` has what waits for the user; `actions`, `sideQuestions`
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
  readonly options: WorkbenchOptions;

  constructor(options: WorkbenchOptions) {
    super();
    this.options = options;
  }
}
