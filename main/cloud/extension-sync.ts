import { join } from "node:path";
import { accountChanged } from "@zundra/protocol/page-api/arguments";
import { isRecord } from "@zundra/protocol/values";
import { readCheckedFile, UnsafeFileError } from "@zundra/system/read-file";
import { replaceFile } from "@zundra/system/replace-file";
import { oneByOne } from "../one-by-one.ts";
import type { CloudExtensionSnapshot } from "../workbench/extensions/inventory/cloud-extensions.ts";
import type { AccountToken } from "./account-token.ts";
import type { ForwardWorkspaceRequest } from "./forward-request.ts";

export interface ExtensionSyncOptions {
  home: string;
  /** Who is signed in. */
  account: () => string | undefined;
  uploadIdentity: (uid: string) => AccountToken;
  forward: ForwardWorkspaceRequest;
  deviceIdOf: (uid: string) => string;
  snapshot: () => Promise<CloudExtensionSnapshot>;
}

/** What became of it: the device's id, what went wrong, and by entry id where the skill lies here. */
export interface SyncedExtensions {
  source: string;
  errors: string[];
  paths: Record<string, string>;
}

const path = "/v1/workspace/extensions";

/** Brings this device's skills, rules and remote tool servers into the account's cloud workspace, one call after the other. */
export function extensionSync(options: ExtensionSyncOptions): () => Promise<SyncedExtensions> {
  const inOrder = oneByOne();
  return async () => {
    const uid = options.account();
    if (uid === undefined) {
      throw new Error("Connect this account before synchronizing extensions.");
    }
    return inOrder(() => synchronize(uid, options));
  };
}

async function synchronize(
  uid: string,
  { home, account, uploadIdentity, forward, deviceIdOf, snapshot }: ExtensionSyncOptions,
): Promise<SyncedExtensions> {
  const ensureOwner = () => {
    if (account() !== uid) throw new Error(accountChanged);
  };
  const token = uploadIdentity(uid);
  const ask = async (place: string, method: string, body: object) => {
    const { status, data } = await forward(await token(), path + place, method, body);
    ensureOwner();
    if (status < 400) return;
    const { code } = isRecord(data) && isRecord(data.error) ? data.error : {};
    const reason = typeof code === "string" ? code : String(status);
    throw new Error(`Extension synchronization failed: ${reason}`);
  };

  ensureOwner();
  claimExtensions(home, uid);
  const source = deviceIdOf(uid);
  const { entries, remoteMcp, paths } = await snapshot();
  await ask("/snapshot", "PUT", { source, entries });
  const errors: string[] = [];
  for (const server of remoteMcp) {
    try {
      await ask("/mcp", "POST", { ...server, onlyIfAbsent: true });
    } catch {
      ensureOwner();
      errors.push(
        `The ${server.name} MCP connection remains available only on this device; cloud authorization or configuration is incomplete.`,
      );
    }
  }
  return { source, errors, paths };
}

/** What lies on this computer belongs to the first account that takes it to the cloud, and to no other. */
function claimExtensions(home: string, uid: string): void {
  const file = join(home, "extensions-cloud-owner.json");
  let text: string;
  try {
    const rules = { maximumBytes: 64 * 1024, singleLink: true, ownerOnly: true };
    text = readCheckedFile(file, rules).bytes.toString();
  } catch (error) {
    if ((error as NodeJS.ErrnoException).code === "ENOENT") {
      replaceFile(file, JSON.stringify({ format: 1, uid }), { onlyNew: true });
      return;
    }
    if (!(error instanceof UnsafeFileError)) throw error;
    throw new Error("The local extension ownership file was preserved.", { cause: error });
  }
  const owner: unknown = JSON.parse(text);
  if (isRecord(owner) && owner.format === 1 && owner.uid === uid) return;
  throw new Error("These local extensions belong to another account. Their files were preserved.");
}
