import { closeSync, openSync, writeSync } from "node:fs";
import { join } from "node:path";
import { testSettings } from "@zundra/protocol/settings";
import type { CloudChat } from "../../main/cloud/files/cloud-chat.ts";
import { saveCloudFile } from "../../main/cloud/files/save-cloud-file.ts";
import { uploadChosenAttachment } from "../../main/cloud/files/upload-attachment.ts";
import { createForwarder } from "../../main/cloud/forward-request.ts";
import { fetchWithTestBlobs } from "../../main/network/test-blobs.ts";

const MiB = 1024 * 1024;

/** Does the work, and gives the most that the process took meanwhile, in megabytes. */
async function peakOf(work: () => Promise<unknown>): Promise<number> {
  let most = 0;
  const look = () => {
    most = Math.max(most, process.memoryUsage.rss() / MiB);
  };
  const looking = setInterval(look, 10);
  await work();
  clearInterval(looking);
  look();
  return most;
}

function write(path: string, megabytes: number): string {
  const file = openSync(path, "w");
  for (let part = 0; part < megabytes; part += 1) writeSync(file, Buffer.alloc(MiB, part));
  closeSync(file);
  return path;
}

/** Sends a file up and saves it again, and tells how much memory that took more than a small one. */
async function send([folder = "", url = "", blobs = "{}"]: readonly string[]): Promise<void> {
  globalThis.fetch = fetchWithTestBlobs(fetch, JSON.parse(blobs));
  const chat: CloudChat = {
    uid: "ada",
    chatId: "chat",
    token: async () => "ada",
    forward: createForwarder(url),
    blobHostSuffix: testSettings.cloud.blobHostSuffix,
  };
  const thereAndBack = async (megabytes: number) => {
    const { path } = await uploadChosenAttachment(chat, write(join(folder, "sent"), megabytes));
    await saveCloudFile(chat, path, { choose: () => join(folder, "saved") });
  };
  const small = await peakOf(() => thereAndBack(5));
  const large = await peakOf(() => thereAndBack(500));
  process.send?.(large - small, () => process.exit());
}

void send(process.argv.slice(2));
