import type { TurnItem } from "@zundra/protocol/records/turn";
import type { RuntimeEvent } from "../contracts/runtime-contract.ts";
import type { EngineRuntime } from "../engine/engine-runtime.ts";
import {
  lacksResult,
  recoverZundraSessionResults,
} from "../engine/history/conversation-database.ts";

export type TurnEnd = Extract<RuntimeEvent, { type: "completed" }>;

/** Gathers what the engine tells of a turn that belongs to no chat. */
export class HeardTurn {
  /** By their items, in the order in which they began. */
  readonly #texts = new Map<string, string>();
  /** Everything that the agent has done, by its call. */
  readonly calls = new Map<string, TurnItem>();
  sessionId: string | undefined;
  readonly ended: Promise<TurnEnd>;
  #end!: (event: TurnEnd) => void;

  constructor() {
    this.ended = new Promise((resolve) => (this.#end = resolve));
  }

  /** Gives the text that is new in the event. */
  hear(event: RuntimeEvent): string {
    if (event.type === "session") this.sessionId = event.sessionId;
    if (event.type === "completed") {
      this.sessionId = event.sessionId ?? this.sessionId;
      this.#end(event);
    }
    if (event.type === "delta" && event.kind === "text" && event.in === undefined) {
      this.#texts.set(event.itemId, (this.#texts.get(event.itemId) ?? "") + event.delta);
      return event.delta;
    }
    return event.type === "item" && event.in === undefined ? this.#hearItem(event.item) : "";
  }

  get text(): string {
    return [...this.#texts.values()].join("\n\n").trim();
  }

  /** The engine tells the results of some calls only where it writes them down. */
  recoverResults(home: string): TurnItem[] {
    const lacking = [...this.calls.values()].filter(lacksResult);
    if (this.sessionId === undefined || lacking.length === 0) return [];
    recoverZundraSessionResults(home, this.sessionId, lacking);
    return lacking.filter((item) => !lacksResult(item));
  }

  #hearItem(item: TurnItem): string {
    if (item.type === "agentMessage") {
      const known = this.#texts.get(item.id) ?? "";
      const { text } = item;
      // A shorter state of an answer says nothing new.
      if (typeof text !== "string" || !text || text.length < known.length) return "";
      this.#texts.set(item.id, text);
      return text.startsWith(known) ? text.slice(known.length) : "";
    }
    const { callId } = item;
    if (typeof callId === "string") {
      this.calls.set(callId, { ...this.calls.get(callId), ...item });
    }
    return "";
  }
}

/** Nobody is there who could answer: whatever the engine asks is refused. */
export function refuseRequest(engine: EngineRuntime, event: RuntimeEvent): void {
  if (event.type !== "request") return;
  try {
    engine.answer(event.chatId, event.request.id, { decision: "decline" });
  } catch {
    // The engine no longer wants to know.
  }
}
