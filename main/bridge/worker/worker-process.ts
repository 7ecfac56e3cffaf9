import { programFolder } from "@zundra/system/program-folder";
import { BridgeError } from "../context.ts";
import { commitWith } from "./commit.ts";
import { fileOperations } from "./operations.ts";
import type { WorkerAnswer, WorkerCall } from "./bridge-files.ts";
import type { ScanResult } from "./scan.ts";

/** Codes that mean something to whoever called. */
const codes: ReadonlySet<string> = new Set([
  "scope",
  "conflict",
  "unhydrated_files",
  "mount_disconnected",
  "manifest_too_large",
  "commit_helper_unavailable",
]);

const operations = fileOperations(commitWith(programFolder));

process.on("message", ({ id, method, mount, args }: WorkerCall) => {
  const operation = operations.get(method);
  if (operation) void send(answer(id, () => operation(mount, args)));
});
process.on("disconnect", () => process.exit(0));

/** One after the other: all at once would be taken in at once, too. */
async function send(messages: Iterable<WorkerAnswer>): Promise<void> {
  for (const message of messages) await new Promise((sent) => process.send?.(message, sent));
}

/** So many rows are taken in at a time without holding up the program. */
const portion = 500;

function* answer(id: string, work: () => unknown): Generator<WorkerAnswer, void, void> {
  try {
    const value = work();
    const isList = Array.isArray(value);
    const rows: readonly unknown[] = isList
      ? value
      : ((value as Partial<ScanResult> | undefined)?.entries ?? []);
    if (rows.length <= portion) {
      yield { id, ok: true, value };
      return;
    }
    for (let at = 0; at < rows.length; at += portion) {
      yield { id, rows: rows.slice(at, at + portion) };
    }
    yield { id, ok: true, value: isList ? [] : { ...(value as ScanResult), entries: [] } };
  } catch (error) {
    yield { id, ok: false, error: codeOf(error) };
  }
}

function codeOf(error: unknown): string {
  if (error instanceof BridgeError) return codes.has(error.code) ? error.code : "failed";
  const { code } = error as NodeJS.ErrnoException;
  return code === "ENOENT" || code === "ENOTDIR" ? "missing" : "failed";
}
