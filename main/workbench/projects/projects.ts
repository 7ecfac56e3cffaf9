import { basename } from "node:path";
import { normalizeProjectPath, chatInProject } from "@zundra/protocol/paths";
import type { ChatRecord, ChatSummary } from "@zundra/protocol/records/chat";
import type { WorkbenchEvent } from "@zundra/protocol/records/events";
import type { ProjectRecord } from "@zundra/protocol/records/projects";
import { compareTexts } from "@zundra/protocol/compare-texts";
import type { ChatReports } from "../chats/chat-reports.ts";
import type { ChatStore } from "../chats/chat-store.ts";
import type { Chats } from "../chats/chats.ts";
import type { ProjectStore } from "./project-store.ts";

/** A registered project, or a folder in which chats work without one. */
export interface ProjectGroup {
  registered?: ProjectRecord;
  folder: string;
  /** Archived ones too. */
  chats: ChatSummary[];
}

/** What deleting a project would delete. */
export interface ProjectDeletionPlan {
  id: string;
  name: string;
  cwd: string;
  chatIds: string[];
  hasActiveChats: boolean;
  archived: boolean;
}

export interface ReviewedDeletion {
  chatIds: readonly string[];
  archived?: boolean;
  /** Fails for a chat that must not go. */
  check?: (chat: ChatRecord) => void;
}

export interface ProjectsOptions {
  store: ProjectStore;
  chatStore: ChatStore;
  chats: Pick<Chats, "delete">;
  isBusy: (chatId: string) => boolean;
  reports: ChatReports;
  emit: (event: WorkbenchEvent) => void;
}

const folderPrefix = "folder:";
const refused = (kind: "changed" | "busy" | "incomplete", cause?: unknown) =>
  new Error(`[zundra:project-delete-${kind}]`, { cause });

/** Groups chats by the folder they work in. No file of a project's folder is ever touched. */
export class Projects {
  readonly #options: ProjectsOptions;

  constructor(options: ProjectsOptions) {
    this.#options = options;
  }

  /** Archived and removed ones too. */
  list(): ProjectRecord[] {
    return this.#options.store.list(true);
  }

  add(folder: string, name?: string): ProjectRecord {
    return this.#told(this.#options.store.add(folder, name));
  }

  rename(id: string, name: string): ProjectRecord {
    return this.#told(this.#options.store.rename(id, name));
  }

  /** Hides the project; its chats stay. False when there is nothing to hide. */
  remove(id: string): boolean {
    const group = this.#group(id);
    return group !== undefined && !group.registered?.state && this.#hide(group, "removed");
  }

  /** False when nothing changes. */
  archive(id: string, archived: unknown): boolean {
    const group = this.#group(id);
    const state = group?.registered?.state;
    if (!group || typeof archived !== "boolean") return false;
    if (archived) return !state && this.#hide(group, "archived");
    if (state !== "archived") return false;
    this.#told(this.#options.store.setState(id));
    return true;
  }

  /** False when the chat is in the project already. */
  async addChat(chatId: string, projectId: string): Promise<boolean> {
    const { store, chatStore, reports } = this.#options;
    const chat = await chatStore.open(chatId);
    const project = store.get(projectId);
    const isSameFolder =
      chat.cwd !== undefined &&
      normalizeProjectPath(chat.cwd) === normalizeProjectPath(project.cwd);
    if (project.state || chat.scope !== "folder" || !isSameFolder) {
      throw new Error("Choose an active project in this chat's folder.");
    }
    if (chatInProject(chat, project)) return false;
    chat.projectId = projectId;
    reports.change(chat, { immediate: true, touch: false });
    return true;
  }

  deleteInfo(id: string): ProjectDeletionPlan {
    const group = this.#group(id);
    if (!group || group.registered?.state === "removed") throw refused("changed");
    const { registered, folder, chats } = group;
    return {
      id,
      name: registered?.name ?? (basename(folder) || folder),
      cwd: folder,
      chatIds: chats.map((chat) => chat.id).toSorted(compareTexts),
      hasActiveChats: chats.some((chat) => this.#options.isBusy(chat.id)),
      archived: registered?.state === "archived",
    };
  }

  /** Deletes the project with its chats, if these are still those that the user agreed to. */
  async delete(id: string, { chatIds, archived = false, check }: ReviewedDeletion): Promise<void> {
    const { store, chatStore, chats } = this.#options;
    const requireUnchanged = () => {
      const plan = this.deleteInfo(id);
      const isSame = plan.chatIds.length === chatIds.length && plan.archived === archived;
      if (!isSame || plan.chatIds.some((chatId, index) => chatId !== chatIds[index])) {
        throw refused("changed");
      }
      if (plan.hasActiveChats) throw refused("busy");
    };
    requireUnchanged();
    for (const chatId of chatIds) check?.(await chatStore.open(chatId));
    requireUnchanged();
    try {
      for (const chatId of chatIds) await chats.delete(chatId);
      store.remove(id);
    } catch (error) {
      throw refused("incomplete", error);
    } finally {
      this.#options.emit({ type: "projects-updated" });
    }
  }

  #group(id: unknown): ProjectGroup | undefined {
    if (typeof id !== "string") return undefined;
    const projects = this.list();
    const registered = projects.find((project) => project.id === id);
    const isFolder = id.startsWith(folderPrefix);
    const folder = registered?.cwd ?? (isFolder ? id.slice(folderPrefix.length) : undefined);
    if (folder === undefined) return undefined;
    const key = normalizeProjectPath(folder);
    // Such a folder is reached through its project.
    if (!registered && projects.some(({ cwd }) => normalizeProjectPath(cwd) === key)) {
      return undefined;
    }
    const all = this.#options.chatStore.summaries(true);
    const chats = all.filter((chat) => chatInProject(chat, { id, cwd: folder }));
    if (!registered && chats.length === 0) return undefined;
    return { ...(registered && { registered }), folder, chats };
  }

  #hide({ registered, folder }: ProjectGroup, state: "archived" | "removed"): true {
    const { store } = this.#options;
    this.#told(
      registered ? store.setState(registered.id, state) : store.trackInactiveFolder(folder, state),
    );
    return true;
  }

  #told(project: ProjectRecord): ProjectRecord {
    this.#options.emit({ type: "projects-updated" });
    return project;
  }
}
