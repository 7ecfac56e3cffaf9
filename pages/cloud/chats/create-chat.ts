import { isDevicePath } from "@zundra/protocol/paths";
import type { ProjectRecord } from "@zundra/protocol/records/projects";
import type { SessionConfig, SessionDocument } from "@zundra/protocol/session";
import { forUser } from "@zundra/protocol/user-error";
import type { CloudChatOptions } from "../../workspace/store/workspace-api.ts";
import type { CloudAccount, FacadeContext } from "../facade-context.ts";

type Context = Pick<FacadeContext, "host" | "account" | "configuration">;

/** Where the files of a new chat lie. */
type Place = Pick<SessionConfig, "storageMode"> & {
  workspaceId?: string | undefined;
  cwd?: string | undefined;
  projectId?: string | undefined;
  targetDeviceId?: string | undefined;
  /** The folder is one of this device, which has to know the chat. */
  isHere?: boolean;
};

/** In front of the id of a device that keeps a chat's files for itself. */
const deviceWorkspace = "ws_device_";

/** Makes a chat of the cloud, whose files may lie on a device. */
export async function createChat(
  context: Context,
  options: CloudChatOptions,
): Promise<SessionDocument> {
  const account = context.account();
  const isFolder = options.scope === "folder" || Boolean(options.cwd ?? options.projectId);
  const place = isFolder ? await folderPlace(context, account, options) : scratchPlace(options);
  account.ensureCurrent();

  const { agent, model = "gemini-4-hydrogen", effort = "high", permission = "edit" } = options;
  const { isHere, workspaceId = `ws_${crypto.randomUUID()}`, ...where } = place;
  const { module, executionMode, customAgent } = options;
  const given = { ...where, module, executionMode, customAgent: customAgent || undefined };
  const config: SessionConfig = {
    agent: agent === "codex" || agent === "claude" ? agent : "zundra",
    model,
    effort,
    permission,
    scope: isFolder ? "folder" : "scratch",
    workspaceId,
    ...Object.fromEntries(Object.entries(given).filter(([, value]) => value !== undefined)),
  };
  const document = await account.client.outbox.create(config, options.deferUntilSend);
  if (isHere) {
    const { projectId } = place;
    await context.host.localBridge?.bind?.(account.uid, workspaceId, document.chat.id, projectId);
  }
  return document;
}

function scratchPlace({ workspaceId, targetDeviceId }: CloudChatOptions): Place {
  if (!workspaceId?.startsWith(deviceWorkspace)) return { workspaceId, targetDeviceId };
  return {
    workspaceId,
    storageMode: "local",
    targetDeviceId: targetDeviceId ?? workspaceId.slice(deviceWorkspace.length),
  };
}

async function folderPlace(
  { host: { localBridge }, configuration }: Context,
  { uid }: CloudAccount,
  options: CloudChatOptions,
): Promise<Place> {
  const { workspaceId, targetDeviceId } = options;
  const cwd = options.cwd ?? undefined;
  const projectId = options.projectId ?? undefined;
  const own =
    cwd && isDevicePath(cwd)
      ? await localBridge?.resolve?.(uid, cwd).catch(() => undefined)
      : undefined;
  const asked = { cwd, projectId, targetDeviceId };
  if (own) return { ...asked, workspaceId: own.workspaceId, cwd: own.path, isHere: true };
  if (workspaceId) return { ...asked, workspaceId };

  const projects = (await configuration.read().catch(() => undefined))?.projects ?? [];
  const project = projects.find((each) =>
    projectId ? each.id === projectId : cwd !== undefined && hasFolder(each, cwd),
  );
  if (project) return projectPlace(project, asked);
  if (projectId) return asked;
  throw forUser(
    localBridge
      ? "Choose the project folder on your desktop."
      : "Create or select a project first.",
  );
}

const hasFolder = ({ cwd, replicas = [] }: ProjectRecord, folder: string) =>
  cwd === folder || replicas.some((copy) => copy.cwd === folder);

/** The copy on the device that was asked for, or else one that can be reached. */
function projectPlace(project: ProjectRecord, asked: Place): Place {
  const { id: projectId, cwd, storageMode, replicas = [] } = project;
  const workspaceId = project.defaultWorkspaceId ?? undefined;
  const place = { ...asked, projectId, cwd: asked.cwd ?? cwd };
  if (storageMode === "cloud" || storageMode === "git") return { ...place, workspaceId };
  const { targetDeviceId } = asked;
  const copy =
    replicas.find(({ deviceId }) => deviceId === targetDeviceId) ??
    replicas.find(({ online }) => online) ??
    replicas[0];
  return {
    ...place,
    workspaceId: copy?.workspaceId ?? workspaceId,
    targetDeviceId: targetDeviceId ?? (replicas.length > 1 ? copy?.deviceId : undefined),
  };
}
