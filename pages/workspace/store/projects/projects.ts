import { normalizeProjectPath } from "@zundra/protocol/paths";
import type { BranchSelection } from "@zundra/protocol/records/git";
import { lesserPermission } from "@zundra/protocol/records/choices";
import type { DraftConfig } from "@zundra/protocol/records/drafts";
import type { ProjectRecord } from "@zundra/protocol/records/projects";
import { buildSidebarGroups } from "@zundra/protocol/sidebar-groups";
import { chatOrConfig } from "../../facts/open-chat.ts";
import { type ComposerSession, emptyComposer } from "../composer/composer-session.ts";
import { focusPrompt } from "../composer/focus-prompt.ts";
import { NewestRequest } from "../newest-request.ts";
import type { StoredSettings } from "../settings/stored-settings.ts";
import type { WorkspaceSnapshot } from "../snapshot.ts";
import type { WorkspaceApi } from "../workspace-api.ts";
import type { SnapshotPatch } from "../workspace-state.ts";
import type { NewProjectOptions } from "./cloud-projects.ts";
import { ProjectChanges, type ProjectChangesOptions } from "./project-changes.ts";
import { ProjectRows } from "./project-rows.ts";
export type { DeletionPlan } from "./project-changes.ts";

export interface ProjectsOptions extends Omit<ProjectChangesOptions, "rows"> {
  stored: StoredSettings;
  /** Lets the open chat, or the next one, work in a folder. */
  useFolder: (folder: string) => Promise<void>;
}

/** Where a composer's next chat works. */
interface Place {
  projectId: string | null;
  cwd: string;
}

const isSameFolder = (one: string | null, other: string) =>
  one !== null && normalizeProjectPath(one) === normalizeProjectPath(other);

const isIn = ({ projectId, cwd }: Place, session: Pick<ComposerSession, "projectId" | "config">) =>
  (projectId !== null && session.projectId === projectId) || isSameFolder(session.config.cwd, cwd);

/** How the open chat works, or the one that the composer prepares. */
function choicesIn(snapshot: WorkspaceSnapshot): Partial<DraftConfig> {
  const { model, effort, permission, executionMode, customAgent } = chatOrConfig(snapshot);
  const choices = { model, effort, permission, executionMode, customAgent };
  return Object.fromEntries(Object.entries(choices).filter(([, choice]) => choice !== undefined));
}

const isRepository = (text: string) =>
  /^(?:(?:https?|ssh|git):\/\/|git@|[\w.-]+@[a-z\d.-]+:)/i.test(text);

/** Projects, folders and branches: where chats work. */
export class Projects {
  readonly #options: ProjectsOptions;
  readonly #rows: ProjectRows;
  readonly #reads = new NewestRequest();

  readonly renameProject: ProjectChanges["renameProject"];
  readonly removeProject: ProjectChanges["removeProject"];
  readonly setProjectArchived: ProjectChanges["setProjectArchived"];
  readonly addChatToProject: ProjectChanges["addChatToProject"];
  readonly deleteProject: ProjectChanges["deleteProject"];

  constructor(options: ProjectsOptions) {
    this.#options = options;
    this.#rows = new ProjectRows(options.state);
    const changes = new ProjectChanges({ ...options, rows: this.#rows });
    this.renameProject = changes.renameProject;
    this.removeProject = changes.removeProject;
    this.setProjectArchived = changes.setProjectArchived;
    this.addChatToProject = changes.addChatToProject;
    this.deleteProject = changes.deleteProject;
  }

  /** Shows the projects that there were last time, until they are read. */
  readonly showKept = (projects: readonly ProjectRecord[]): void => this.#rows.read(projects);

  /** Reads all projects anew. Rejects when they can't be read. */
  readonly refreshProjects = async (): Promise<void> => {
    const isNewest = this.#reads.begin();
    const projects = await this.#options.api?.projects?.list?.();
    if (projects && isNewest()) this.#rows.read(projects);
  };

  /** Begins a new chat in the project, or in a folder that the sidebar shows like one. */
  readonly useProject = (projectId: string): void => {
    const { chats, projects, pinnedProjects, collapsedProjects } = this.#snapshot;
    const { allProjects } = buildSidebarGroups(chats, projects, "code", { pinnedProjects });
    const group = allProjects.find(({ id }) => id === projectId);
    if (!group?.cwd) return;
    const isStored = projects.some(({ id }) => id === projectId);
    if (collapsedProjects.includes(projectId)) {
      const unfolded = collapsedProjects.filter((id) => id !== projectId);
      this.#options.ui.setUi({ collapsedProjects: unfolded });
    }
    this.#workIn({ projectId: isStored ? projectId : null, cwd: group.cwd });
  };

  /** The next new chat works in no project. */
  readonly clearProject = (): void => {
    const { state, stored, chats } = this.#options;
    const { selected, config } = this.#snapshot;
    if (selected !== null) chats.newChat();
    else {
      const scope = { scope: "scratch" as const, cwd: null };
      state.commit({ module: "work", projectId: null, config: { ...config, ...scope } });
      stored.save("module", "work");
    }
  };

  /** The user picks the folder. */
  readonly addProject = async (): Promise<void> => {
    const folder = await this.#pickFolder();
    if (!folder) return;
    await this.addProjectAt(folder);
    // Whoever has a new project wants to write.
    focusPrompt();
  };

  readonly addProjectAt = (folder: string, options?: NewProjectOptions): Promise<void> =>
    this.#make((projects) => (options ? projects.add?.(folder, options) : projects.add?.(folder)));

  /** Takes the address of a repository, or the name of a new project of the cloud. */
  readonly addCloudOrRemoteProject = async (text: string): Promise<void> => {
    const words = text.trim();
    if (!words) return;
    await this.#make(({ addRemote, createCloud }) =>
      isRepository(words) ? addRemote?.(words) : createCloud?.(words),
    );
  };

  /** From now on its files are the same on every device, but for some. */
  readonly enableProjectCloud = async (
    projectId: string,
    excludedFiles: readonly string[] = [],
  ): Promise<void> => {
    await this.#asLongAsHere(async () => {
      await this.#options.api?.projects?.enableCloud?.(projectId, excludedFiles);
      await this.refreshProjects();
    });
  };

  /** The files of the chat become a project of the cloud, and the chat its first. */
  readonly saveChatAsProject = async (chatId: string, name: string): Promise<void> => {
    const { api, state, stored, notices } = this.#options;
    const save = api?.chats?.saveAsProject;
    if (!save) return;
    const isSameAccount = state.noteAccount();
    try {
      const project = await save(chatId, name);
      if (!isSameAccount()) return;
      this.#rows.put(project);
      const { selected, config } = this.#snapshot;
      if (selected !== chatId) return;
      const place = { scope: "folder" as const, cwd: project.cwd };
      state.commit({ module: "code", projectId: project.id, config: { ...config, ...place } });
      stored.save("module", "code");
    } catch (error) {
      if (isSameAccount()) notices.notifyError(error);
    }
  };

  /** Shows another branch in the folder, or in a new folder of its own. */
  readonly selectBranch = async (
    folder: string,
    branch: string,
    createWorktree = false,
  ): Promise<BranchSelection | undefined> =>
    this.#asLongAsHere(async (isHere) => {
      const { api, notices } = this.#options;
      const change = createWorktree ? api?.git?.createWorktree : api?.git?.switch;
      const selection = await change?.(folder, branch);
      if (!selection || !isHere()) return undefined;
      notices.clearNotice();
      const { cwd, project } = selection;
      if (project) this.#rows.put(project);
      if (cwd && !isSameFolder(cwd, folder)) {
        const choices = choicesIn(this.#snapshot);
        this.#workIn({ projectId: project?.id ?? null, cwd });
        this.#keepChoices(choices);
      }
      return selection;
    });

  /** The user picks the folder in which the chat works. */
  readonly chooseFolder = async (): Promise<void> => {
    const folder = await this.#pickFolder();
    if (folder) await this.#options.useFolder(folder);
  };

  /** Further folders that the chat may use; without a path the user picks one. */
  readonly addWorkingDirectory = (path?: string): Promise<void> =>
    this.#changeDirectories("add", path);
  readonly removeWorkingDirectory = (path: string): Promise<void> =>
    this.#changeDirectories("remove", path);

  forgetAccount(): void {
    this.#reads.overtake();
    this.#rows.forgetAccount();
  }

  get #snapshot() {
    return this.#options.state.getSnapshot();
  }

  /**
   * The next new chat works there. What the user has begun to write comes along; from an open chat, or from
   * the new one of another project, they go to what they had begun there.
   */
  #workIn(place: Place): void {
    const { state, stored, composer } = this.#options;
    const before = this.#snapshot;
    const { projectId, cwd } = place;
    const config = { ...before.config, scope: "folder" as const, cwd };
    const changes: SnapshotPatch = { module: "code", projectId, config, notice: null };
    const isElsewhere = before.module === "code" && !isIn(place, before);
    if (before.selected === null && !isElsewhere) state.commit(changes);
    else {
      composer.preserveNewDraft();
      const begun = composer.findNewDraft(
        (session) => session.module === "code" && isIn(place, session),
      );
      const { agent } = before;
      const empty = { ...emptyComposer, module: "code" as const, selected: null, agent };
      const session = begun ?? { ...empty, projectId, config };
      composer.enter(session, { ...changes, archived: false, taskPanelOpen: false });
    }
    stored.save("module", "code");
  }

  /** A chat that goes on in another folder does so as before, but with no more rights than were last chosen. */
  #keepChoices(choices: Partial<DraftConfig>): void {
    const { composer } = this.#options;
    const { config } = this.#snapshot;
    const permission = lesserPermission(config.permission, choices.permission ?? config.permission);
    composer.change(composer.session, { config: { ...config, ...choices, permission } });
  }

  /** The next chat works in the new project. */
  async #make(
    make: (projects: NonNullable<WorkspaceApi["projects"]>) => Promise<ProjectRecord> | undefined,
  ): Promise<void> {
    const { api, notices, translate } = this.#options;
    if (!api) notices.setNotice(translate("common.previewOnly"));
    await this.#asLongAsHere(async (isHere) => {
      const project = await make(api?.projects ?? {});
      if (!project) return;
      this.#rows.put(project);
      if (isHere()) this.useProject(project.id);
    });
  }

  async #pickFolder(): Promise<string | null | undefined> {
    const { api, notices, translate } = this.#options;
    if (!api) notices.setNotice(translate("common.previewOnly"));
    return this.#asLongAsHere(async (isHere) => {
      const folder = await api?.chats?.chooseFolder?.();
      return isHere() ? folder : undefined;
    });
  }

  async #changeDirectories(change: "add" | "remove", path?: string): Promise<void> {
    const { api, records, notices, translate } = this.#options;
    const { selected } = this.#snapshot;
    if (selected === null) return;
    if (api && !api.chatDirectories) {
      notices.setNotice(translate("agent.zundraApproval"), true);
      return;
    }
    const askedAt = records.revision;
    await this.#asLongAsHere(async () => {
      const directories = api?.chatDirectories;
      const answer =
        change === "add"
          ? await directories?.add?.(selected, path)
          : await directories?.remove?.(selected, path ?? "");
      if (answer && "turns" in answer) records.receive(answer, askedAt);
    });
  }

  /** What fails is told, unless the user has gone elsewhere. */
  async #asLongAsHere<Result>(
    work: (isHere: () => boolean) => Promise<Result>,
  ): Promise<Result | undefined> {
    const { state, composer, notices } = this.#options;
    const isSameAccount = state.noteAccount();
    const capture = composer.capture();
    const isHere = () => isSameAccount() && composer.isCurrent(capture);
    try {
      return await work(isHere);
    } catch (error) {
      if (isHere()) notices.notifyError(error);
      return undefined;
    }
  }
}
