import type { TurnItem } from "@zundra/protocol/records/turn";
import type { TurnHappening } from "../../contracts/runtime-contract.ts";
import { changePaths, hasFinished, type ToolCall } from "./tool-call.ts";
import { activity, type CallPlace, toolItemId } from "./tool-item.ts";

/** What the user was asked by a call, with the answers. */
export interface AnsweredQuestions {
  questions: Record<string, unknown>[];
}

export interface ToolCallsOptions {
  place: CallPlace;
  tell: (happening: TurnHappening) => void;
  /** The item of the helper that made the call; nothing for the chat's own agent. */
  holderOf: (callId: string) => string | undefined;
  /** Whether the helper that made the call was stopped. */
  wasStopped: (callId: string) => boolean;
  /** The helper that the call has started. */
  startedBy: (callId: string) => TurnItem | undefined;
  /** What the engine has written down for itself at these paths, if nothing else lies there. */
  recordedOutput?: (paths: readonly string[]) => { step: number } | undefined;
  /** Whether the result of a call that has ended is still to come. */
  isAwaited?: (call: ToolCall) => boolean;
  /** A call has ended without its result. */
  onAwaited?: (call: ToolCall) => void;
  /** Hears of each call that the transcript shows. */
  onItem?: (item: TurnItem) => void;
}

const unfinished = "Zundra ended before the tool returned a terminal result.";

/** Every tool call of a turn. All that anybody learns of a call is put together here, and told as one item. */
export class ToolCalls {
  readonly #options: ToolCallsOptions;
  readonly #calls = new Map<string, ToolCall>();
  readonly #declined = new Set<string>();
  readonly #answered = new Map<string, AnsweredQuestions>();
  readonly #shown = new Map<string, TurnItem>();

  constructor(options: ToolCallsOptions) {
    this.#options = options;
  }

  get(callId: string): ToolCall | undefined {
    return this.#calls.get(callId);
  }

  all(): ToolCall[] {
    return [...this.#calls.values()];
  }

  /** As the transcript shows them. */
  shown(): TurnItem[] {
    return [...this.#shown.values()];
  }

  isDeclined(callId: string): boolean {
    return this.#declined.has(callId);
  }

  /** Adds what is new of a call, and shows it. A call that has finished never runs again. */
  update(update: ToolCall): void {
    const { tell, holderOf, startedBy, onItem, isAwaited, onAwaited } = this.#options;
    const call = this.note(update);
    const id = call.toolCallId;
    const isDeclined = this.#declined.has(id);
    const hasEnded = call.status === "completed" || call.status === "failed";
    const isIncomplete = !isDeclined && hasEnded && isAwaited?.(call) === true;
    const running = isIncomplete && call.status === "completed" ? "in_progress" : call.status;
    const status = isDeclined ? "declined" : running;
    const item = activity({ ...call, ...(status && { status }) }, this.#options.place);
    const answered = this.#answered.get(id);
    if (answered) Object.assign(item, answered, { result: answered, status: "completed" });
    this.#shown.set(id, item);
    onItem?.(item);
    const holder = holderOf(id);
    const shown = { ...item, ...startedBy(id) };
    tell({ type: "item", item: shown, ...(holder !== undefined && { in: holder }) });
    if (isIncomplete) onAwaited?.(call);
  }

  /** The same without showing it: the engine has not told of the call yet. */
  note(update: ToolCall): ToolCall {
    const known = this.#calls.get(update.toolCallId);
    const call: ToolCall = { ...known, ...update };
    call.internalToolOutput ??= this.#recordedOutput(call);
    if (hasFinished(known?.status) && !hasFinished(call.status)) call.status = known?.status ?? "";
    this.#calls.set(call.toolCallId, call);
    return call;
  }

  #recordedOutput(call: ToolCall): { step: number } | undefined {
    const { recordedOutput, place } = this.#options;
    if (call.kind !== "read" || !recordedOutput) return undefined;
    return recordedOutput(changePaths(call, place.cwd, place.home));
  }

  /** The program or the user has refused the call. */
  decline(call: ToolCall): void {
    this.#declined.add(call.toolCallId);
    this.update(call);
  }

  /** The user has answered what the call asked. */
  answer(callId: string, questions: Record<string, unknown>[]): void {
    this.#answered.set(callId, { questions });
    if (this.#calls.has(callId)) this.update({ toolCallId: callId });
  }

  /** Ends what the engine left open. */
  close(status: "interrupted" | "failed"): void {
    const { place, holderOf, wasStopped, tell } = this.#options;
    for (const [callId, { type, status: last }] of this.#shown) {
      if (hasFinished(last)) continue;
      const holder = holderOf(callId);
      const item = {
        id: toolItemId(place.turnId, callId),
        type,
        status: wasStopped(callId) ? "interrupted" : status,
        error: unfinished,
      };
      tell({ type: "item", item, ...(holder !== undefined && { in: holder }) });
    }
  }
}
