import { isInFlightStatus } from "@zundra/protocol/item-status";
import { mergeMediaResult } from "@zundra/protocol/media-results";
import type { TurnItem, TurnRecord } from "@zundra/protocol/records/turn";
import { isRecord, textOf } from "@zundra/protocol/values";
import { type AnsweredCall, hasRequestId, mediaArgumentsMatch, ownToolOf } from "./tool-items.ts";
import type { ToolEvent } from "./tool-news.ts";

/** What is known of one call, before and after its item has come. */
interface CallResult extends AnsweredCall {
  requestId: string;
  progress?: string;
  isComplete: boolean;
  /** The item that shows the progress while there is nothing else to show. */
  noteOn?: TurnItem;
}

export type ResultPhase = "progress" | "preview" | "result";

/**
 * Brings what the tools tell to the items that the agent tells. Both come on their own ways, in any order and often
 * under different names, so a result waits until there is just one item that it can belong to.
 */
export class TurnResults {
  readonly #turn: TurnRecord;
  readonly #results: CallResult[] = [];

  constructor(turn: TurnRecord) {
    this.#turn = turn;
  }

  get isEmpty(): boolean {
    return this.#results.length === 0;
  }

  /** Gives the items that have changed. */
  record(event: ToolEvent, phase: ResultPhase): TurnItem[] {
    const { requestId, tool, argumentKey, ...fields } = event;
    const known = this.#results.find(
      (result) => result.requestId === requestId && result.tool === tool,
    );
    const result: CallResult = known ?? { requestId, tool, isComplete: false };
    if (!known) this.#results.push(result);
    result.argumentKey ??= argumentKey;
    if (result.isComplete && phase !== "result") return [];
    if (phase === "progress") {
      result.progress = textOf(fields.message);
    } else {
      result.payload = merged(result.payload, { requestId, tool, ...fields }, phase);
      result.isComplete = phase === "result";
    }
    return this.bind();
  }

  /** Puts results on their items; gives those that have changed. */
  bind(): TurnItem[] {
    const items = allItems(this.#turn.items);
    const candidates = this.#results.map((result) => candidatesFor(result, items));
    const changed = new Set<TurnItem>();
    for (const [index, result] of this.#results.entries()) {
      const chosen = chooseItem(candidates, index);
      for (const item of items) {
        if (item !== chosen && isResultOf(item.mediaResult, result)) {
          delete item.mediaResult;
          changed.add(item);
        }
      }
      if (result.noteOn && result.noteOn !== chosen) {
        delete result.noteOn.progressNote;
        changed.add(result.noteOn);
        delete result.noteOn;
      }
      if (chosen && show(result, chosen)) changed.add(chosen);
    }
    return [...changed];
  }
}

function merged(
  before: Record<string, unknown> | undefined,
  incoming: ToolEvent,
  phase: ResultPhase,
): Record<string, unknown> {
  if (!before) return incoming;
  if (phase === "result" && incoming.error === undefined) return { ...before, ...incoming };
  const both = mergeMediaResult(before, incoming);
  if (phase !== "preview" || incoming.tool !== "search_images") return both;
  // Each one tells all candidates in their order.
  const lists = ["images", "otherImages"].filter((name) => Array.isArray(incoming[name]));
  return { ...both, ...Object.fromEntries(lists.map((name) => [name, incoming[name]])) };
}

interface Candidates {
  exact: TurnItem[];
  /** Only looked for where no item has the call's own name. */
  byArguments: TurnItem[];
}

function candidatesFor(result: CallResult, items: readonly TurnItem[]): Candidates {
  const { tool, requestId } = result;
  const sameTool = items.filter((item) => {
    const name = ownToolOf(item);
    return name === tool || (tool === "read_url" && name === "read_url_content");
  });
  const exact = sameTool.filter((item) => hasRequestId(item, requestId));
  const byArguments =
    exact.length > 0 ? [] : sameTool.filter((item) => mediaArgumentsMatch(item, result));
  return { exact, byArguments };
}

/**
 * An item found by its arguments must belong to no other result. Only calls of one joint read may be alike, as all of
 * them have the same pictures: they get their results in their order, once all are there.
 */
function chooseItem(all: readonly Candidates[], index: number): TurnItem | undefined {
  const { exact, byArguments } = all[index] ?? { exact: [], byArguments: [] };
  if (exact.length === 1) return exact[0];
  if (byArguments.length > 1 && !byArguments.every(isOfJointRead)) return undefined;
  const isAlike = (other: Candidates) =>
    other.byArguments.length === byArguments.length &&
    other.byArguments.every((item, place) => item === byArguments[place]);
  const alike = all.flatMap((other, place) => (isAlike(other) ? [place] : []));
  if (alike.length !== byArguments.length) return undefined;
  const item = byArguments[alike.indexOf(index)];
  const isWanted = all.some(
    (other) =>
      item && !isAlike(other) && (other.exact.includes(item) || other.byArguments.includes(item)),
  );
  return isWanted ? undefined : item;
}

function isOfJointRead({ arguments: args }: TurnItem): boolean {
  return isRecord(args) && typeof args.read_group === "string";
}

function isResultOf(mediaResult: unknown, { requestId, tool }: CallResult): boolean {
  const shown = (mediaResult ?? {}) as Partial<ToolEvent>;
  return shown.requestId === requestId && shown.tool === tool;
}

/** Whether the item has changed. */
function show(result: CallResult, item: TurnItem): boolean {
  const { payload, progress, isComplete } = result;
  const isPending = isInFlightStatus(item.status);
  const note = isPending && !isComplete && progress ? progress : undefined;
  const isSame = item.progressNote === note && (!payload || item.mediaResult === payload);
  if (payload) {
    item.mediaResult = payload;
    delete result.noteOn;
  } else if (note) {
    result.noteOn = item;
  }
  if (note) item.progressNote = note;
  else delete item.progressNote;
  return !isSame;
}

function allItems(items: readonly TurnItem[]): TurnItem[] {
  return items.flatMap((item) => [item, ...(item.items ? allItems(item.items) : [])]);
}
