import type { TurnNews } from "../chats/turn-news.ts";
import type { AgentRuntime, RuntimeEvent, RuntimeRequest } from "../contracts/runtime-contract.ts";
import type { LiveTurn, TurnOutcome } from "./live-turn.ts";
import { namedPaths } from "./named-paths.ts";
import { withChanges } from "./requests.ts";
import { applyDelta, applyItem, dropUnfinished } from "./turn-events.ts";
import type { TurnSurroundings } from "./turn-surroundings.ts";
import { noteUsage } from "./turn-usage.ts";

export interface RuntimeEventsOptions {
  around: TurnSurroundings;
  /** The turn that runs in the chat. */
  running: (chatId: string) => LiveTurn | undefined;
  end: (live: LiveTurn, outcome: TurnOutcome) => void;
  /** An agent told what a turn has used after that one had ended. */
  hearLateUsage: (event: EventOf<"usage">) => Promise<void>;
}

type EventOf<Type extends RuntimeEvent["type"]> = Extract<RuntimeEvent, { type: Type }>;

/** Hears what agents tell of their turns, and brings it into the chats. */
export class RuntimeEvents {
  readonly #options: RuntimeEventsOptions;
  readonly #around: TurnSurroundings;
  /** What ends the listening to each. */
  readonly #heard = new Map<AgentRuntime, () => void>();

  constructor(options: RuntimeEventsOptions) {
    this.#options = options;
    this.#around = options.around;
  }

  listenTo(runtime: AgentRuntime): void {
    if (this.#heard.has(runtime)) return;
    const unsubscribe = runtime.onEvent((event) => {
      try {
        this.#hear(event);
      } catch (error) {
        // The agent can't do anything about it, and its next events count all the same.
        this.#around.onProblem(error);
      }
    });
    this.#heard.set(runtime, unsubscribe);
  }

  /** Until somebody is listened to anew. */
  stop(): void {
    for (const unsubscribe of this.#heard.values()) unsubscribe();
    this.#heard.clear();
  }

  #hear(event: RuntimeEvent): void {
    const { running, hearLateUsage } = this.#options;
    const live = running(event.chatId);
    if (live?.turn.id === event.turnId && !live.outcome) this.#apply(live, event);
    else if (event.type === "usage") hearLateUsage(event).catch(this.#around.onProblem);
  }

  #apply(live: LiveTurn, event: RuntimeEvent): void {
    const { chat, turn } = live;
    const { reports, requests, titles, emit } = this.#around;
    switch (event.type) {
      case "item":
        this.#applyItem(live, event);
        break;
      case "delta":
        this.#tell(live, applyDelta(turn, event));
        break;
      case "recovery":
        turn.retry = event.recovery === "offline" ? "Offline" : "Retrying";
        if (dropUnfinished(turn)) reports.happened(chat, turn);
        else this.#tell(live, { fields: true });
        break;
      case "context-usage":
        turn.contextUsage = event.contextUsage;
        this.#tell(live, { fields: true });
        break;
      case "usage":
        noteUsage(turn, event.usage);
        this.#tell(live, { fields: true });
        break;
      case "session":
        this.#bindSession(live, event);
        break;
      case "commands":
        chat.agentCommands = event.commands;
        reports.change(chat, { touch: false });
        break;
      case "session-info":
        titles.suggest(chat, event.title);
        break;
      case "notice":
        emit({ type: "agent-notice", chatId: chat.id, ...event.notice });
        break;
      case "request":
        this.#ask(live, event.request);
        break;
      case "request-cancelled":
        requests.withdraw(chat.id, event.requestId);
        break;
      case "completed":
        if (event.usage) noteUsage(turn, event.usage);
        this.#options.end(live, event);
    }
  }

  #tell({ chat, turn }: LiveTurn, news: TurnNews | undefined): void {
    if (news) this.#around.reports.turnChanged(chat, turn, news);
  }

  #applyItem(live: LiveTurn, event: EventOf<"item">): void {
    const { item } = event;
    if (item.type === "fileChange" && item.status !== "completed") void this.#capture(live, item);
    const news = applyItem(live.turn, event);
    for (const changed of news?.items ?? []) {
      live.writing.note(changed.item);
      this.#around.tools?.complete(live.chat, live.turn, changed.item);
      this.#around.itemChanged(live, changed.item);
    }
    this.#tell(live, news);
  }

  #bindSession({ chat, turn, runtime }: LiveTurn, event: EventOf<"session">): void {
    const earlier = chat.turns.indexOf(turn);
    runtime.sessions.bind(chat, turn, event);
    if (event.contextCarried && earlier > 0) turn.handoff = { turns: earlier };
    this.#around.reports.change(chat, { touch: false });
  }

  #ask(live: LiveTurn, { id, method, params, deed }: RuntimeRequest): void {
    const { chat, turn, runtime } = live;
    const shown = withChanges(turn, params);
    // Some agents name only the item in which the files stand.
    const paths = [...(deed?.paths ?? []), ...namedPaths(shown)];
    this.#around.requests.open(chat, turn, {
      engineId: id,
      method,
      params: shown,
      deed: deed?.kind === "change" ? { ...deed, paths } : deed,
      ready: this.#capture(live, shown),
      deliver: (answer) => runtime.answer(chat.id, id, answer),
    });
  }

  /** Records files that are about to be changed. What can't be recorded doesn't hold the agent up. */
  async #capture({ chat }: LiveTurn, payload: unknown): Promise<void> {
    const paths = namedPaths(payload);
    if (paths.length === 0) return;
    try {
      await this.#around.checkpoints.capturePaths(chat.id, chat.cwd ?? "", paths);
    } catch (error) {
      this.#around.onProblem(error);
    }
  }
}
