import { pathBaseName, projectForChat, projectHasPath } from "@zundra/protocol/paths";
import type { ProjectRecord } from "@zundra/protocol/records/projects";
import { chatOrConfig } from "../../facts/open-chat.ts";
import type { WorkspaceSnapshot } from "../snapshot.ts";

/** Where a chat works. */
export interface ChatProjectContext {
  /** Of the project, else of the folder. */
  name: string;
  /** "" where there is none. */
  cwd: string;
  /** Also one that the user has removed from the list. */
  project?: ProjectRecord;
}

type ProjectSnapshot = Pick<
  WorkspaceSnapshot,
  "chat" | "config" | "projects" | "projectId" | "module"
>;

function projectOf({ chat, config, projects, projectId, module }: ProjectSnapshot) {
  if (chat) return projectForChat(chat, projects);
  const active = projects.filter(({ state }) => !state);
  if (projectId) return active.find(({ id }) => id === projectId);
  const isInFolder = module === "code" && config.scope === "folder";
  return isInFolder ? active.find((project) => projectHasPath(project, config.cwd)) : undefined;
}

/** The project or folder of the open chat, or of the one that the composer prepares. */
export function chatProjectContext(snapshot: ProjectSnapshot): ChatProjectContext | undefined {
  const { scope, cwd: folder } = chatOrConfig(snapshot);
  const project = projectOf(snapshot);
  const cwd = (scope === "folder" && folder) || project?.cwd || "";
  if (!cwd && !project) return undefined;
  const name = project && project.state !== "removed" ? project.name : pathBaseName(cwd);
  return { name, cwd, ...(project && { project }) };
}
