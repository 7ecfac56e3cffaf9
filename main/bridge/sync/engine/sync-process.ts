import { randomUUID } from "node:crypto";
import { mkdirSync, readFileSync, rmSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { oneByOne } from "../../../one-by-one.ts";
import { BridgeError, type MountGrant } from "../../context.ts";
import { commitWith } from "../../worker/commit.ts";
import { syncCloudFolder } from "./cloud-pass.ts";
import type { SyncedFolder } from "./synced-folder.ts";
import { checkOut } from "./checkout.ts";
import { SyncConflictError } from "./conflicts.ts";
import { linkToHistory } from "./link-git.ts";
import { preflightFolder } from "./preflight.ts";
import { encodeContext, packContext } from "./context-folder.ts";
import { resolveConflicts } from "./resolve-conflicts.ts";
import { resolveSparseConflicts, syncSparseFolder } from "./sparse-pass.ts";
import type {
  Failure,
  FolderOrder,
  FromSync,
  ServiceCalls,
  SyncOrders,
  TextOrFile,
  ToSync,
} from "./sync-orders.ts";
import { JsonText, type SyncService } from "./sync-service.ts";
import { SyncState } from "./sync-state.ts";

// Whoever starts this names the program's folder.
const commit = commitWith(process.argv[1] ?? "");

/** Characters. Longer ones would hold the program up while they go through it. */
const longText = 64 * 1024;

const waiting = new Map<
  number,
  { resolve: (value: unknown) => void; reject: (error: Error) => void }
>();
let calls = 0;

function ask<Name extends keyof ServiceCalls>(
  name: Name,
  call: Parameters<ServiceCalls[Name]>[0],
): Promise<ReturnType<ServiceCalls[Name]>> {
  calls += 1;
  const id = calls;
  return new Promise((resolve, reject) => {
    waiting.set(id, {
      resolve: (value) => resolve(value as ReturnType<ServiceCalls[Name]>),
      reject,
    });
    send({ kind: "call", id, name, call });
  });
}

const send = (message: FromSync) => process.send?.(message);

/** How far the service's clock is. */
let aheadMs = 0;

function serviceWith(staging: string): SyncService {
  const place = () => join(staging, `${randomUUID()}.json`);
  const pack = (text: string): TextOrFile => {
    if (text.length < longText) return { text };
    const file = place();
    writeFileSync(file, text, { flag: "wx", mode: 0o600 });
    return { file };
  };
  return {
    async api(path, method = "GET", body) {
      const text = body instanceof JsonText ? body.text : JSON.stringify(body);
      const packed = text === undefined ? undefined : pack(text);
      try {
        const call = { path, method, answer: place(), ...(packed && { body: packed }) };
        const answer = await ask("api", call);
        aheadMs = answer.now - Date.now();
        return JSON.parse("text" in answer ? answer.text : takeFile(answer.file)) as unknown;
      } finally {
        if (packed && "file" in packed) rmSync(packed.file, { force: true });
      }
    },
    upload: (upload, file, offset) => ask("upload", { upload, file, offset }),
    download: (url, size, file) => ask("download", { url, size, file }),
    now: () => Date.now() + aheadMs,
  };
}

function takeFile(path: string): string {
  try {
    return readFileSync(path, "utf8");
  } finally {
    rmSync(path, { force: true });
  }
}

const states = new Map<string, SyncState>();

type Folder<Order> = Omit<SyncedFolder, "mount"> & Order;

/** Whatever the work leaves in its private folder is gone afterwards: it may be a secret. */
async function withFolder<
  Order extends Omit<FolderOrder, "mount"> & { mount?: MountGrant },
  Result,
>(order: Order, work: (folder: Folder<Order>) => Promise<Result>): Promise<Result> {
  const { stateFolder } = order;
  const state = states.get(stateFolder) ?? new SyncState(stateFolder);
  states.set(stateFolder, state);
  if (order.mount) state.isFor(order.mount);
  const staging = join(order.staging, randomUUID());
  mkdirSync(staging, { recursive: true, mode: 0o700 });
  try {
    return await work({ ...order, staging, state, commit, service: serviceWith(staging) });
  } finally {
    rmSync(staging, { recursive: true, force: true });
  }
}

const orders: {
  [Name in keyof SyncOrders]: (
    order: Parameters<SyncOrders[Name]>[0],
  ) => Promise<ReturnType<SyncOrders[Name]>>;
} = {
  packContext,
  encodeContext: async (folder) => encodeContext(folder),
  preflight: async ({ folder }) => preflightFolder(folder),
  checkout: (order) => withFolder(order, checkOut),
  async link(order) {
    await withFolder(order, linkToHistory);
    return null;
  },
  pass: (order) =>
    withFolder(order, (folder) =>
      order.mount.policy === "sparse"
        ? syncSparseFolder(folder, order)
        : syncCloudFolder(folder, order),
    ),
  async resolve(order) {
    const resolve = order.mount.policy === "sparse" ? resolveSparseConflicts : resolveConflicts;
    await withFolder(order, (folder) => resolve(folder, order.files, order.choice));
    return null;
  },
};

process.on("message", (message: ToSync) => {
  if (message.kind === "order") {
    void work(message);
    return;
  }
  const caller = waiting.get(message.id);
  waiting.delete(message.id);
  if ("failure" in message) caller?.reject(new BridgeError(message.failure.code));
  else caller?.resolve(message.value);
});
process.on("disconnect", () => process.exit(0));

/** Two at once would write over what the other has agreed on. */
const inOrder = oneByOne();

async function work({ id, name, order }: Extract<ToSync, { kind: "order" }>): Promise<void> {
  const start = orders[name] as (order: unknown) => Promise<unknown>;
  try {
    const value = await inOrder(() => start(order));
    send({ kind: "done", id, value });
  } catch (error) {
    send({ kind: "done", id, failure: describe(error) });
  }
}

function describe(error: unknown): Failure {
  if (error instanceof SyncConflictError) return { code: error.code, conflicts: error.conflicts };
  if (error instanceof BridgeError) return { code: error.code };
  const { code } = error as NodeJS.ErrnoException;
  return { code: code === "ENOSPC" ? "device_storage_full" : "workspace_sync_failed" };
}
