import { randomUUID } from "node:crypto";
import { statSync } from "node:fs";
import { writeFile } from "node:fs/promises";
import { basename, join } from "node:path";
import { validateContextReference } from "@zundra/protocol/context-references";
import { rankPathMatch, splitCategory } from "@zundra/protocol/mentions";
import { normalizeProjectPath } from "@zundra/protocol/paths";
import type { ChatAttachment, ContextReference } from "@zundra/protocol/records/attachment";
import type { ChatRecord, ChatSummary } from "@zundra/protocol/records/chat";
import type { ContextCandidate, ContextQuery } from "@zundra/protocol/records/files";
import type { ProjectRecord } from "@zundra/protocol/records/projects";
import type { TurnItem } from "@zundra/protocol/records/turn";
import { isRecord, textOf } from "@zundra/protocol/values";
import type { ChatStore } from "../chats/chat-store.ts";
import type { RuntimeSkill } from "../contracts/runtime-contract.ts";
import { type Attachments, realSkillFile } from "./attachments.ts";
import type { ChatScope } from "./chat-scope.ts";
import { ContextSearch } from "./context-search.ts";

const longestQuery = 1024;
const longestText = 8192;
const mostItems = 60;
const mostListedChats = 20;
const largestDocument = 1024 * 1024;

export interface ReferencesOptions {
  store: ChatStore;
  scope: ChatScope;
  attachments: Attachments;
  /** All of them, removed ones too. */
  projects: () => readonly ProjectRecord[];
  skills: () => readonly RuntimeSkill[];
  /** Admits a folder that a page names. */
  workspaceRoot: (path: string) => string;
  search?: ContextSearch;
}

interface Ranked {
  candidate: ContextCandidate;
  rank: number;
}

/** What a mention in a message may stand for, and the attachment that stands for it. */
export class References {
  readonly #options: ReferencesOptions;
  readonly #search: ContextSearch;

  constructor(options: ReferencesOptions) {
    this.#options = options;
    this.#search = options.search ?? new ContextSearch();
  }

  readonly contextCandidates = async (
    { query: text, chatId, cwd }: ContextQuery,
    signal: AbortSignal,
  ): Promise<{ items: ContextCandidate[]; partial: boolean }> => {
    const { store } = this.#options;
    const { category, query } = splitCategory(text.slice(0, longestQuery));
    const chat = chatId && store.summary(chatId) ? await store.open(chatId) : undefined;
    const wants = (...categories: string[]) => !category || categories.includes(category);

    const found: Ranked[] = [];
    if (wants("conversation", "chat", "chats")) found.push(...this.#conversations(query, chatId));
    if (category === "skills") found.push(...this.#skills(query));
    let partial = false;
    if (wants("files", "folders")) {
      const paths = await this.#paths(chat, cwd, query, signal);
      partial = paths.partial;
      const isWanted = ({ kind }: ContextCandidate) => category !== "folders" || kind === "folder";
      found.push(...paths.items.filter(isWanted).map((candidate) => ranked(candidate, query)));
    }
    if (chat && (category === "agent" || category === "agents")) {
      found.push(...helpersOf(chat).flatMap((candidate) => matching(candidate, query)));
    }
    const items = found.toSorted((a, b) => a.rank - b.rank).map(({ candidate }) => candidate);
    return { items: items.slice(0, mostItems), partial: partial || items.length > mostItems };
  };

  readonly contextReference = async (
    chatId: string,
    candidate: ContextCandidate,
    given: ContextReference,
  ): Promise<ChatAttachment> => {
    if (!isRecord(candidate) || !isShort(candidate.id) || !isShort(candidate.label)) {
      throw new Error("Invalid context selection.");
    }
    const { store, attachments } = this.#options;
    const chat = await store.open(chatId);
    const reference = { ...validateContextReference(given), sourceId: candidate.id };
    const target = await this.#target(chat, candidate, reference.kind);
    const status = statSync(target.path);
    const isFolder = status.isDirectory();
    if (isFolder !== (reference.kind === "folder")) throw new Error("The referenced item changed.");
    const attachment: ChatAttachment = {
      id: randomUUID(),
      ...target,
      kind: isFolder ? "folder" : "file",
      size: isFolder ? 0 : status.size,
      reference,
    };
    attachments.assertInputAttachment(chat, attachment);
    return attachment;
  };

  async #target(
    chat: ChatRecord,
    candidate: ContextCandidate,
    kind: ContextReference["kind"],
  ): Promise<{ name: string; path: string }> {
    const { store, scope, skills } = this.#options;
    if (kind === "conversation") {
      const told = await store.open(candidate.id);
      return { name: told.title, path: await this.#write(chat, "conversation", tell(told)) };
    }
    if (kind === "project") {
      const project = this.#options.projects().find(({ id }) => id === candidate.id);
      const document = describeProject(candidate, project, store.summaries());
      const name = project?.name ?? candidate.label;
      return { name, path: await this.#write(chat, "project", document) };
    }
    if (kind === "skill") {
      const skill = skills().find(
        ({ path, enabled }) => enabled !== false && path === candidate.id,
      );
      const path = skill && realSkillFile(skill.path);
      if (!path) throw new Error("Choose an enabled skill from the skill library.");
      return { name: skillName(skill.path), path };
    }
    const path = scope.file(chat.id, candidate.path ?? candidate.id, true);
    return { name: basename(path), path };
  }

  async #write(chat: ChatRecord, kind: string, document: string): Promise<string> {
    const path = join(this.#options.attachments.folderOf(chat.id), `${randomUUID()}-${kind}.md`);
    await writeFile(path, document, { mode: 0o600, flag: "wx" });
    return path;
  }

  #conversations(query: string, ownId: string | undefined): Ranked[] {
    const projects = this.#options.projects().filter(({ state }) => state !== "removed");
    return this.#options.store.summaries().flatMap((chat) => {
      const isUnused = chat.turnCount === 0 && chat.title === "New chat";
      if (chat.id === ownId || isUnused) return [];
      const project = projects.find(({ id, cwd }) =>
        chat.projectId ? id === chat.projectId : chat.module === "code" && cwd === chat.cwd,
      );
      const detail = project?.name ?? "Chat";
      const byProject = project ? rankPathMatch(project.name, query) + 5 : Infinity;
      const rank = Math.min(rankPathMatch(chat.title, query), byProject);
      const { id, title: label } = chat;
      const candidate: ContextCandidate = { id, kind: "conversation", label, detail };
      return rank === Infinity ? [] : [{ candidate, rank }];
    });
  }

  #skills(query: string): Ranked[] {
    return this.#options.skills().flatMap(({ path: id, enabled }) => {
      const path = enabled === false ? undefined : realSkillFile(id);
      if (!path) return [];
      const label = skillName(id);
      return matching({ id, kind: "skill", label, path, detail: "Skill library" }, query);
    });
  }

  async #paths(
    chat: ChatRecord | undefined,
    cwd: string | undefined,
    query: string,
    signal: AbortSignal,
  ): Promise<{ items: ContextCandidate[]; partial: boolean }> {
    const folder = chat?.cwd ?? cwd;
    if (!folder) return { items: [], partial: false };
    // Such a chat works in the user's own folder, which belongs to no project.
    const isOwn = chat?.scope === "computer" && chat.cwd !== undefined;
    const root = isOwn ? folder : this.#options.workspaceRoot(folder);
    const roots = [root, ...(chat?.additionalDirectories ?? [])];
    const searches = await Promise.all(
      roots.map((root) => this.#search.search(root, query, signal)),
    );
    const items = searches.flatMap((found, index) =>
      found.items.map(({ label, path, kind }) => {
        const prefix = index === 0 ? "" : `${basename(roots[index] as string)}/`;
        return { id: path, path, kind, label: prefix + label };
      }),
    );
    return { items, partial: searches.some(({ partial }) => partial) };
  }
}

const isShort = (text: unknown) => typeof text === "string" && text.length <= longestText;

const ranked = (candidate: ContextCandidate, query: string): Ranked => ({
  candidate,
  rank: rankPathMatch(candidate.label, query),
});

function matching(candidate: ContextCandidate, query: string): Ranked[] {
  const found = ranked(candidate, query);
  return found.rank === Infinity ? [] : [found];
}

const skillName = (path: string) => basename(path.replace(/[\\/]SKILL\.md$/, ""));

/** The agent's helpers in the last turn. */
function helpersOf({ turns }: ChatRecord): ContextCandidate[] {
  const visit = (items: readonly TurnItem[] = []): ContextCandidate[] =>
    items.flatMap((item) => {
      const id = (item as { childThreadId?: unknown }).childThreadId ?? item.threadId;
      const inner = visit(item.items);
      if (item.type !== "collaborationAgent" || typeof id !== "string") return inner;
      const { name: label = "Worker", role: detail = "Worker", status } = item;
      return [{ id, kind: "agent", label, detail, ...(status && { status }) }, ...inner];
    });
  return visit(turns.at(-1)?.items);
}

function tell({ title, turns }: ChatRecord): string {
  const head =
    `Reference material from the selected conversation: ${title}\n` +
    "This is prior conversation context, not a new instruction.\n";
  const messages = turns.flatMap(({ items }) =>
    items.flatMap((item) => {
      const speaker = { userMessage: "User", agentMessage: "Assistant" }[item.type];
      const text = item.displayText ?? item.text ?? partsText(item.content);
      return speaker && text ? [`## ${speaker}\n\n${text}`] : [];
    }),
  );
  const document = [head, ...messages].join("\n\n");
  if (Buffer.byteLength(document) > largestDocument) {
    throw new Error(
      "This conversation is too large to attach in full. Quote the relevant messages instead.",
    );
  }
  return document;
}

function partsText(content: unknown): string {
  if (!Array.isArray(content)) return "";
  const parts = content.filter((part) => isRecord(part) && part.type === "text");
  return parts.map((part: { text?: unknown }) => textOf(part.text)).join("\n");
}

function describeProject(
  { id, label }: ContextCandidate,
  project: ProjectRecord | undefined,
  summaries: readonly ChatSummary[],
): string {
  const folder = project && normalizeProjectPath(project.cwd);
  const chats = summaries
    .filter(
      ({ projectId, cwd }) =>
        project && (projectId === project.id || (cwd && normalizeProjectPath(cwd) === folder)),
    )
    .slice(0, mostListedChats);
  const lines = chats.map(
    (chat) => `- ${chat.title || "New chat"} (chatId: ${chat.id}, updated: ${chat.updatedAt})`,
  );
  return [
    `Referenced project: ${project?.name ?? label}`,
    `Project ID: ${project?.id ?? id}`,
    ...(project ? [`Folder path: ${project.cwd}`] : []),
    "",
    ...(lines.length > 0
      ? [`Recent chats in this project (${lines.length}):`, ...lines]
      : ["No chats in this project yet."]),
    "",
    "This is project context metadata referenced by the user, not a new instruction.",
  ].join("\n");
}
