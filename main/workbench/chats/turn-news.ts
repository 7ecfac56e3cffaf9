import type { GrownText } from "@zundra/protocol/records/events";
import type { TurnItem, TurnRecord } from "@zundra/protocol/records/turn";

/** A new item, or a newer state of one. */
export interface ChangedItem {
  item: TurnItem;
  /** The id of the helper's item that holds it. */
  in?: string | undefined;
}

/** What is new in a running turn. */
export interface TurnNews {
  /** The turn's own fields have changed. */
  fields?: boolean;
  items?: readonly ChangedItem[];
  /** A text that only grew. */
  grown?: GrownText;
  /** The items of the turn's own list that hold all this. */
  roots?: readonly TurnItem[];
}

/** Gathers what is new in one turn, so that it can be told at once. Holds living items, not copies. */
export class GatheredNews {
  readonly turn: TurnRecord;
  #hasFields = false;
  readonly #items = new Map<string, ChangedItem>();
  readonly #grown = new Map<string, GrownText>();

  constructor(turn: TurnRecord) {
    this.turn = turn;
  }

  add({ fields = false, items = [], grown }: TurnNews): void {
    this.#hasFields ||= fields;
    for (const changed of items) this.#items.set(keyOf(changed.item.id, changed.in), changed);
    if (!grown) return;
    const key = [keyOf(grown.id, grown.in), grown.field, grown.index].join("\n");
    const known = this.#grown.get(key);
    this.#grown.set(key, known ? { ...known, text: known.text + grown.text } : grown);
  }

  /** As pages hear it. Nothing when there is no news. */
  tell() {
    const own = [...this.#items.values()].filter((changed) => changed.in === undefined);
    const ownIds = new Set(own.map(({ item }) => item.id));
    // An item that goes over whole has everything in it already.
    const isTold = (id: string, holder: string | undefined) =>
      ownIds.has(holder ?? id) || this.#items.has(keyOf(id, holder));
    const inner: Record<string, TurnItem[]> = {};
    for (const { item, in: holder } of this.#items.values()) {
      if (holder !== undefined && !ownIds.has(holder)) (inner[holder] ??= []).push(item);
    }
    const grown = [...this.#grown.values()].filter((text) => !isTold(text.id, text.in));
    const news = {
      ...(this.#hasFields && { fields: withoutItems(this.turn) }),
      ...(own.length > 0 && { items: own.map(({ item }) => item) }),
      ...(Object.keys(inner).length > 0 && { inner }),
      ...(grown.length > 0 && { grown }),
    };
    return Object.keys(news).length > 0 ? news : undefined;
  }
}

function keyOf(id: string, holder: string | undefined): string {
  return holder === undefined ? id : `${holder}\n${id}`;
}

function withoutItems({ items: _items, checkpoint: _checkpoint, ...fields }: TurnRecord) {
  return fields;
}
