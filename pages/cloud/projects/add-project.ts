import { isDevicePath } from "@zundra/protocol/paths";
import { type ProjectRecord, projectRecordSchema } from "@zundra/protocol/records/projects";
import type { NewProjectOptions } from "../../workspace/store/projects/cloud-projects.ts";
import type { FacadeContext } from "../facade-context.ts";
import { changedProjects } from "./changed-projects.ts";
import { readAnswer } from "../read-answer.ts";

/** Makes a project of a folder, whose files stay where they are unless `cloudSync` says otherwise. */
export async function addProject(
  context: FacadeContext,
  folder: string,
  { cloudSync = false, excludedFiles = [] }: NewProjectOptions = {},
): Promise<ProjectRecord> {
  const { host, account, request } = context;
  const { localBridge } = host;
  const { uid, ensureCurrent } = account();
  const mount = isDevicePath(folder)
    ? await localBridge?.resolve?.(uid, folder).catch(() => undefined)
    : undefined;
  if (cloudSync) {
    if (!localBridge?.enableCloud) throw new Error("Cloud sync unavailable");
    await localBridge.enableCloud(uid, folder, [...excludedFiles]);
  }
  ensureCurrent();
  const project = {
    cwd: mount?.path ?? folder,
    storageMode: cloudSync ? "cloud" : "local",
    ...(mount?.name && { label: mount.name }),
    ...(mount && { workspaceId: mount.workspaceId, deviceId: mount.deviceId }),
    ...(mount?.repoFingerprint && { repoFingerprint: mount.repoFingerprint }),
    ...(mount?.remoteUrl && { remoteUrl: mount.remoteUrl }),
  };
  const add = () => request("/v1/projects", "POST", project);
  return readAnswer(projectRecordSchema, await changedProjects(context)(add));
}
