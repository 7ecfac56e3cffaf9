import { randomUUID } from "node:crypto";
import { type ToolDefinition, toolTransportCatalog } from "@zundra/gateway/tools/catalog";
import type { ChatRecord } from "@zundra/protocol/records/chat";
import type { WorkbenchEvent } from "@zundra/protocol/records/events";
import type { TurnItem, TurnRecord } from "@zundra/protocol/records/turn";
import type { WebSearchEntry } from "@zundra/protocol/records/web-search";
import { ZUNDRA_PEER_COORDINATION_INSTRUCTION } from "@zundra/protocol/instructions";
import { ownToolServers } from "@zundra/protocol/tool-names";
import { isRecord, textOf } from "@zundra/protocol/values";
import { codexLineOf } from "../contracts/chat-routing.ts";
import type { ChatReports } from "../chats/chat-reports.ts";
import type { CodexTools } from "../contracts/codex-tools.ts";
import { itemNews } from "../turns/turn-events.ts";
import type { ReadImage, RuntimeToolServer } from "../contracts/runtime-contract.ts";
import type { TurnTools } from "../turns/turn-neighbours.ts";
import type { UsageStore } from "../usage/usage-store.ts";
import { answerDynamicCall } from "./dynamic-calls.ts";
import { usageOfResult } from "./result-usage.ts";
import type { ToolLeaseOwner } from "./service/service-options.ts";
import type { ToolEvent } from "./tool-news.ts";
import type { ToolLease, ToolService } from "./service/tool-service.ts";
import type { TurnOwner } from "./turn-artifacts.ts";
import { type ResultPhase, TurnResults } from "./turn-results.ts";
import { applyWebSearchItem, searchItemIn, WaitingSearches } from "./web-searches.ts";

/** A running turn, with what the program's tools know of it. */
export interface EquippedTurn {
  chat: ChatRecord;
  turn: TurnRecord;
  /** There is none while no tools are offered. */
  lease?: ToolLease;
  results: TurnResults;
  /** Under which Claude's gateway tells of its searches. */
  searchOwner: string;
  /** Where the turn is in no chat here: who hears of its items, and who takes the images that were read for it. */
  lent?: { changed: () => void; takeImages?: TakeImages | undefined };
}

type TakeImages = (paths: readonly string[], images: readonly ReadImage[]) => Promise<boolean>;

/** The program's tools for a turn that is in no chat here. */
export interface LentTools {
  server: RuntimeToolServer;
  /** The turn has a new item, or a newer state of one. */
  complete: () => void;
  bindImages: (take?: TakeImages) => void;
  end: () => Promise<void>;
}

export interface TurnToolsOptions {
  service: ToolService;
  reports: Pick<ChatReports, "turnChanged">;
  usage: Pick<UsageStore, "record">;
  /** The user's own tool servers, by name. */
  servers: () => Readonly<Record<string, unknown>>;
  /** The real path of a file that the chat may read. */
  file: (chatId: string, path: string) => string;
  /** Why an agent may not make a call; nothing where it may. Asks the user, where the chat wants that. */
  refusal: (equipped: EquippedTurn, tool: string, args: unknown) => Promise<string | undefined>;
  /** Of one turn alone. */
  additionalTools?: (() => readonly ToolDefinition[]) | undefined;
  /** The program's own engine works on the chats of "zundra". */
  hasOwnEngine: boolean;
  emit: (event: WorkbenchEvent) => void;
}

/** Gives each turn its tools, and brings what they find to the items of the turn. */
export class ProgramTools implements TurnTools {
  readonly #options: TurnToolsOptions;
  readonly #turns = new Map<string, EquippedTurn>();
  /** Turns whose calls are ending. They change nothing any more, but tell what they have cost. */
  readonly #ending = new Map<string, EquippedTurn>();
  readonly #searches = new WaitingSearches();

  constructor(options: TurnToolsOptions) {
    this.#options = options;
    const { news } = options.service;
    news.on("progress", (event) => this.#hear(event, "progress"));
    news.on("preview", (event) => this.#hear(event, "preview"));
    news.on("result", (event) => {
      this.#recordUsage(event);
      this.#hear(event, "result");
    });
  }

  readonly begin: TurnTools["begin"] = async (chat, turn) => {
    const { service, servers, file, additionalTools } = this.#options;
    const searchOwner = randomUUID();
    const equipped: EquippedTurn = { chat, turn, searchOwner, results: new TurnResults(turn) };
    this.#turns.set(keyOf(chat.id, turn.id), equipped);
    if (service.tools().length === 0) return { searchOwner };
    const [name, formerName] = ownToolServers as [string, string];
    if (name in servers() || formerName in servers()) {
      throw new Error(
        `The MCP name ${name} is reserved for built-in tools. Rename that existing registration before using these tools; its configuration was preserved.`,
      );
    }
    const lease = await service.beginTurn({
      chatId: chat.id,
      turnId: turn.id,
      model: turn.model ?? chat.model,
      effort: turn.effort ?? chat.effort,
      additionalTools: additionalTools?.(),
      validateReference: (path) => file(chat.id, path),
    });
    equipped.lease = lease;
    return { searchOwner, server: { name, ...lease.mcp } };
  };

  readonly complete = (chat: ChatRecord, turn: TurnRecord, item: TurnItem): void => {
    const equipped = this.#turns.get(keyOf(chat.id, turn.id));
    this.#searches.complete(item);
    dropPictures(item);
    if (!equipped || equipped.results.isEmpty) return;
    this.#tell(
      equipped,
      equipped.results.bind().filter((changed) => changed !== item),
    );
  };

  readonly leaveWindows: TurnTools["leaveWindows"] = (chatId, turnId) =>
    this.#turns.get(keyOf(chatId, turnId))?.lease?.leaveWindows();

  readonly end = async (chatId: string, turnId: string): Promise<void> => {
    const key = keyOf(chatId, turnId);
    const equipped = this.#turns.get(key);
    this.#turns.delete(key);
    if (!equipped?.lease) return;
    this.#ending.set(key, equipped);
    try {
      await equipped.lease.end();
    } finally {
      this.#ending.delete(key);
    }
  };

  /** Lets the agent of a turn use them that is in no chat here. `changed`: more is known of its items. */
  async lend(owner: ToolLeaseOwner, turn: TurnRecord, changed: () => void): Promise<LentTools> {
    const { chatId, turnId } = owner;
    const lease = await this.#options.service.beginTurn(owner);
    const lent: NonNullable<EquippedTurn["lent"]> = { changed };
    const results = new TurnResults(turn);
    const chat = chatOf(chatId, turn);
    this.#turns.set(keyOf(chatId, turnId), { chat, turn, lease, results, searchOwner: "", lent });
    return {
      server: { name: ownToolServers[0]!, ...lease.mcp },
      complete: () => void results.bind(),
      bindImages: (take) => (lent.takeImages = take),
      end: () => this.end(chatId, turnId),
    };
  }

  /** Hands over images that were read for a lent turn; nothing for any other. */
  takeImages(
    { chatId, turnId }: TurnOwner,
    ...images: Parameters<TakeImages>
  ): Promise<boolean> | undefined {
    return this.#turns.get(keyOf(chatId, turnId))?.lent?.takeImages?.(...images);
  }

  /** For the Codex tools, which call the program through their own line. */
  readonly forCodex: CodexTools = {
    instructions: ZUNDRA_PEER_COORDINATION_INSTRUCTION,
    offered: () => {
      const { service, additionalTools } = this.#options;
      return toolTransportCatalog([...service.tools(), ...(additionalTools?.() ?? [])]);
    },
    call: async (call) => {
      const equipped = this.#turns.get(keyOf(call.chatId, call.turnId));
      if (!equipped) throw new Error("The turn has ended.");
      return answerDynamicCall(equipped, call, this.#options.refusal);
    },
  };

  /** One call for a chat that lives elsewhere, to the user's own documents, mail and calendar at Google. */
  async deviceGoogleWorkspace(
    chatId: string,
    args: unknown,
    signal: AbortSignal,
  ): Promise<unknown> {
    const lease = await this.#options.service.beginTurn({ chatId, turnId: randomUUID() });
    try {
      return await lease.call("google_workspace", args, randomUUID(), signal);
    } finally {
      await lease.end();
    }
  }

  /** A gateway tells of a search in a chat on the core Codex tool, of which it knows nothing but the search. */
  readonly hearCoreSearch = (entry: WebSearchEntry): void => {
    if (!entry.id) return;
    const { hasOwnEngine } = this.#options;
    for (const equipped of this.#turns.values()) {
      const { chat, turn } = equipped;
      const item = turn.items.find(({ id, type }) => type === "webSearch" && id === entry.id);
      if (!item || codexLineOf(chat, hasOwnEngine) !== "zundra") continue;
      applyWebSearchItem(item, entry);
      this.#tell(equipped, [item]);
      return;
    }
    this.#searches.add(entry);
  };

  readonly hearClaudeSearch = (owner: string, entry: WebSearchEntry): void => {
    const equipped = [...this.#turns.values()].find(({ searchOwner }) => searchOwner === owner);
    if (!equipped || !entry.id) return;
    const item = searchItemIn(equipped.turn, entry.id);
    applyWebSearchItem(item, entry);
    this.#tell(equipped, [item]);
  };

  /** Ends what Google is paid for with a key that is no longer used. */
  async stopInference(): Promise<void> {
    this.#searches.clear();
    await this.#options.service.abortGoogleRequests();
  }

  /** The Google account that paid is no longer there. */
  async stopSubscription(): Promise<void> {
    await this.#options.service.abortGoogleSubscriptionRequests();
  }

  async stop(): Promise<void> {
    this.#searches.clear();
    await this.#options.service.stop();
  }

  #hear(event: ToolEvent, phase: ResultPhase): void {
    const equipped = this.#turns.get(keyOf(event.chatId, event.turnId));
    if (!equipped) return;
    const { chatId, turnId: _turnId, ...told } = event;
    const made = phase === "result" ? generatedImage(event) : undefined;
    if (made) equipped.turn.items.push(made);
    const changed = equipped.results.record(event, phase);
    this.#tell(equipped, made ? [...changed, made] : changed, phase === "result");
    const task = phase === "result" ? plannedTask(told) : undefined;
    if (task) this.#options.emit({ type: "schedule-created", chatId, taskId: task });
  }

  #tell({ chat, turn, lent }: EquippedTurn, items: readonly TurnItem[], isSaved = false): void {
    if (lent) {
      lent.changed();
      return;
    }
    for (const item of items) {
      this.#options.reports.turnChanged(chat, turn, itemNews(turn, item), { isSaved });
    }
  }

  #recordUsage(event: ToolEvent): void {
    const { usage, emit } = this.#options;
    const key = keyOf(event.chatId, event.turnId);
    // Of a turn that is over, only what Google has been asked for counts.
    const ending = event.inferenceRequests === undefined ? undefined : this.#ending.get(key);
    const equipped = this.#turns.get(key) ?? ending;
    const spent = equipped && usageOfResult(event, equipped.turn.agent ?? "zundra");
    if (!spent) return;
    usage.record(spent).then(
      () => emit({ type: "usage-updated" }),
      () => emit({ type: "usage-problem" }),
    );
  }
}

/** The agent has seen them. In the chat's file they would be megabytes that nobody shows. */
function dropPictures(item: TurnItem & { contentItems?: unknown }): void {
  const { contentItems: parts } = item;
  if (!Array.isArray(parts)) return;
  const kept = parts.filter((part) => !isRecord(part) || part.type !== "inputImage");
  if (kept.length < parts.length) item.contentItems = kept;
}

const chatOf = (id: string, turn: TurnRecord): ChatRecord => ({
  id,
  threadId: null,
  title: "",
  createdAt: turn.startedAt,
  updatedAt: turn.startedAt,
  archived: false,
  status: "running",
  turns: [turn],
});

const keyOf = (chatId: string, turnId: string) => `${chatId}:${turnId}`;

/** A picture that was made is an item of its own, beside the call that made it. */
function generatedImage(event: ToolEvent): TurnItem | undefined {
  const { tool, path, mimeType, source, billing, imageModel, imageModelName } = event;
  const isImage =
    tool === "generate_image" ||
    tool === "edit_image" ||
    (tool === "render_chart" && textOf(mimeType).startsWith("image/"));
  if (!isImage || typeof path !== "string" || !path) return undefined;
  return {
    id: `media-${randomUUID()}`,
    type: "generatedImage",
    path,
    source: textOf(source),
    billing: textOf(billing),
    status: "completed",
    ...(typeof imageModel === "string" && { imageModel }),
    ...(typeof imageModelName === "string" && { imageModelName }),
  };
}

/** The user is to see what an agent has planned, or made of a task. */
function plannedTask({ tool, action, task, error }: Partial<ToolEvent>): string | undefined {
  const isPlanned = tool === "schedule_task" && (action === "create" || action === "update");
  if (!isPlanned || error !== undefined || !isRecord(task) || task.alreadyScheduled)
    return undefined;
  return textOf(task.id) || undefined;
}
