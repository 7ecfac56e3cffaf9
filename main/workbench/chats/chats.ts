import { randomUUID } from "node:crypto";
import { rmdirSync } from "node:fs";
import { homedir } from "node:os";
import { isZundraAgent } from "@zundra/protocol/engine-identity";
import { resolveGeminiModel } from "@zundra/protocol/models";
import { normalizeProjectPath } from "@zundra/protocol/paths";
import type { ChatOptions } from "@zundra/protocol/records/chat-input";
import type { ChatListRow, ChatRecord, ChatSummary } from "@zundra/protocol/records/chat";
import type { ChatModule, ChatScope } from "@zundra/protocol/records/choices";
import type { WorkbenchEvent } from "@zundra/protocol/records/events";
import { UserError } from "@zundra/protocol/user-error";
import { isNativeAgent } from "../contracts/chat-routing.ts";
import type { ProjectStore } from "../projects/project-store.ts";
import type { ChatRemains, Eraser, GoneChat } from "./chat-remains.ts";
import type { ChatReports } from "./chat-reports.ts";
import type { ChatStore } from "./chat-store.ts";
import { createChatWorkspace } from "./chat-workspace.ts";
import { refusedWrite } from "./disk/refused-write.ts";
import { sessionsOf } from "./every-session.ts";
import { existingFolder } from "./folder-choice.ts";
import { countFiles, ownFolderOf } from "./own-folder.ts";
import {
  type AccountModels,
  type CanLead,
  checkAgent,
  checkCustomAgent,
  checkEffort,
  checkExecutionMode,
  checkPermission,
  checkScope,
  chooseFirstModel,
  defaultModelFor,
} from "./selection-rules.ts";
import type { StagedSelections } from "./staged-selections.ts";

/** What another family keeps for a chat: turns, messages, goals, schedules, … */
export interface ChatCompanion {
  /** Whether there is something for it, so that the chat is no empty draft. */
  isUsed?: (chatId: string) => boolean;
  /** Why the chat can't be deleted now. */
  refusal?: (chatId: string) => string | undefined;
  /** The chat is being deleted: ends all work for it and drops what is kept in memory or in lists. */
  forget?: (chatId: string) => void;
  /** Removes from the disk all that belonged to deleted chats. */
  erase?: Eraser;
}

export interface ChatsOptions {
  store: ChatStore;
  projects: Pick<ProjectStore, "get" | "list">;
  remains: ChatRemains;
  reports: ChatReports;
  selections: StagedSelections;
  models: AccountModels;
  canLead: CanLead;
  emit: (event: WorkbenchEvent) => void;
  workspaceDirectory: string;
  scheduledTasks: (chatId: string) => number;
  isBusy: (chatId: string) => boolean;
  /** The chat's agent must learn of its new folders. */
  forgetLoaded: (chatId: string) => void;
  /** A first title that doesn't fit its message gets another. */
  retitle: (chat: ChatRecord) => void;
}

/** Makes, shows and deletes chats. */
export class Chats {
  readonly #options: ChatsOptions;
  readonly #companions: ChatCompanion[] = [];

  constructor(options: ChatsOptions) {
    this.#options = options;
  }

  addCompanion(companion: ChatCompanion): void {
    this.#companions.push(companion);
    if (companion.erase) this.#options.remains.add(companion.erase);
  }

  create(options: ChatOptions = {}): ChatRecord {
    const { store, reports, models, canLead } = this.#options;
    const mode = options.executionMode && checkExecutionMode(options.executionMode);
    const agent = checkAgent(options.agent ?? "zundra");
    // The page keeps the choice while another agent is chosen there, to which it means nothing.
    const customAgent = isZundraAgent(agent) ? options.customAgent : undefined;
    if (customAgent) checkCustomAgent(customAgent, agent, canLead);
    const model = chooseFirstModel(agent, options.model ?? defaultModelFor(agent), models);
    const scope = checkScope(options.scope ?? "scratch");
    const permission = checkPermission(options.permission ?? "ask");
    const effort = options.effort ? checkEffort(options.effort, model) : model.defaultEffort;
    const module = checkModule(options.module ?? (scope === "folder" ? "code" : "work"));
    const projectId = this.#checkProject(options, module, scope);

    const id = randomUUID();
    const cwd = this.#settleFolder(scope, options.cwd, id);
    const fields = { agent, model: model.id, effort, scope, cwd, permission, module };
    let chat: ChatRecord;
    try {
      chat = store.create(
        {
          ...fields,
          ...(mode && { executionMode: mode }),
          ...(customAgent && { customAgent }),
          ...(projectId && { projectId }),
        },
        id,
      );
    } catch (error) {
      if (scope === "scratch") removeEmptyFolder(cwd);
      throw refusedWrite(error) ?? error;
    }
    reports.emitChat(id);
    return chat;
  }

  /** The chat, opened, with what is mended in it as it is shown. */
  async open(chatId: string): Promise<ChatRecord> {
    const { store, reports, selections, retitle } = this.#options;
    const chat = await store.open(chatId);
    retitle(chat);
    const isChosen = selections.apply(chat);
    const model = isNativeAgent(chat) ? undefined : resolveGeminiModel(chat.model ?? "");
    const isRenamed = model !== undefined && model.id !== chat.model;
    if (isRenamed) chat.model = model.id;
    if (isChosen || isRenamed) reports.change(chat, { immediate: true, touch: false });
    return chat;
  }

  /** Lets the chat work in one more folder. */
  async addDirectory(chatId: string, path: unknown): Promise<ChatRecord> {
    const chat = await this.#idleZundraChat(chatId);
    const folder = existingFolder(path);
    const folders = chat.additionalDirectories ?? [];
    const isNew = !folders.includes(folder) && folder !== chat.cwd;
    if (isNew) chat.additionalDirectories = [...folders, folder];
    return this.#changeFolders(chat);
  }

  async removeDirectory(chatId: string, path: string): Promise<ChatRecord> {
    const chat = await this.#idleZundraChat(chatId);
    const folders = chat.additionalDirectories ?? [];
    chat.additionalDirectories = folders.filter((folder) => folder !== path);
    delete chat.agentSessions;
    return this.#changeFolders(chat);
  }

  #changeFolders(chat: ChatRecord): ChatRecord {
    this.#options.forgetLoaded(chat.id);
    this.#options.reports.change(chat, { immediate: true, touch: false });
    return chat;
  }

  async #idleZundraChat(chatId: string): Promise<ChatRecord> {
    const chat = await this.#options.store.open(chatId);
    if (!isZundraAgent(chat.agent ?? "zundra")) {
      throw new Error("Additional working folders belong to a Zundra chat.");
    }
    if (this.#options.isBusy(chatId)) {
      throw new UserError("error.stopBeforeSettings");
    }
    return chat;
  }

  /** The chat without its turns, as pages see it. */
  summary(chatId: string): ChatSummary {
    const { store, selections } = this.#options;
    const summary = store.summary(chatId);
    if (!summary) throw new UserError("error.chatNotFound");
    return selections.shown(summary);
  }

  list(archived = false): ChatListRow[] {
    const { store, selections, scheduledTasks } = this.#options;
    return store.summaries(archived).map((summary) => ({
      ...selections.shown(summary),
      scheduledTaskCount: scheduledTasks(summary.id),
      hasSavedDraft: false,
    }));
  }

  /** How many files were made in the chat's own folder, which goes with it. */
  async ownFiles(chatId: string): Promise<number> {
    const folder = this.#ownFolder(this.summary(chatId));
    return folder === undefined ? 0 : countFiles(folder);
  }

  /** False when only an empty draft was to go, and the chat is none. */
  async delete(chatId: string, { onlyEmptyDraft = false } = {}): Promise<boolean> {
    const { store, reports, remains, emit, isBusy } = this.#options;
    if (onlyEmptyDraft && !this.#isEmptyDraft(await store.open(chatId))) return false;
    if (isBusy(chatId)) throw new UserError("error.stopBeforeDelete");
    const refusal = this.#companions.map(({ refusal }) => refusal?.(chatId)).find(Boolean);
    if (refusal) throw new Error(refusal);
    reports.forget(chatId);
    for (const { forget } of this.#companions) forget?.(chatId);
    remains.after(this.#describeGone(chatId, onlyEmptyDraft), () => store.delete(chatId));
    emit({ type: "chat-deleted", chatId });
    void remains.erase();
    return true;
  }

  /** Everything that leads to what the chat leaves. What a copy of it still needs isn't among it. */
  #describeGone(chatId: string, isDraft: boolean): GoneChat {
    const { store } = this.#options;
    const chat = this.summary(chatId);
    const others = store.summaries(true).filter(({ id }) => id !== chatId);
    const needed = new Set(others.flatMap(sessionsOf));
    const folder = this.#ownFolder(chat);
    // Nobody was asked about files that came into the folder of a draft.
    if (folder !== undefined && isDraft) removeEmptyFolder(folder);
    return {
      id: chatId,
      createdAt: chat.createdAt,
      sessions: sessionsOf(chat).filter((id) => !needed.has(id)),
      folders: folder === undefined || isDraft ? [] : [folder],
    };
  }

  #ownFolder(chat: ChatSummary): string | undefined {
    const { store, projects, workspaceDirectory: workspaces } = this.#options;
    const surroundings = {
      workspaces,
      chats: store.summaries(true),
      projects: projects.list(true),
    };
    return ownFolderOf(chat, surroundings);
  }

  #isEmptyDraft(chat: ChatRecord): boolean {
    const { title, turns, threadId, status, pinned, archived } = chat;
    const isPlain = title === "New chat" && status === "idle" && !pinned && !archived;
    if (!isPlain || turns.length > 0 || threadId) return false;
    return !this.#companions.some(({ isUsed }) => isUsed?.(chat.id));
  }

  #checkProject(options: ChatOptions, module: ChatModule, scope: ChatScope): string | undefined {
    if (!options.projectId) return undefined;
    const project = this.#options.projects.get(options.projectId);
    const refusal = "The selected project must match this Code chat's folder and be active.";
    const isCodeChat = !project.state && module === "code" && scope === "folder";
    const folder = isCodeChat && existingFolder(options.cwd);
    if (!folder || normalizeProjectPath(folder) !== normalizeProjectPath(project.cwd)) {
      throw new Error(refusal);
    }
    return project.id;
  }

  #settleFolder(scope: ChatScope, cwd: unknown, chatId: string): string {
    if (scope === "folder") return existingFolder(cwd);
    if (scope === "computer") return homedir();
    try {
      return createChatWorkspace(this.#options.workspaceDirectory, { chatId });
    } catch (error) {
      throw refusedWrite(error) ?? error;
    }
  }
}

function checkModule(value: unknown): ChatModule {
  if (value === "work" || value === "code") return value;
  throw new Error("Unsupported workspace module.");
}

function removeEmptyFolder(path: string): void {
  try {
    rmdirSync(path);
  } catch {
    // It holds something already.
  }
}
