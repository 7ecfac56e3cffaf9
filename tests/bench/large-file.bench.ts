import { fork } from "node:child_process";
import { once } from "node:events";
import { mkdtempSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { startWorkspaceService } from "../doubles/workspace-service/workspace-service.ts";
import type { Benchmark } from "./benchmark.ts";
import script from "./send-large-file.ts?script";

export default [
  {
    what: "Memory for 500 MB to the cloud and back",
    against: "64 MB",
    aim: 1,
    async measure() {
      const folder = mkdtempSync(join(tmpdir(), "large-file-"));
      const service = await startWorkspaceService({ verifyIdToken: async () => ({ uid: "ada" }) });
      service.account("ada").chats.add({ id: "chat" });
      // A process of its own: the service here holds the whole file.
      writeFileSync(join(folder, "send.cjs"), script);
      const given = [folder, service.url, JSON.stringify(service.blobs)];
      const sender = fork(join(folder, "send.cjs"), given);
      const ended = once(sender, "exit").then(() => {
        throw new Error("The file didn't come back.");
      });
      const [megabytes] = (await Promise.race([once(sender, "message"), ended])) as [number];
      await service.close();
      rmSync(folder, { recursive: true, force: true });
      return { ours: megabytes, theirs: 64 };
    },
  },
] satisfies Benchmark[];
