import type { WorkbenchEvent } from "@zundra/protocol/records/events";
import type { TurnItem, TurnRecord } from "@zundra/protocol/records/turn";
import { recordsIn, textOf } from "@zundra/protocol/values";
import type { Clock } from "@zundra/system/clock";

/** A text that grows goes up whole each time, so it does seldom. */
const pauseMs = 250;

export interface TurnNewsOptions {
  /** Of the chat here. */
  chatId: string;
  /** The turn that runs there for the cloud, once it has begun. */
  turn: () => TurnRecord | undefined;
  item: (item: TurnItem) => void;
  /** The turn has gone on. */
  told: (turn: TurnRecord) => void;
  clock: Clock;
}

/** Tells the cloud of a turn here: each state of an item once, in the order of the turn. */
export class TurnNews {
  readonly #options: TurnNewsOptions;
  /** As each item was told last. */
  readonly #told = new Map<string, string>();
  /** Nothing for all of them. */
  #changed: Set<string> | undefined = new Set();
  #stopWaiting: (() => void) | undefined;
  #pauseMs = pauseMs;

  constructor(options: TurnNewsOptions) {
    this.#options = options;
  }

  readonly hear = (event: WorkbenchEvent): void => {
    const { chatId, item, clock } = this.#options;
    if (!("chatId" in event) || event.chatId !== chatId) {
      if (event.type === "request" && event.request.chatId === chatId) {
        this.flush();
        const { id, method, params, agent, deed } = event.request;
        // The cloud knows no other member that could hold the program's own word.
        const request = { id, method, params: { ...params, deed }, agent };
        item({ id: `desktop-request-${id}`, type: "desktopRequest", request });
      }
      return;
    }
    if (event.type === "chat-updated" && event.turn) this.#changed = undefined;
    else if (event.type === "turn-changed") {
      const { items = [], inner = {}, grown = [] } = event;
      const ids = [
        ...items.map(({ id }) => id),
        ...Object.keys(inner),
        ...grown.map((text) => text.in ?? text.id),
      ];
      for (const id of ids) this.#changed?.add(id);
    } else return;
    this.#stopWaiting ??= clock.after(this.#pauseMs, () => this.flush());
  };

  /** Tells at once what is new. */
  flush(): void {
    this.#stopWaiting?.();
    this.#stopWaiting = undefined;
    const { turn: find, told, item: tell } = this.#options;
    const turn = find();
    if (!turn) return;
    const begun = performance.now();
    const changed = this.#changed;
    this.#changed = new Set();
    const isNew = ({ id }: TurnItem) => !changed || changed.has(id);
    for (const item of turn.items.filter((one) => one.type !== "userMessage" && isNew(one))) {
      const shown = item.type === "agentMessage" ? { ...item, text: textOfItem(item) } : item;
      const text = JSON.stringify(shown);
      if (this.#told.get(item.id) === text) continue;
      this.#told.set(item.id, text);
      tell(structuredClone(shown));
    }
    told(turn);
    // A long turn takes its time, and everybody else waits meanwhile.
    this.#pauseMs = Math.max(pauseMs, 20 * (performance.now() - begun));
  }

  stop(): void {
    this.#stopWaiting?.();
  }
}

const spoken = new Set(["text", "input_text", "output_text"]);

/** What an item says, in whichever form its agent keeps it. */
export function textOfItem({ text, content }: Pick<TurnItem, "text" | "content">): string {
  if (typeof text === "string") return text;
  return recordsIn(content)
    .filter(({ type }) => spoken.has(textOf(type)))
    .map((part) => textOf(part.text))
    .join("\n");
}
