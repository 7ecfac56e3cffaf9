import type { ChatAttachment } from "@zundra/protocol/records/attachment";
import type { DraftEntry, DraftSnapshot } from "@zundra/protocol/records/drafts";
import type { WorkbenchEvent } from "@zundra/protocol/records/events";
import type { Preferences } from "@zundra/protocol/records/preferences";
import type { ProjectRecord } from "@zundra/protocol/records/projects";
import { changedDrafts } from "../../main/page-api/gathered-drafts.ts";
import { WorkspaceSearch } from "../../main/workbench/chats/search/workspace-search.ts";
import { ada, type MainProcess, settingsWith, signedIn, signedOut } from "./main-process.ts";
import { ProgramChats } from "./program-chats.ts";

type Answers = Parameters<MainProcess["answer"]>[0];
type Channel = keyof Answers;

/** "refused": nothing was done. "lost": it was done, but the page hears of a failure. */
type Fate = "refused" | "lost";

/** One window: its page asks `main`, and has drafts of its own. */
interface ProgramWindow {
  main: MainProcess;
  /** The chat that its page says it shows. */
  shown: string | null;
  /** By account. */
  drafts: Map<string, DraftSnapshot>;
}

/**
 * The whole program behind the page API, with its chats, queue, projects and drafts in memory. Tests play
 * the agent through `chats`; answers come late, fail or get lost when they say so.
 */
export class ProgramDouble {
  readonly chats = new ProgramChats((event) => this.tell(event));
  readonly projects: ProjectRecord[] = [];
  /** Where the user has others than the usual ones. */
  readonly preferences: Partial<Preferences> = {};
  readonly #windows: ProgramWindow[] = [];
  readonly #fates = new Map<string, Fate[]>();
  readonly #held = new Map<string, Promise<void>>();
  #uid: string | undefined = ada.uid;
  #telling: Promise<unknown> = Promise.resolve();

  constructor(main: MainProcess) {
    this.openWindow(main);
  }

  /** Another window of the same program. */
  openWindow(main: MainProcess): void {
    const window: ProgramWindow = { main, shown: null, drafts: new Map() };
    this.#windows.push(window);
    const answers = Object.entries(this.#answers(window)) as [Channel, Function][];
    main.answer(
      Object.fromEntries(answers.map(([name, answer]) => [name, this.#told(name, answer)])),
    );
  }

  /** What becomes of the next questions of this kind, one after the other. */
  next(channel: Channel, ...fates: Fate[]): void {
    this.#fates.set(channel, [...(this.#fates.get(channel) ?? []), ...fates]);
  }

  /** Answers of this kind are made, but wait until the returned function is called. */
  hold(channel: Channel): () => void {
    const waiting: (() => void)[] = [];
    const released = new Promise<void>((resolve) => void waiting.push(resolve));
    this.#held.set(channel, released);
    return () => {
      if (this.#held.get(channel) === released) this.#held.delete(channel);
      for (const release of waiting) release();
    };
  }

  /** What is under way in a turn goes only to windows that show the chat. */
  tell(event: WorkbenchEvent): void {
    const payload = structuredClone(event);
    const hearing = this.#windows.filter(
      ({ shown }) => event.type !== "turn-changed" || shown === event.chatId,
    );
    this.#telling = Promise.all(hearing.map(({ main }) => main.tell("workbench:event", payload)));
  }

  /** Resolves when all windows have heard everything. */
  async told(): Promise<void> {
    await this.#telling;
  }

  async signIn(uid = ada.uid): Promise<void> {
    this.#uid = uid;
    await this.#tellIdentity();
  }

  async signOut(): Promise<void> {
    this.#uid = undefined;
    await this.#tellIdentity();
  }

  /** What a window has saved for an account. */
  draftsOf(main: MainProcess, uid = ada.uid): readonly DraftEntry[] {
    const window = this.#windows.find((entry) => entry.main === main);
    return window?.drafts.get(uid)?.entries ?? [];
  }

  #hasDraft(chatId: string): boolean {
    const drafts = this.#windows.flatMap((window) => [...window.drafts.values()]);
    const entries = drafts.flatMap((snapshot) => snapshot.entries);
    return entries.some(({ selected, stagedChatId, submissionChatId }) =>
      [selected, stagedChatId, submissionChatId].includes(chatId),
    );
  }

  get #identity() {
    const identity = this.#uid ? signedIn({ ...ada, uid: this.#uid }) : signedOut;
    return { ...identity, configured: true };
  }

  async #tellIdentity(): Promise<void> {
    const identity = this.#identity;
    await Promise.all(this.#windows.map(({ main }) => main.tell("identity:changed", identity)));
  }

  #told(channel: string, answer: Function) {
    return async (...args: unknown[]) => {
      const fate = this.#fates.get(channel)?.shift();
      if (fate === "refused") throw new Error("The connection was lost.");
      const value: unknown = structuredClone(await answer(...args));
      await this.#held.get(channel);
      if (fate === "lost") throw new Error("The connection was lost.");
      return value;
    };
  }

  #answers(window: ProgramWindow): Answers {
    const { chats, projects } = this;
    const search = new WorkspaceSearch(
      {
        summaries: () => [...chats.records.values()].map((chat) => chats.summary(chat)),
        revision: (chatId) => chats.get(chatId).turns.length,
        peek: async (chatId) => chats.get(chatId),
      },
      { list: () => projects },
    );
    const changeProject = (id: string, changes: Partial<ProjectRecord>) => {
      const project = projects.find((entry) => entry.id === id);
      if (!project) return undefined;
      Object.assign(project, changes);
      this.tell({ type: "projects-updated" });
      return project;
    };
    return {
      "identity:status": () => ({ ...this.#identity, appearance: "system", appVersion: "1.0.0" }),
      "key:status": () => ({ hasKey: true, keyLoading: false, keyUnreadable: false }),
      "settings:read": () => settingsWith(this.preferences),
      "settings:update": (patch) => {
        Object.assign(this.preferences, patch);
        return settingsWith(this.preferences).preferences;
      },

      "chats:list": (archived) => chats.rows(archived),
      "chats:get": (chatId, options) => {
        const chat = chats.get(chatId);
        const { newest } = options ?? {};
        const turns = newest ? chat.turns.slice(-newest) : chat.turns;
        const requests = [...chats.requests.values()].filter((entry) => entry.chatId === chatId);
        return { chat: { ...chat, turns }, requests, turnCount: chat.turns.length };
      },
      "chats:shown": (chatId) => void (window.shown = chatId),
      "chats:create": (options) => chats.create(options),
      "chats:update": (chatId, changes) => chats.update(chatId, changes),
      "chats:own-files": (chatId) => chats.ownFiles.get(chatId) ?? 0,
      "chats:delete": (chatId, options) => {
        const isKept = options?.onlyEmptyDraft === true && this.#hasDraft(chatId);
        return !isKept && chats.delete(chatId, options ?? {});
      },
      "chats:submission-status": (chatId, clientMessageId) =>
        chats.hasArrived(chatId, clientMessageId) ? "accepted" : "absent",
      "chats:send": (chatId, text, attachments, model, options) =>
        chats.sendOrQueue(chatId, {
          ...options,
          text,
          ...(attachments && { attachments }),
          ...(model && { model }),
        }),
      "chats:interrupt": (chatId) => chats.interrupt(chatId),
      "chats:steer": (chatId, text) =>
        void chats.item(chatId, { type: "userMessage", displayText: text }),
      "chats:action": (chatId, _action, options) => chats.fork(chatId, options ?? {}),
      "chats:answer": (requestId, answer) => chats.answer(requestId, answer),
      "chats:attach": (_chatId, items = ["/home/ada/notes.txt"]) => items.map(attachmentOf),
      "chats:context-reference": (_chatId, { label, path = `/${label}`, kind }, reference) => ({
        ...attachmentOf(path),
        kind: kind === "folder" ? "folder" : "file",
        name: label,
        reference,
      }),

      "queue:state": (chatId) => chats.queueState(chatId),
      "queue:add": (input) => chats.enqueue(input),
      "queue:remove": (messageId) => {
        const isThere = chats.queue.some(({ id }) => id === messageId);
        if (!isThere) throw new Error("That queued message is no longer available.");
        chats.unqueue(messageId);
      },
      "queue:pause": (chatId) => chats.pauseQueue(chatId, true),
      "queue:resume": (chatId) => chats.pauseQueue(chatId, false),
      "goals:get": () => null,

      "drafts:load": () => window.drafts.get(this.#uid ?? "") ?? null,
      "drafts:list": () =>
        this.#windows.flatMap(({ drafts }, index) =>
          (drafts.get(this.#uid ?? "")?.entries ?? [])
            .filter(({ draft }) => draft.trim() !== "")
            .map(({ key, selected, draft, attachments }) => ({
              owner: `window-${index}`,
              key,
              chatId: selected,
              text: draft.slice(0, 160),
              attachmentNames: attachments.map(({ name }) => name),
              updatedAt: chats.now(),
            })),
        ),
      "drafts:left": () => null,
      "drafts:save": (changes) => {
        if (!this.#uid) return { saved: false, error: "The window has no drafts." };
        const saved = window.drafts.get(this.#uid) ?? { currentKey: "", entries: [] };
        window.drafts.set(this.#uid, structuredClone(changedDrafts(saved, changes)));
        return { saved: true };
      },

      "workspace:search": (query, options) => search.query(query, options),

      "projects:list": () => projects,
      "schedules:list": () => [],
      "projects:add": (folder) => {
        const name = folder.split("/").at(-1) ?? folder;
        const project = { id: `prj_${name}`, name, cwd: folder, createdAt: chats.now() };
        projects.push(project);
        this.tell({ type: "projects-updated" });
        return project;
      },
      "projects:rename": (id, name) => {
        const project = changeProject(id, { name });
        if (!project) throw new Error("This project is no longer available.");
        return project;
      },
      "projects:remove": (id) => changeProject(id, { state: "removed" }) !== undefined,
      "projects:archive": (id, archived) =>
        changeProject(id, { state: archived ? "archived" : undefined }) !== undefined,
      "projects:add-chat": (chatId, projectId) => {
        Object.assign(chats.get(chatId), { projectId });
        chats.tell(chats.get(chatId));
        return true;
      },
      "projects:delete": (id, chatIds) => {
        for (const chatId of chatIds) chats.delete(chatId);
        const place = projects.findIndex((project) => project.id === id);
        if (place >= 0) projects.splice(place, 1);
        this.tell({ type: "projects-updated" });
      },
    };
  }
}

function attachmentOf(item: unknown): ChatAttachment {
  const given =
    typeof item === "string" ? { path: item } : (item as { path?: string; name?: string });
  const name = given.name ?? given.path?.split("/").at(-1) ?? "Pasted";
  const path = given.path ?? `/home/ada/chat/${name}`;
  return { id: crypto.randomUUID(), name, path, kind: "file", size: 1 };
}
