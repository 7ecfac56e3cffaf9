import { BridgeError } from "../context.ts";
import { commitWith } from "./commit.ts";
import { fileOperations } from "./operations.ts";
import type { WorkerAnswer, WorkerCall } from "./bridge-files.ts";

/** Codes that mean something to whoever called. */
const codes: ReadonlySet<string> = new Set([
  "scope",
  "conflict",
  "unhydrated_files",
  "mount_disconnected",
  "manifest_too_large",
  "commit_helper_unavailable",
]);

// Whoever starts this names the program's folder.
const operations = fileOperations(commitWith(process.argv[1] ?? ""));

process.on("message", ({ id, method, mount, args }: WorkerCall) => {
  const operation = operations.get(method);
  if (!operation) return;
  process.send?.(answer(id, () => operation(mount, args)));
});
process.on("disconnect", () => process.exit(0));

function answer(id: string, work: () => unknown): WorkerAnswer {
  try {
    return { id, ok: true, value: work() };
  } catch (error) {
    return { id, ok: false, error: codeOf(error) };
  }
}

function codeOf(error: unknown): string {
  if (error instanceof BridgeError) return codes.has(error.code) ? error.code : "failed";
  const { code } = error as NodeJS.ErrnoException;
  return code === "ENOENT" || code === "ENOTDIR" ? "missing" : "failed";
}
