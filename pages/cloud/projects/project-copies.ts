import { portableName } from "@zundra/protocol/paths";
import type { ProjectRecord } from "@zundra/protocol/records/projects";
import { forUser } from "@zundra/protocol/user-error";
import type { WorkspaceApi } from "../../workspace/store/workspace-api.ts";
import type { FacadeContext } from "../facade-context.ts";
import type { ChangeProjects } from "./changed-projects.ts";

type Projects = NonNullable<WorkspaceApi["projects"]>;

/** What brings a project's files to this computer, to the cloud, or keeps them where they are. */
export function projectCopies(
  { host: { localBridge = {} }, account, configuration }: FacadeContext,
  changed: ChangeProjects,
): Projects {
  const { createFolder, preflight, enableCloud, keepFilesLocal } = localBridge;
  const { checkout, linkGit, disableCloud, pull, status } = localBridge;

  const find = async (projectId: string): Promise<ProjectRecord> => {
    const { projects } = await configuration.read();
    const project = projects.find(({ id }) => id === projectId);
    if (project) return project;
    throw new Error("Project unavailable");
  };
  const mountsHere = async () =>
    new Map((await status?.())?.mounts.map((mount) => [mount.workspaceId, mount]));
  /** Another device may know the project by another path. */
  const folderHere = async ({ cwd, replicas = [] }: ProjectRecord) => {
    const mounts = await mountsHere();
    const own = replicas.map(({ workspaceId }) => mounts.get(workspaceId)).find(Boolean);
    return own?.cwd ?? cwd;
  };
  const bring = async (projectId: string) => {
    const { defaultWorkspaceId, name } = await find(projectId);
    if (!defaultWorkspaceId || !checkout) throw new Error("Project unavailable");
    return checkout(account().uid, defaultWorkspaceId, portableName(name, "Project"), projectId);
  };

  return {
    ...(createFolder && { createLocalFolder: () => createFolder(account().uid) }),
    ...(preflight && { preflight: (folder) => preflight(account().uid, folder) }),
    ...(enableCloud && {
      async enableCloud(projectId, excludedFiles) {
        const folder = await folderHere(await find(projectId));
        await changed(() => enableCloud(account().uid, folder, [...excludedFiles]));
      },
    }),
    ...(keepFilesLocal && {
      keepFilesLocal: (workspaceId) => changed(() => keepFilesLocal(account().uid, workspaceId)),
    }),
    ...(linkGit && {
      linkGit: (projectId) => changed(async () => Boolean(await linkGit(account().uid, projectId))),
    }),
    ...(checkout && {
      checkout: async (projectId) => Boolean(await bring(projectId)),
    }),
    ...(checkout &&
      disableCloud && {
        async useLocal(projectId) {
          const { uid, ensureCurrent } = account();
          const copy = await bring(projectId);
          if (!copy) return false;
          ensureCurrent();
          await changed(() => disableCloud(uid, copy.workspaceId));
          return true;
        },
      }),
    ...(pull && {
      async applyLocally(projectId) {
        const { uid, ensureCurrent } = account();
        const [{ projects }, mounts] = await Promise.all([configuration.read(), mountsHere()]);
        ensureCurrent();
        const project = projects.find(({ id }) => id === projectId);
        const { storageMode, defaultWorkspaceId: workspaceId } = project ?? {};
        const isShared = storageMode === "git" || storageMode === "cloud";
        if (!isShared || !workspaceId || !mounts.has(workspaceId)) {
          throw forUser("Choose the project folder on your desktop.");
        }
        return changed(() => pull(uid, workspaceId, workspaceId));
      },
    }),
  };
}
