import { makeDocument, type SearchDocument } from "@zundra/protocol/chat-search/search-documents";
import { type Page, SearchRanking } from "@zundra/protocol/chat-search/search-ranking";
import { canonicalAgentId, legacyZundra } from "@zundra/protocol/engine-identity";
import { projectForChat } from "@zundra/protocol/paths";
import type { ChatSummary } from "@zundra/protocol/records/chat";
import type { ProjectRecord } from "@zundra/protocol/records/projects";
import type { SearchOptions, SearchReply } from "@zundra/protocol/records/search";
import { isRecord } from "@zundra/protocol/values";
import { doInSteps, nextStep } from "@zundra/system/steps";
import type { ProjectStore } from "../../projects/project-store.ts";
import type { ChatStore } from "../chat-store.ts";
import { documentsOf } from "./search-documents.ts";
import { wordTest } from "./word-test.ts";

const maximumQueryLength = 512;
const maximumCachedChats = 200;
/** Without a query, files are taken from this many of the newest chats. */
const browsedChats = 24;
/** So often a search tells what it has found by then. */
const patienceMs = 100;

const kinds = new Set<unknown>([undefined, "chat", "message", "chats", "attachment", "project"]);
const agents = new Set<unknown>([undefined, "zundra", "codex", "claude", legacyZundra.agent]);

type WordTest = ReturnType<typeof wordTest>;

interface ListedChat {
  chat: ChatSummary;
  project: ProjectRecord | undefined;
  archived: boolean;
  /** Its place among all chats, the newest first. */
  position: number;
}

/** Finds chats, messages, files and projects. Chats are read as it goes, and nothing is written. */
export class WorkspaceSearch {
  readonly #store: Pick<ChatStore, "summaries" | "revision" | "peek">;
  readonly #projects: Pick<ProjectStore, "list">;
  /** What the newest chats hold. A search goes through all, so it is no use to keep the last ones. */
  readonly #cache = new Map<string, { key: string; documents: SearchDocument[] }>();

  constructor(
    store: Pick<ChatStore, "summaries" | "revision" | "peek">,
    projects: Pick<ProjectStore, "list">,
  ) {
    this.#store = store;
    this.#projects = projects;
  }

  /**
   * Names come first, since they are in memory; then all texts are read. As long as that takes, `onFirstResults` is
   * called whenever more was found, with all that was found until then.
   */
  async query(
    query: unknown,
    options: unknown = {},
    signal?: AbortSignal,
    onFirstResults?: (reply: SearchReply) => void,
  ): Promise<SearchReply> {
    if (typeof query !== "string" || query.length > maximumQueryLength) {
      throw new Error("Search must contain at most 512 characters.");
    }
    const filter = readOptions(options);
    const ranking = new SearchRanking(query, filter.kind, readPage(filter));
    const mayHold = wordTest(ranking.terms);
    let toldAt = performance.now();
    let told = 0;

    const projects = this.#projects.list(true);
    const listed: ListedChat[] = [];
    for (const chat of this.#listChats(filter, ranking.terms, projects)) {
      await nextStep();
      listed.push(chat);
      ranking.add(describeChat(chat.chat, chat.project, chat.archived));
    }
    if (filter.agent === undefined) {
      for (const project of projects) {
        const isHidden = project.state === "archived" && filter.includeArchived !== true;
        if (project.state !== "removed" && !isHidden) ranking.add(describeProject(project));
      }
    }
    for (const chat of listed) {
      signal?.throwIfAborted();
      await this.#searchTexts(chat, ranking, filter, mayHold);
      if (ranking.total === told || performance.now() - toldAt < patienceMs) continue;
      onFirstResults?.(ranking.reply());
      toldAt = performance.now();
      told = ranking.total;
    }
    signal?.throwIfAborted();
    return ranking.reply();
  }

  /** Chat by chat, since even looking through thousands of rows takes its time. */
  *#listChats(
    { agent, includeArchived }: SearchOptions,
    terms: readonly string[],
    projects: readonly ProjectRecord[],
  ): Generator<ListedChat> {
    const chats = this.#store.summaries(true);
    this.#forgetOld(chats);
    for (const [position, chat] of chats.entries()) {
      const project = projectForChat(chat, projects);
      const archived = chat.archived || project?.state === "archived";
      const isHidden = archived && includeArchived !== true;
      const isUnused = chat.turnCount === 0 && chat.title === "New chat" && terms.length === 0;
      const isOthers =
        agent !== undefined && canonicalAgentId(chat.agent ?? "zundra") !== canonicalAgentId(agent);
      if (!isHidden && !isUnused && !isOthers) yield { chat, project, archived, position };
    }
  }

  #forgetOld(chats: readonly ChatSummary[]): void {
    const newest = new Set(chats.slice(0, maximumCachedChats).map(({ id }) => id));
    for (const id of this.#cache.keys()) if (!newest.has(id)) this.#cache.delete(id);
  }

  async #searchTexts(
    listed: ListedChat,
    ranking: SearchRanking,
    { kind }: SearchOptions,
    mayHold: WordTest,
  ): Promise<void> {
    const { archived, position } = listed;
    const isBrowsing = ranking.terms.length === 0;
    const wantsFiles = kind === undefined || kind === "attachment";
    if (isBrowsing && (!wantsFiles || position >= browsedChats)) return;
    try {
      for (const document of await this.#documentsOf(listed, mayHold)) {
        await nextStep();
        if (isBrowsing && document.result.kind !== "attachment") continue;
        ranking.add({ ...document, result: { ...document.result, archived } });
      }
    } catch {
      ranking.incomplete += 1;
    }
  }

  async #documentsOf({ chat, position }: ListedChat, mayHold: WordTest): Promise<SearchDocument[]> {
    const { id, updatedAt, archived, title, agent } = chat;
    const key = JSON.stringify([this.#store.revision(id), updatedAt, archived, title, agent]);
    const known = this.#cache.get(id);
    if (known?.key === key) return known.documents;
    const record = await this.#store.peek(id, mayHold);
    if (!record) return [];
    const documents = await doInSteps(documentsOf(record));
    if (position < maximumCachedChats) this.#cache.set(id, { key, documents });
    return documents;
  }
}

function readOptions(options: unknown): SearchOptions {
  const filter = options ?? {};
  if (!isRecord(filter)) throw new Error("Invalid search filters.");
  if (!kinds.has(filter.kind)) throw new Error("Invalid search category.");
  if (!agents.has(filter.agent)) throw new Error("Invalid search agent.");
  return filter;
}

function readPage({ limit, offset }: SearchOptions): Page {
  return { limit: within(limit ?? 60, 1, 120, 60), offset: within(offset ?? 0, 0, 1_000_000, 0) };
}

function within(value: unknown, least: number, most: number, otherwise: number): number {
  const number = Number.isFinite(value) ? Math.floor(value as number) : otherwise;
  return Math.min(Math.max(number, least), most);
}

function describeChat(
  chat: ChatSummary,
  project: ProjectRecord | undefined,
  archived: boolean,
): SearchDocument {
  const { id, title, cwd, scope, agent = "zundra", updatedAt } = chat;
  const isOwnFolder = scope === "scratch" || /^(?:cloud|git):\/\//i.test(cwd ?? "");
  const folder = isOwnFolder ? "" : (cwd ?? "");
  const result = {
    id: `chat:${id}`,
    kind: "chat",
    chatId: id,
    ...(project && { projectId: project.id }),
    title,
    snippet: project?.name ?? folder,
    cwd,
    scope,
    agent,
    archived,
    updatedAt,
  } as const;
  return makeDocument(result, [title, project?.name, folder].filter(Boolean).join("\n"), title);
}

function describeProject({ id, name, cwd, state, createdAt }: ProjectRecord): SearchDocument {
  const result = {
    id: `project:${id}`,
    kind: "project",
    projectId: id,
    title: name,
    snippet: cwd,
    cwd,
    archived: state === "archived",
    updatedAt: createdAt,
  } as const;
  return makeDocument(result, `${name}\n${cwd}`, name);
}
