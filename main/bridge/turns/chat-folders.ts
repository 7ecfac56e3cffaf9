import { rm } from "node:fs/promises";
import { join } from "node:path";
import { sha256 } from "@zundra/system/sha256";
import { mediaArtifactChatParts } from "../../files/runtime-paths.ts";

/** Below the program's data, with one folder for each account and in it one for each of its chats in the cloud. */
export const turnFolders = {
  /** Copies of the chats, each with a workbench of its own. */
  copies: "cloud-local-runtime",
  /** Where agents work whose project lies in the cloud. */
  cloudProjects: "cloud-device-workspaces",
  /** Where those work who have no project. */
  scratch: "remote-device-workspaces",
} as const;
/** What the engine keeps where the user's Google account pays. */
const engineHomes = "runtime/zundra/acp/linked";

/** What the device's tools have changed for an account's chats, with the files as they were before. */
export const hostFolder = (uid: string) => ["device-host", sha256(uid).slice(0, 24)];
export const largeFiles = "large";

export const chatFolder = (name: string, uid: string, cloudChatId: string) => [
  name,
  sha256(uid),
  sha256(cloudChatId),
];

/** The chat is gone from the cloud, and with it goes all that this computer keeps for it. */
export async function removeChatFolders(
  { home, uid }: { home: string; uid: string },
  cloudChatId: string,
): Promise<void> {
  const folders = [
    ...[...Object.values(turnFolders), engineHomes].map((name) =>
      chatFolder(name, uid, cloudChatId),
    ),
    mediaArtifactChatParts(cloudChatId),
    [...hostFolder(uid), largeFiles, sha256(cloudChatId)],
    [...hostFolder(uid), "journals", `${sha256(cloudChatId)}.json`],
  ];
  for (const names of folders) {
    await rm(join(home, ...names), { recursive: true, force: true, maxRetries: 3 });
  }
}
