import { StorageMode } from "@zundra/protocol/manifest";
import { recordIdSchema } from "@zundra/protocol/schemas";
import * as z from "zod/mini";
import type { Chat } from "../chats/chat.ts";
import { Refusal } from "../transport/refusal.ts";
import { route } from "../transport/route.ts";
import type { Account } from "./account.ts";

export interface Project {
  id: string;
  name: string;
  cwd: string;
  createdAt: string;
  kind: "desktop" | "cloud" | "remote-git";
  storageMode: StorageMode;
  state?: "archived" | "removed" | undefined;
  defaultWorkspaceId: string;
  primaryDeviceId?: string | undefined;
  remoteUrl?: string | undefined;
  repoFingerprint?: string | undefined;
}

/** The user's account at GitHub, as far as the service may see it. */
interface GitHub {
  connected: boolean;
  repositories: { url: string; name: string; private: boolean }[];
}

/** An account's projects, wherever their files lie. */
export class Projects {
  readonly github: GitHub = { connected: false, repositories: [] };
  readonly #projects = new Map<string, Project>();
  readonly #account: Account;

  constructor(account: Account) {
    this.#account = account;
  }

  /** As the bootstrap lists them. */
  get all(): ReturnType<Projects["present"]>[] {
    return [...this.#projects.values()].map((project) => this.present(project));
  }

  present(project: Project): Project & { available: boolean; replicas: object[] } {
    const replicas = this.#account.bridges.replicasOf(project);
    const isShared =
      project.storageMode === "local" &&
      this.#account.workspaces.isInCloud(project.defaultWorkspaceId);
    const storageMode = isShared ? "cloud" : project.storageMode;
    const available = storageMode !== "local" || replicas.some(({ online }) => online);
    return { ...project, storageMode, available, replicas };
  }

  get(id: string): Project {
    const project = this.#projects.get(id);
    if (!project) throw new Refusal(404, "project_not_found");
    return project;
  }

  add(given: Partial<Project> & Pick<Project, "name">): Project {
    const { id = `project_${crypto.randomUUID()}` } = given;
    const project: Project = {
      id,
      cwd: `cloud://${id}`,
      createdAt: this.#account.time.text(),
      kind: "cloud",
      storageMode: "cloud",
      defaultWorkspaceId: `ws_${crypto.randomUUID()}`,
      ...given,
    };
    this.#projects.set(id, project);
    if (project.kind !== "desktop") {
      this.#account.workspaces.addInCloud(project.defaultWorkspaceId);
    }
    this.#account.pages.changed();
    return project;
  }

  /** A folder of a device; the same folder is the same project. */
  addFolder({ label, deviceId, workspaceId, ...folder }: Folder): Project {
    const known = [...this.#projects.values()].find(
      ({ cwd, primaryDeviceId }) => cwd === folder.cwd && primaryDeviceId === deviceId,
    );
    const name = label ?? folder.cwd.split(/[\\/]/).findLast(Boolean) ?? folder.cwd;
    return (
      known ??
      this.add({
        ...folder,
        name,
        kind: "desktop",
        primaryDeviceId: deviceId,
        ...(workspaceId && { defaultWorkspaceId: workspaceId }),
      })
    );
  }

  addRepository(remoteUrl: string, name?: string): Project {
    const path = /^https:\/\/github\.com\/([\w.-]+\/[\w.-]+?)(?:\.git)?$/.exec(remoteUrl)?.[1];
    if (!path) throw new Refusal(400, "invalid_github_repository");
    if (!this.github.connected) throw new Refusal(409, "github_connection_required");
    if (!this.github.repositories.some(({ url }) => url === remoteUrl)) {
      throw new Refusal(409, "github_repository_installation_required");
    }
    const git = { kind: "remote-git", storageMode: "git", remoteUrl } as const;
    return this.add({ ...git, name: name ?? path.split("/")[1]!, cwd: `git://github.com/${path}` });
  }

  change(id: string, { name, state }: { name?: string; state?: Project["state"] | null }): Project {
    const project = this.get(id);
    if (name) project.name = name;
    if (state !== undefined) project.state = state ?? undefined;
    this.#account.pages.changed();
    return project;
  }

  chatsOf(id: string): Chat[] {
    return this.#account.chats.list.all.filter(({ summary }) => summary.projectId === id);
  }

  /** Only while its chats are those that the user was asked about. */
  delete(id: string, chatIds: readonly string[]): void {
    this.get(id);
    const chats = this.chatsOf(id);
    const isSame =
      chats.length === chatIds.length && chats.every((chat) => chatIds.includes(chat.id));
    if (!isSame || chats.some(({ running }) => running)) throw new Refusal(409, "session_changed");
    for (const chat of chats) this.#account.chats.remove(chat.id);
    this.#projects.delete(id);
    this.#account.pages.changed();
  }
}

const text = z.optional(z.string());
const folder = z.strictObject({
  cwd: z.string(),
  storageMode: StorageMode,
  label: text,
  workspaceId: text,
  deviceId: text,
  repoFingerprint: text,
  remoteUrl: text,
});
type Folder = z.infer<typeof folder>;
const newProject = z.union([
  folder,
  z.strictObject({ kind: z.literal("cloud"), name: z.string() }),
  z.strictObject({ kind: z.literal("remote-git"), remoteUrl: z.string(), name: text }),
]);
const change = z.union([
  z.strictObject({ name: z.string() }),
  z.strictObject({ state: z.nullable(z.enum(["archived", "removed"])) }),
]);

export const projectRoutes = [
  route("POST /v1/projects", { body: newProject }, ({ account: { projects }, body }) => {
    if ("cwd" in body) return projects.present(projects.addFolder(body));
    const { name } = body;
    const isCloud = body.kind === "cloud";
    return projects.present(
      isCloud ? projects.add({ name: body.name }) : projects.addRepository(body.remoteUrl, name),
    );
  }),
  route("PATCH /v1/projects/:project", { body: change }, ({ account: { projects }, ids, body }) =>
    projects.present(projects.change(ids.project, body)),
  ),
  route(
    "POST /v1/projects/:project/chats",
    { body: z.strictObject({ chatId: recordIdSchema }) },
    ({ account, ids, body }) => {
      const {
        id: projectId,
        cwd,
        defaultWorkspaceId: workspaceId,
      } = account.projects.get(ids.project);
      account.chats.get(body.chatId).update({ projectId, cwd, workspaceId, scope: "folder" });
      return {};
    },
  ),
  route("GET /v1/projects/:project/delete-info", {}, ({ account: { projects }, ids }) => {
    const { id, name, cwd, state } = projects.get(ids.project);
    const chats = projects.chatsOf(id);
    return {
      id,
      name,
      cwd,
      archived: state === "archived",
      chatIds: chats.map((chat) => chat.id),
      hasActiveChats: chats.some(({ running }) => running),
    };
  }),
  route(
    "DELETE /v1/projects/:project",
    { body: z.strictObject({ chatIds: z.array(recordIdSchema) }) },
    ({ account, ids, body }) => {
      account.projects.delete(ids.project, body.chatIds);
      return {};
    },
  ),
  route(
    "POST /v1/sessions/:chat/project",
    { body: z.strictObject({ name: z.string() }) },
    ({ account: { projects, chats }, ids, body }) => {
      const chat = chats.get(ids.chat);
      const project = projects.add({ ...body, defaultWorkspaceId: chat.summary.workspaceId });
      const place = { scope: "folder", module: "code", storageMode: "cloud" } as const;
      chat.update({ ...place, projectId: project.id, cwd: project.cwd });
      return projects.present(project);
    },
  ),
  route("GET /v1/workspace/github/status", {}, ({ account }) => {
    return { connected: account.projects.github.connected };
  }),
  route("POST /v1/workspace/github/authorize", {}, () => {
    return { url: "https://github.com/login/oauth/authorize?client_id=zundra" };
  }),
  route("GET /v1/workspace/github/repositories", {}, ({ account }) => {
    const { repositories } = account.projects.github;
    return { repositories, installUrl: "https://github.com/apps/zundra/installations/new" };
  }),
];
