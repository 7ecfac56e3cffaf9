import { errorMarker } from "@zundra/protocol/error-markers";
import { isDevicePath } from "@zundra/protocol/paths";
import { projectRecordSchema } from "@zundra/protocol/records/projects";
import * as z from "zod/mini";
import type { WorkspaceApi } from "../../workspace/store/workspace-api.ts";
import { forgetChat } from "../chats/forget-chat.ts";
import type { FacadeContext } from "../facade-context.ts";
import { addProject } from "./add-project.ts";
import { githubConnection } from "./connect-github.ts";
import { projectCopies } from "./project-copies.ts";
import { changedProjects } from "./changed-projects.ts";
import { readAnswer } from "../read-answer.ts";

type Projects = NonNullable<WorkspaceApi["projects"]>;

/** What the user agrees to is deleted, and nothing else. */
const deletionSchema = z.looseObject({
  id: z.string(),
  name: z.string(),
  cwd: z.string(),
  chatIds: z.array(z.string()),
  hasActiveChats: z.boolean(),
  archived: z.boolean(),
});

const path = "/v1/projects";
const pathOf = (projectId: string) => `${path}/${encodeURIComponent(projectId)}`;

/** The account's projects: folders of its devices, of the cloud, and repositories. */
export function projectsGroup(context: FacadeContext): Pick<WorkspaceApi, "projects"> {
  const { host, account, request, configuration } = context;
  const reveal = host.projects?.reveal;
  const changed = changedProjects(context);

  const make = async (body: object) =>
    changed(async () => readAnswer(projectRecordSchema, await request(path, "POST", body)));
  const change = (projectId: string, fields: object) =>
    changed(async () =>
      readAnswer(projectRecordSchema, await request(pathOf(projectId), "PATCH", fields)),
    );
  /** At once; the next answer of the service says how it really is. */
  const hide = (projectId: string) =>
    configuration.change((kept) => ({
      ...kept,
      projects: kept.projects.filter(({ id }) => id !== projectId),
    }));

  const projects: Projects = {
    list: async () => (await configuration.read()).projects,
    add: (folder, options) => addProject(context, folder, options),
    createCloud: (name) => make({ kind: "cloud", name }),
    addRemote: (remoteUrl, name) => make({ kind: "remote-git", remoteUrl, ...(name && { name }) }),
    connectGitHub: githubConnection(context),
    rename: (projectId, name) => change(projectId, { name }),
    async archive(projectId, archived) {
      await change(projectId, { state: archived ? "archived" : null });
      return true;
    },
    async remove(projectId) {
      await hide(projectId);
      await change(projectId, { state: "removed" });
      return true;
    },
    async addChat(chatId, projectId) {
      const { client } = account();
      await request(`${pathOf(projectId)}/chats`, "POST", { chatId });
      await client.index.refreshIndex().catch(() => undefined);
      return true;
    },
    deleteInfo: async (projectId) =>
      readAnswer(deletionSchema, await request(`${pathOf(projectId)}/delete-info`)),
    async delete(projectId, chatIds) {
      const { client } = account();
      await hide(projectId);
      try {
        await changed(() => request(pathOf(projectId), "DELETE", { chatIds }));
      } catch (error) {
        if ((error as { code?: unknown }).code !== "session_changed") throw error;
        throw new Error(errorMarker("project-delete-changed"), { cause: error });
      }
      for (const chatId of chatIds) await forgetChat(client, chatId);
    },
    ...projectCopies(context, changed),
    ...(reveal && {
      async reveal(folder) {
        if (isDevicePath(folder)) return reveal(folder);
        throw new Error("Cloud and remote Git projects do not have a local Finder folder.");
      },
    }),
  };
  return { projects };
}
