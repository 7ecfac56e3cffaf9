import { fileURLToPath } from "node:url";
import { runnerImport } from "vite";

// The workspace service in a process of its own: its work is none of the program's.
const root = fileURLToPath(new URL("../..", import.meta.url));
const { module } = await runnerImport("/tests/doubles/workspace-service/workspace-service.ts", {
  configFile: false,
  root,
  logLevel: "error",
});
process.once("disconnect", () => process.exit());
const { url, blobs } = await module.startWorkspaceService({
  verifyIdToken: async (token) => ({ uid: token.replace(/@.*/, "") }),
  isTrusting: true,
});
process.send({ url, blobs });
