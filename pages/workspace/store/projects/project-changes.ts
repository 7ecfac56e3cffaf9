import type { Translate } from "@zundra/localization/strings";
import { projectHasPath } from "@zundra/protocol/paths";
import type { ChatList } from "../chat-list/chat-list.ts";
import type { Chats } from "../chats/chats.ts";
import type { Composer } from "../composer/composer.ts";
import type { Notices } from "../notices.ts";
import type { Records } from "../records/records.ts";
import type { Ui } from "../ui.ts";
import type { WorkspaceApi } from "../workspace-api.ts";
import type { WorkspaceState } from "../workspace-state.ts";
import type { ProjectRows } from "./project-rows.ts";

export interface ProjectChangesOptions {
  api: WorkspaceApi | undefined;
  state: WorkspaceState;
  translate: Translate;
  notices: Pick<Notices, "setNotice" | "notifyError" | "clearNotice">;
  ui: Pick<Ui, "setUi">;
  records: Records;
  composer: Composer;
  chatList: ChatList;
  chats: Pick<Chats, "newChat">;
  rows: ProjectRows;
}

export type DeletionPlan = Awaited<
  ReturnType<NonNullable<NonNullable<WorkspaceApi["projects"]>["deleteInfo"]>>
>;

/** Renames, archives, removes and deletes projects; what fails is taken back. */
export class ProjectChanges {
  readonly #options: ProjectChangesOptions;

  constructor(options: ProjectChangesOptions) {
    this.#options = options;
  }

  /** Rejects when it fails. */
  readonly renameProject = async (id: string, name: string): Promise<void> => {
    const { api, state, notices, rows } = this.#options;
    const isSameAccount = state.noteAccount();
    const shown = name.trim();
    try {
      const change = { id, fields: shown ? { name: shown } : {} };
      await rows.change(change, async () => api?.projects?.rename?.(id, shown || name));
    } catch (error) {
      if (isSameAccount()) notices.notifyError(error);
      throw error;
    }
  };

  /** Its chats stay. */
  readonly removeProject = async (id: string): Promise<void> => {
    const { api, state, chatList } = this.#options;
    const isSameAccount = state.noteAccount();
    const isDone = await this.#tell({ id }, async () => api?.projects?.remove?.(id));
    if (isDone && isSameAccount()) chatList.forgetProjectGroup(id);
  };

  readonly setProjectArchived = async (id: string, archived: boolean): Promise<void> => {
    const { api, ui } = this.#options;
    if (archived) ui.setUi({ archived, unreadOnly: false });
    const fields = { state: archived ? ("archived" as const) : undefined };
    await this.#tell({ id, fields }, async () => api?.projects?.archive?.(id, archived));
  };

  readonly addChatToProject = async (chatId: string, projectId: string): Promise<void> => {
    const { api, state, notices } = this.#options;
    const isSameAccount = state.noteAccount();
    try {
      await api?.projects?.addChat?.(chatId, projectId);
    } catch (error) {
      if (isSameAccount()) notices.notifyError(error);
    }
  };

  /**
   * Deletes the project with its chats, as the user agreed to. `planPromise` brings the whole plan, where the
   * page doesn't wait for it. Rejects when it fails.
   */
  readonly deleteProject = async (
    plan: Pick<DeletionPlan, "id" | "chatIds">,
    { planPromise }: { planPromise?: Promise<DeletionPlan> } = {},
  ): Promise<void> => {
    const { api, state, translate, notices, rows, records, composer, chatList } = this.#options;
    const isSameAccount = state.noteAccount();
    const hidden = new Map<string, () => void>();
    const hide = (chatIds: readonly string[]) => {
      for (const id of chatIds) {
        if (!chatList.isDeleting(id)) hidden.set(id, chatList.hide(id));
      }
      this.#leave(plan.id, chatIds);
    };
    try {
      hide(plan.chatIds);
      await rows.change({ id: plan.id }, async () => {
        const whole = { archived: null, hasActiveChats: false, ...plan, ...(await planPromise) };
        if (whole.hasActiveChats) throw new Error(translate("deleteProject.busy"));
        hide(whole.chatIds);
        await api?.projects?.delete?.(whole.id, whole.chatIds, whole.archived);
      });
      if (!isSameAccount()) return;
      chatList.forgetProjectGroup(plan.id);
      for (const id of hidden.keys()) {
        records.forget(id);
        chatList.chatDeleted(id);
        composer.forgetChat(id);
      }
    } catch (error) {
      if (!isSameAccount()) return;
      for (const bringBack of hidden.values()) bringBack();
      notices.notifyError(error);
      throw error;
    }
  };

  /** Whether it was done; a failure is told. */
  async #tell(
    change: Parameters<ProjectRows["change"]>[0],
    make: () => Promise<unknown>,
  ): Promise<boolean> {
    const { state, notices, rows } = this.#options;
    const isSameAccount = state.noteAccount();
    try {
      return await rows.change(change, make);
    } catch (error) {
      if (isSameAccount()) notices.notifyError(error);
      return false;
    }
  }

  /** Goes on to a new chat if what is shown goes with the project. */
  #leave(projectId: string, chatIds: readonly string[]): void {
    const { state, chats } = this.#options;
    const { selected, config, projects } = state.getSnapshot();
    const project = projects.find(({ id }) => id === projectId);
    const isInFolder =
      selected === null &&
      config.scope === "folder" &&
      project !== undefined &&
      projectHasPath(project, config.cwd);
    if (isInFolder || (selected !== null && chatIds.includes(selected))) chats.newChat();
  }
}
