import { projectHasPath } from "@zundra/protocol/paths";
import type { ChatOptions } from "@zundra/protocol/records/chat-input";
import type { ProjectRecord } from "@zundra/protocol/records/projects";
import type { ComposerSession } from "./composer-session.ts";

type Place = Pick<ComposerSession, "module" | "projectId" | "config">;

/** Where a new chat belongs: to a project as long as that is there, and else to no module of projects. */
function placeOf({ module, projectId, config }: Place, projects: readonly ProjectRecord[]) {
  const { scope, cwd } = config;
  if (scope !== "folder" || (module !== "code" && projectId === null)) return { module: "work" };
  const project =
    projects.find(({ id }) => id === projectId) ??
    (cwd === null ? undefined : projects.find((entry) => projectHasPath(entry, cwd)));
  if (project?.state) return { module: "work" };
  if (project) return { module: "code", projectId: project.id };
  return { module: cwd === null ? "work" : "code" };
}

/** With what the chat of a composer is made. */
export function newChatOptions(
  session: Place & Pick<ComposerSession, "agent">,
  projects: readonly ProjectRecord[],
): ChatOptions {
  const { agent, config } = session;
  const { model, effort, permission, scope, cwd, executionMode, customAgent } = config;
  const choices = { agent, model, effort, permission, scope };
  return {
    ...choices,
    ...(cwd !== null && { cwd }),
    ...(executionMode && { executionMode }),
    ...(customAgent && { customAgent }),
    ...(placeOf(session, projects) as Pick<ChatOptions, "module" | "projectId">),
  };
}
