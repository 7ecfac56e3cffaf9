import type { TurnItem, TurnRecord } from "@zundra/protocol/records/turn";
import type { WebSearchEntry } from "@zundra/protocol/records/web-search";
import { isRecord } from "@zundra/protocol/values";

const mostWaiting = 128;

/** Searches that a gateway has told before the agent told its item. They wait for it by its id alone. */
export class WaitingSearches {
  readonly #entries = new Map<string, WebSearchEntry>();

  add(entry: WebSearchEntry): void {
    const [oldest] = this.#entries.keys();
    if (this.#entries.size >= mostWaiting && oldest !== undefined) this.#entries.delete(oldest);
    this.#entries.set(entry.id, entry);
  }

  /** Completes an item that has come; whether there was something for it. */
  complete(item: TurnItem): boolean {
    const entry = item.type === "webSearch" ? this.#entries.get(item.id) : undefined;
    if (!entry) return false;
    this.#entries.delete(item.id);
    applyWebSearchItem(item, entry);
    return true;
  }

  clear(): void {
    this.#entries.clear();
  }
}

/** The item of a search that only the gateway tells; a new one stands before the answer. */
export function searchItemIn(turn: TurnRecord, id: string): TurnItem {
  const known = turn.items.find((item) => item.type === "webSearch" && item.id === id);
  if (known) return known;
  const item: TurnItem = { id, type: "webSearch", status: "inProgress" };
  const answer = turn.items.findIndex(
    ({ type, phase }) => type === "agentMessage" && phase !== "commentary",
  );
  turn.items.splice(answer === -1 ? turn.items.length : answer, 0, item);
  return item;
}

/** Adds to an item what a gateway knows of its search. Nothing gets shorter by it. */
export function applyWebSearchItem(item: TurnItem, entry: WebSearchEntry): void {
  const { query, queries, text, sources, status } = entry;
  if (query && query.length > (item.query?.length ?? 0)) item.query = query;
  if (queries?.length) {
    const { query: shown = query } = item;
    const action = isRecord(item.action) ? item.action : { type: "search", query: shown };
    item.queries = [...queries];
    item.action = { ...action, queries: [...queries] };
  }
  if (text && !(typeof item.result === "string" && item.result.length > text.length)) {
    item.result = text;
  }
  if (sources.length > 0) {
    const earlier = Array.isArray(item.results) ? item.results.filter(isRecord) : [];
    const byAddress = new Map([...earlier, ...sources].map((source) => [source.url, source]));
    item.results = [...byAddress.values()];
  }
  const isOpen = ["starting", "inProgress", undefined].includes(item.status);
  if (status === "completed" && isOpen) item.status = "completed";
}
