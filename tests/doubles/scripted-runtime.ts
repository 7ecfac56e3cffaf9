import type { RequestAnswer } from "@zundra/protocol/records/chat-input";
import type { TurnItem } from "@zundra/protocol/records/turn";
import { CancelledError } from "@zundra/system/limits";
import { agentSessions } from "../../main/workbench/contracts/agent-sessions.ts";
import type {
  AgentReadiness,
  AgentRuntime,
  RuntimeEvent,
  RuntimeTurnInput,
} from "../../main/workbench/contracts/runtime-contract.ts";
import type { AgentRoom } from "../../main/workbench/turns/turn-neighbours.ts";

type Outcome = Extract<RuntimeEvent, { type: "completed" }>["status"];
/** An event without what every event carries. */
type Told<Event> = Event extends RuntimeEvent ? Omit<Event, "chatId" | "turnId"> : never;

/** One turn, as the test plays its agent. */
export class ScriptedTurn {
  readonly input: RuntimeTurnInput;
  /** Texts that were sent into the turn. */
  readonly steered: string[] = [];
  readonly answers: { id: string; answer: RequestAnswer }[] = [];
  isOver = false;
  readonly #runtime: ScriptedRuntime;
  #lastItem = 0;
  readonly #waiting = new Map<string, (answer: RequestAnswer) => void>();

  constructor(runtime: ScriptedRuntime, input: RuntimeTurnInput) {
    this.#runtime = runtime;
    this.input = input;
  }

  tell(event: Told<RuntimeEvent>): void {
    const { chatId, turnId } = this.input;
    this.#runtime.tell({ ...event, chatId, turnId });
  }

  /** An item of its own id, if it has none. */
  item(item: Partial<TurnItem> & Pick<TurnItem, "type">): string {
    const id = item.id ?? `item-${(this.#lastItem += 1)}`;
    this.tell({ type: "item", item: { ...item, id } });
    return id;
  }

  /** Says something, piece by piece. */
  say(...pieces: string[]): string {
    const itemId = this.item({ type: "agentMessage", text: "", status: "inProgress" });
    for (const delta of pieces) this.tell({ type: "delta", itemId, kind: "text", delta });
    this.item({ id: itemId, type: "agentMessage", text: pieces.join(""), status: "completed" });
    return itemId;
  }

  /** Asks the user. */
  ask(method: string, params: Record<string, unknown> = {}, id: string = crypto.randomUUID()) {
    const answer = new Promise<RequestAnswer>((resolve) => this.#waiting.set(id, resolve));
    this.tell({ type: "request", request: { id, method, params } });
    return answer;
  }

  take(id: string, answer: RequestAnswer): void {
    const resolve = this.#waiting.get(id);
    if (!resolve || this.isOver) throw new Error("This request is no longer active.");
    this.#waiting.delete(id);
    this.answers.push({ id, answer });
    resolve(answer);
  }

  end(status: Outcome = "completed", error?: string): void {
    if (this.isOver) return;
    this.isOver = true;
    this.#runtime.turns.delete(this.input.chatId);
    this.tell({ type: "completed", status, ...(error !== undefined && { error }) });
  }
}

/** Plays the agent in one turn. Without an end of its own, the turn is completed when it returns. */
export type Play = (turn: ScriptedTurn) => void | Promise<void>;

/** An agent that does what a test says. */
export class ScriptedRuntime implements AgentRuntime {
  readonly sessions = agentSessions(() => "scripted");
  /** The turns that are running, by chat. */
  readonly turns = new Map<string, ScriptedTurn>();
  /** Everything that was sent, in order. */
  readonly inputs: RuntimeTurnInput[] = [];
  readiness: AgentReadiness = { engineVersion: "1" };
  play: Play;
  compactMessage = "/compact";
  readonly #listeners = new Set<(event: RuntimeEvent) => void>();

  constructor(play: Play = (turn) => void turn.say("Hello!")) {
    this.play = play;
  }

  async prepare(): Promise<AgentReadiness> {
    return this.readiness;
  }

  async send(input: RuntimeTurnInput): Promise<void> {
    const turn = new ScriptedTurn(this, input);
    this.inputs.push(input);
    this.turns.set(input.chatId, turn);
    turn.tell({
      type: "session",
      sessionId: input.sessionId ?? `session-${input.turnId}`,
      engineVersion: this.readiness.engineVersion,
    });
    await input.mayWrite;
    if (turn.isOver) throw new CancelledError("The turn was stopped.");
    void this.#perform(turn);
  }

  async cancel(chatId: string): Promise<void> {
    this.turns.get(chatId)?.end("interrupted");
  }

  answer(chatId: string, requestId: string, answer: RequestAnswer): void {
    const turn = this.turns.get(chatId);
    if (!turn) throw new Error("This turn is no longer active.");
    turn.take(requestId, answer);
  }

  async steer(chatId: string, text: string): Promise<void> {
    const turn = this.turns.get(chatId);
    if (!turn) throw new Error("There is no running turn to steer.");
    turn.steered.push(text);
  }

  onEvent(listener: (event: RuntimeEvent) => void): () => void {
    this.#listeners.add(listener);
    return () => this.#listeners.delete(listener);
  }

  tell(event: RuntimeEvent): void {
    for (const listener of this.#listeners) listener(event);
  }

  async stop(): Promise<void> {
    for (const turn of this.turns.values()) turn.end("interrupted");
  }

  async #perform(turn: ScriptedTurn): Promise<void> {
    try {
      await this.play(turn);
      turn.end();
    } catch (error) {
      turn.end("failed", (error as Error).message);
    }
  }
}

/** A room in which one agent does everything. */
export function scriptedAgents(runtime: AgentRuntime): AgentRoom {
  return {
    runtimeFor: () => runtime,
    models: { claude: () => [], codex: async () => [] },
    forgetLoaded: () => undefined,
    stopInference: async () => undefined,
    stop: () => runtime.stop(),
  };
}
