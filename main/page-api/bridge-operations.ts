import { randomUUID } from "node:crypto";
import { existsSync, lstatSync, mkdirSync, realpathSync } from "node:fs";
import { homedir } from "node:os";
import { join } from "node:path";
import type { BridgeStatus } from "@zundra/protocol/records/device-bridge";
import { UserError } from "@zundra/protocol/user-error";
import type { Dialogs } from "@zundra/shell/desktop-shell";
import { BridgeError } from "../bridge/context.ts";
import type { DeviceConsent } from "../bridge/consent.ts";
import type { LocalBridge } from "../bridge/local-bridge.ts";
import type { PageCaller } from "./guard.ts";
import type { HandlersOf } from "./handlers.ts";

export interface BridgeOperationsOptions {
  /** Fails for any account but the one that is signed in. */
  bridgeFor: (uid: string) => LocalBridge;
  /** The user id of the account that is signed in. */
  account: () => string | undefined;
  status: () => Promise<BridgeStatus>;
  consent: DeviceConsent;
  dialogs: Pick<Dialogs, "chooseFiles">;
  /** Shows a folder in the system's file manager. */
  reveal: (path: string) => void;
}

/** The folders of this computer that chats elsewhere may reach. Only the user says which. */
export function bridgeOperations(options: BridgeOperationsOptions): HandlersOf<"localBridge"> {
  const { bridgeFor, account, status, consent, dialogs, reveal } = options;

  /** Nothing when cancelled, or when another account is signed in by now. */
  async function chooseFolder(
    { window }: PageCaller,
    uid: string,
    more: { defaultPath?: string; mayCreateFolder?: boolean },
  ): Promise<string | undefined> {
    const [folder] = (await dialogs.chooseFiles(window.window, { folders: true, ...more })) ?? [];
    return account() === uid ? folder : undefined;
  }

  return {
    async "zundra:bridge-choose"(page, uid) {
      const bridge = bridgeFor(uid);
      const folder = await chooseFolder(page, uid, { mayCreateFolder: true });
      if (folder === undefined) return null;
      const mount = bridge.mounts.mount(folder);
      await consent.ask(uid, page.window.window);
      return mount;
    },
    "zundra:bridge-create-folder"(_page, uid) {
      bridgeFor(uid);
      return makeProjectFolder(realpathSync(homedir()));
    },
    "zundra:bridge-resolve": (_page, uid, folder) => bridgeFor(uid).mounts.resolve(folder),
    "zundra:bridge-bind": (_page, uid, workspaceId, chatId, projectId) =>
      bridgeFor(uid).mounts.bind(workspaceId, chatId, projectId),
    "zundra:bridge-revoke-contexts": (_page, uid, chatId) => bridgeFor(uid).grants.revoke(chatId),
    "zundra:bridge-status": status,
    "zundra:bridge-consent": (_page, uid) => consent.given(uid),
    "zundra:bridge-set-consent": (_page, uid, given) => consent.set(uid, given),
    async "zundra:bridge-reclaim"(page, uid, candidates) {
      if (account() !== uid) return { reclaimed: [] };
      const agrees = () => consent.ask(uid, page.window.window);
      const { reattachment } = bridgeFor(uid);
      return { reclaimed: await reattachment.reclaimSameMachine(candidates, agrees) };
    },
    async "zundra:bridge-reconnect"(page, uid, workspaceId, projectId, wanted) {
      if (account() !== uid) return null;
      const bridge = bridgeFor(uid);
      const defaultPath = wanted && existsSync(wanted) ? { defaultPath: wanted } : {};
      const folder = await chooseFolder(page, uid, defaultPath);
      if (folder === undefined) return null;
      return bridge.reattachment.reconnectFolder(workspaceId, folder, projectId);
    },
    "zundra:bridge-preflight": (_page, uid, folder) => bridgeFor(uid).cloudMode.preflight(folder),
    "zundra:bridge-enable-cloud": (_page, uid, folder, excluded) =>
      bridgeFor(uid).cloudMode.enable(folder, excluded ?? []),
    "zundra:bridge-disable-cloud": (_page, uid, workspaceId) =>
      bridgeFor(uid).cloudMode.disable(workspaceId),
    "zundra:bridge-pull": (_page, uid, workspaceId, source) =>
      bridgeFor(uid).sync.pull(workspaceId, source),
    "zundra:bridge-review": (_page, uid, workspaceId, files, choice) =>
      bridgeFor(uid).sync.review(workspaceId, files, choice),
    async "zundra:bridge-keep-files-local"(page, uid, workspaceId) {
      const { cloudMode, mounts } = bridgeFor(uid);
      const record = mounts.records.find(({ id }) => id === workspaceId);
      if (!record) throw new BridgeError("source_device_required");
      const choice = { several: true, defaultPath: record.root };
      const files = await dialogs.chooseFiles(page.window.window, choice);
      if (files && account() === uid) await cloudMode.keepFilesLocal(workspaceId, files);
    },
    async "zundra:bridge-link-git"(page, uid, projectId) {
      const bridge = bridgeFor(uid);
      const folder = await chooseFolder(page, uid, {});
      return folder === undefined ? null : bridge.copies.linkGit(projectId, folder);
    },
    async "zundra:bridge-checkout"(page, uid, workspaceId, name, projectId) {
      const { copies, mounts, sync } = bridgeFor(uid);
      const known = mounts.records.find(({ id }) => id === workspaceId);
      if (known) {
        await sync.run(workspaceId);
        reveal(known.root);
        return { path: known.root, workspaceId };
      }
      const parent = await chooseFolder(page, uid, { mayCreateFolder: true });
      if (parent === undefined) return null;
      const copy = await copies
        .checkout(workspaceId, parent, name, projectId)
        .catch((error: unknown) => {
          const isTaken =
            error instanceof BridgeError && error.code === "checkout_destination_exists";
          throw isTaken ? new UserError("local.dialog.taken", { name }, { cause: error }) : error;
        });
      reveal(copy.path);
      return copy;
    },
  };
}

/** A new folder for a project, among others of the program's below the home folder. */
export function makeProjectFolder(home: string): string {
  const base = join(home, "Zundra");
  if (!lstatSync(base, { throwIfNoEntry: false })) mkdirSync(base, { mode: 0o700 });
  if (!lstatSync(base).isDirectory() || realpathSync(base) !== base) {
    throw new Error("protected_directory");
  }
  const folder = join(base, `Project-${randomUUID().slice(0, 8)}`);
  mkdirSync(folder, { mode: 0o700 });
  return folder;
}
