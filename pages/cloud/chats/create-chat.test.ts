import type { SessionConfig } from "@zundra/protocol/session";
import { expect, test } from "vitest";
import type { CloudChatOptions } from "../../workspace/store/workspace-api.ts";
import { createChat } from "./create-chat.ts";

const copy = (deviceId: string, online: boolean) => ({
  deviceId,
  online,
  workspaceId: `ws_${deviceId}`,
  cwd: `/home/${deviceId}/garden`,
});
const garden = { id: "garden", name: "Garden", cwd: "/home/mill/garden", createdAt: "" };
const projects = [
  { ...garden, storageMode: "local", replicas: [copy("mill", false), copy("port", true)] },
  { ...garden, id: "sky", cwd: "cloud://sky", storageMode: "cloud", defaultWorkspaceId: "ws_sky" },
];

/** With what the service is asked to make the chat. */
async function configOf(options: CloudChatOptions): Promise<SessionConfig> {
  const made: SessionConfig[] = [];
  const create = async (config: SessionConfig) => {
    made.push(config);
    return { chat: { id: "chat" } };
  };
  const account = { uid: "ada", ensureCurrent: () => {}, client: { outbox: { create } } };
  const configuration = { read: async () => ({ projects }) };
  const context = { host: {}, account: () => account, configuration };
  await createChat(context as never, options);
  return made[0]!;
}

test.each<[string, CloudChatOptions, Partial<SessionConfig>]>([
  [
    "of a device's own workspace stays on that device",
    { workspaceId: "ws_device_mill" },
    { scope: "scratch", storageMode: "local", targetDeviceId: "mill" },
  ],
  [
    "in a project with two copies goes to the device that is there",
    { projectId: "garden" },
    { scope: "folder", workspaceId: "ws_port", targetDeviceId: "port", projectId: "garden" },
  ],
  [
    "in a folder is one of the folder's project, on the device that was asked for",
    { cwd: "/home/port/garden", targetDeviceId: "mill" },
    { projectId: "garden", workspaceId: "ws_mill", cwd: "/home/port/garden" },
  ],
  [
    "in a project of the cloud needs no device",
    { projectId: "sky", agent: "codex" },
    { workspaceId: "ws_sky", cwd: "cloud://sky", agent: "codex" },
  ],
])("a new chat %s", async (_what, options, expected) => {
  expect(await configOf(options)).toMatchObject(expected);
});

test("a folder that belongs to no project is refused in words for the user", async () => {
  const asked = configOf({ cwd: "/tmp/elsewhere" });
  await expect(asked).rejects.toMatchObject({
    message: "Create or select a project first.",
    userFacing: true,
  });
});
