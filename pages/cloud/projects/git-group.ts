import { isDevicePath, projectHasPath } from "@zundra/protocol/paths";
import type { BranchSelection } from "@zundra/protocol/records/git";
import { forUser } from "@zundra/protocol/user-error";
import type { WorkspaceApi } from "../../workspace/store/workspace-api.ts";
import type { FacadeContext } from "../facade-context.ts";
import { addProject } from "./add-project.ts";

/** Branches: of folders of this computer as they are, of others as their devices have told. */
export function gitGroup(context: FacadeContext): Pick<WorkspaceApi, "git"> {
  const { host, configuration } = context;
  const { git } = host;
  const createWorktree = git?.createWorktree;

  const told = async (folder: string): Promise<BranchSelection> => {
    const projects = await configuration.read().then(
      (now) => now.projects,
      () => [],
    );
    const { replicas = [] } = projects.find((each) => projectHasPath(each, folder)) ?? {};
    const branches = [...new Set(replicas.map(({ branch }) => branch ?? "").filter(Boolean))];
    const [current = null] = branches;
    return { repository: current !== null, current, detached: false, branches };
  };

  return {
    git: {
      async branches(folder) {
        if (!git?.branches || !isDevicePath(folder)) return told(folder);
        return git.branches(folder).catch(() => told(folder));
      },
      async switch(folder, branch) {
        if (git?.switch && isDevicePath(folder)) return git.switch(folder, branch);
        throw forUser("Switch branches on your mounted desktop folder, or ask Zundra in chat.");
      },
      ...(createWorktree && {
        async createWorktree(folder, branch) {
          if (!isDevicePath(folder)) {
            throw forUser("Worktrees require a local desktop repository.");
          }
          const made = await createWorktree(folder, branch);
          const project = made.cwd && (await addProject(context, made.cwd));
          return { ...made, ...(project && { project }) };
        },
      }),
    },
  };
}
