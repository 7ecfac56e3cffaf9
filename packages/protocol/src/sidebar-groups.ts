import {
  ascending,
  chatActivityTime,
  moduleForChat,
  sortedByActivity,
  timeValue,
} from "./chat-list.ts";
import type { ListedChat } from "./chat-list.ts";
import { compareTexts } from "./compare-texts.ts";
import { chatInProject, normalizeProjectPath, pathBaseName } from "./paths.ts";
import type { ProjectFolder } from "./paths.ts";

export interface ListedProject extends ProjectFolder {
  name: string;
  /** "archived", "removed", or nothing. */
  state?: string | null | undefined;
  createdAt?: string | null | undefined;
}

/** A project, or a folder that is none, with the chats that work in it. */
export type SidebarGroup<Chat, Project> = ListedProject &
  Partial<Project> & { chats: Chat[]; pinned: boolean };

export interface SidebarOptions {
  query?: string;
  /** Shows the archived chats and projects instead of the others. */
  archived?: boolean;
  pinnedProjects?: readonly string[];
  /** "chat:<id>" and "project:<id>", as the user arranged them. */
  pinnedOrder?: readonly string[];
  sort?: "manual" | "updated";
}

export interface SidebarGroups<Chat, Project> {
  pinned: Chat[];
  pinnedProjects: SidebarGroup<Chat, Project>[];
  projects: SidebarGroup<Chat, Project>[];
  allProjects: SidebarGroup<Chat, Project>[];
  /** Neither pinned nor in a group. */
  recent: Chat[];
  count: number;
}

/** The lists that the sidebar shows for one module, or for all. */
export function buildSidebarGroups<Chat extends ListedChat, Project extends ListedProject>(
  chats: readonly Chat[],
  projects: readonly Project[],
  module: "work" | "code" | "all",
  options: SidebarOptions = {},
): SidebarGroups<Chat, Project> {
  const { archived = false } = options;
  const matches = queryTest(options.query);
  const position = manualPosition(options);
  const finder = new ProjectFinder(projects);

  const listed: Row<Chat, Project>[] = [];
  for (const chat of chats) {
    const project = finder.projectOf(chat);
    const isArchived = chat.archived || project?.state === "archived" || false;
    if (isArchived === archived && matches(chat.title, chat.cwd, project?.name)) {
      listed.push({ chat, project });
    }
  }
  listed.sort((a, b) => compareTexts(b.chat.updatedAt ?? "", a.chat.updatedAt ?? ""));
  const inCode = module === "work" ? [] : listed.filter((row) => moduleOf(row) === "code");
  const inWork = () => listed.filter((row) => moduleOf(row) === "work");
  const ofModule = module === "all" ? listed : module === "code" ? inCode : inWork();

  const groups = module === "work" ? undefined : new Grouping<Chat, Project>(finder, options);
  const inGroups = groups?.place(inCode) ?? new Set();
  const shown = (groups?.all() ?? [])
    .filter((group) => group.chats.length > 0 || matches(group.name))
    .toSorted(
      (a, b) =>
        Number(b.pinned) - Number(a.pinned) ||
        ascending(position(`project:${a.id}`), position(`project:${b.id}`)) ||
        ascending(groupTime(b), groupTime(a)),
    );

  return {
    pinned: (archived ? ofModule : listed)
      .map(({ chat }) => chat)
      .filter((chat) => chat.pinned)
      .toSorted((a, b) => ascending(position(`chat:${a.id}`), position(`chat:${b.id}`))),
    pinnedProjects: shown.filter((group) => group.pinned),
    projects: shown,
    allProjects: shown,
    recent: ofModule.map(({ chat }) => chat).filter((chat) => !chat.pinned && !inGroups.has(chat)),
    count: ofModule.length,
  };
}

interface Row<Chat, Project> {
  chat: Chat;
  project: Project | undefined;
}

type Text = string | null | undefined;

function queryTest(query = ""): (...texts: Text[]) => boolean {
  const wanted = query.trim().toLocaleLowerCase();
  if (wanted === "") return () => true;
  return (...texts) => texts.join(" ").toLocaleLowerCase().includes(wanted);
}

/** How far down the user put an entry; what has no place of its own comes last. */
function manualPosition({ pinnedOrder = [], sort = "manual" }: SidebarOptions) {
  const positions = new Map(pinnedOrder.map((entry, index) => [entry, index]));
  return (entry: string) => (sort === "manual" ? (positions.get(entry) ?? Infinity) : 0);
}

function moduleOf({ chat, project }: Row<ListedChat, ListedProject>): "work" | "code" {
  if (!project) return moduleForChat(chat);
  return project.state === "removed" ? "work" : "code";
}

function groupTime(group: SidebarGroup<ListedChat, ListedProject>): number {
  const [newest] = group.chats;
  return Math.max(timeValue(group.createdAt), timeValue(newest && chatActivityTime(newest)));
}

/** Finds the projects of many chats. */
export class ProjectFinder<Project extends ListedProject> {
  readonly projects: readonly Project[];
  readonly #byId = new Map<string, Project>();
  readonly #byPath = new Map<string, Project>();

  constructor(projects: readonly Project[]) {
    this.projects = projects;
    for (const project of projects) {
      this.#byId.set(project.id, project);
      for (const { cwd } of [project, ...(project.replicas ?? [])]) {
        if (cwd) this.#byPath.set(normalizeProjectPath(cwd), project);
      }
    }
  }

  isProjectFolder(path: string): boolean {
    return this.#byPath.has(normalizeProjectPath(path));
  }

  projectOf(chat: ListedChat): Project | undefined {
    if (chat.scope !== "folder") return undefined;
    const named = this.#byId.get(chat.projectId ?? "");
    if (named && chatInProject(chat, named)) return named;
    const there = this.#byPath.get(normalizeProjectPath(chat.cwd ?? ""));
    return there && chatInProject(chat, there) ? there : undefined;
  }
}

/**
 * Puts the chats of the code module under their projects, and under their folders where there is
 * none.
 */
class Grouping<Chat extends ListedChat, Project extends ListedProject> {
  readonly #finder: ProjectFinder<Project>;
  readonly #pinned: readonly string[];
  readonly #byProject = new Map<string, SidebarGroup<Chat, Project>>();
  readonly #byFolder = new Map<string, SidebarGroup<Chat, Project>>();

  constructor(finder: ProjectFinder<Project>, options: SidebarOptions) {
    this.#finder = finder;
    this.#pinned = options.pinnedProjects ?? [];
    for (const project of finder.projects) {
      const isShown = !project.state || (project.state === "archived" && options.archived);
      if (isShown) this.#byProject.set(project.id, this.#newGroup(project));
    }
  }

  all(): SidebarGroup<Chat, Project>[] {
    return [...this.#byProject.values(), ...this.#byFolder.values()];
  }

  /** The chats that found a group. Pinned ones have a list of their own and don't show twice. */
  place(rows: readonly Row<Chat, Project>[]): Set<Chat> {
    const placed = new Set<Chat>();
    for (const row of sortedByActivity(rows, ({ chat }) => chat)) {
      const group = row.project ? this.#byProject.get(row.project.id) : this.#folderGroup(row.chat);
      if (!group) continue;
      placed.add(row.chat);
      if (!row.chat.pinned || group.state === "archived") group.chats.push(row.chat);
    }
    return placed;
  }

  #folderGroup(chat: Chat): SidebarGroup<Chat, Project> | undefined {
    const { cwd } = chat;
    if (chat.scope !== "folder" || !cwd || this.#finder.isProjectFolder(cwd)) return undefined;
    const path = normalizeProjectPath(cwd);
    const known = this.#byFolder.get(path);
    if (known) return known;
    const group = this.#newGroup({
      id: `folder:${cwd}`,
      cwd,
      name: pathBaseName(cwd),
      createdAt: "",
    });
    this.#byFolder.set(path, group);
    return group;
  }

  #newGroup(source: ListedProject): SidebarGroup<Chat, Project> {
    const group = { ...source, chats: [], pinned: this.#pinned.includes(source.id) };
    return group as unknown as SidebarGroup<Chat, Project>;
  }
}
