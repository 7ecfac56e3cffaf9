import type { CloudServiceAddresses } from "@zundra/protocol/page-api/groups/workspace-cloud";
import type { DesktopShell } from "@zundra/shell/desktop-shell";
import { createUploadIdentity } from "../cloud/account-token.ts";
import { assistantMail } from "../cloud/assistant-mail.ts";
import { CloudExports } from "../cloud/cloud-exports.ts";
import type { CloudChat } from "../cloud/files/cloud-chat.ts";
import { extensionSync } from "../cloud/extension-sync.ts";
import { createForwarder } from "../cloud/forward-request.ts";
import {
  cloudFileOperations,
  type CloudFileOperationsOptions,
} from "../page-api/cloud-file-operations.ts";
import type { FindChat } from "../workbench/chat-place.ts";
import { inBackground } from "../in-background.ts";
import { oneByOne } from "../one-by-one.ts";
import { cloudOperations } from "../page-api/cloud-operations.ts";
import { deviceHistoryOperations } from "../page-api/device-history-operations.ts";
import { exportOperations } from "../page-api/export-operations.ts";
import { shareOperations } from "../page-api/share-operations.ts";
import type { WorkspaceGrant } from "../workbench/google/workspace-grant.ts";
import type { Workbench } from "../workbench/workbench.ts";
import type { openAccounts } from "./accounts.ts";
import type { Desktop } from "./desktop.ts";

export interface CloudStart {
  shell: DesktopShell;
  home: string;
  service: CloudServiceAddresses | undefined;
  accounts: Awaited<ReturnType<typeof openAccounts>>;
  desktop: Desktop;
  workbench: Workbench;
  findChat: FindChat;
  bridgeOf: CloudFileOperationsOptions["bridgeOf"];
  bridgeFor: CloudFileOperationsOptions["bridgeFor"];
  /** Ends and removes what this computer has of a chat that is gone. */
  forgetChat: (uid: string, chatId: string) => Promise<void>;
}

/**
 * Makes what acts for the signed-in account in its cloud workspace, and what brings chats from here to there. Without a
 * service pages don't find it.
 */
export function openCloud(options: CloudStart) {
  const { shell, home, service, accounts, desktop, workbench, findChat, bridgeOf, bridgeFor } =
    options;
  const { identity, account } = accounts;
  const { windows, maker } = desktop;
  const { store, files, inventory } = workbench;
  const uploadIdentity = createUploadIdentity({
    account,
    refreshIdToken: () => identity.refreshIdToken(),
  });
  const forward = createForwarder(service?.origin);
  const cloudChat = (uid: string, chatId: string): CloudChat => ({
    uid,
    chatId,
    token: uploadIdentity(uid),
    forward,
    blobHostSuffix: service?.blobHostSuffix ?? "",
  });
  /** Many chats may go at once. */
  const inOrder = oneByOne();
  const exports = new CloudExports({
    chatOf: (chatId) => cloudChat(account() ?? "", chatId),
    async readLocal({ uid, chatId }, attachment) {
      const bridge = bridgeOf(uid);
      if (!bridge) throw new Error("Connect the local source device to export this attachment.");
      return (await bridge.grants.readForExport(chatId, attachment)).bytes;
    },
  });
  const syncExtensions = extensionSync({
    home,
    account,
    uploadIdentity,
    forward,
    deviceIdOf: (uid) => bridgeFor(uid).deviceId,
    snapshot: () => inventory.cloudExtensionSnapshot(),
  });
  return {
    uploadIdentity,
    forward,
    googleConnected: async (grant: WorkspaceGrant) => {
      if (service) await assistantMail({ uploadIdentity, forward })(grant);
    },
    services: [{ stop: () => exports.stop() }],
    operations: [
      cloudOperations({
        account,
        uploadIdentity,
        forward,
        chatDeleted(uid, chatId) {
          const forget = async () => {
            await workbench.subscription?.client.forgetLinkedChat(uid, chatId);
          };
          inBackground(inOrder(forget));
          inBackground(inOrder(() => options.forgetChat(uid, chatId)));
        },
        windows,
        createWindow: (request) => maker.createWindow(request),
      }),
      cloudFileOperations({
        shell,
        cloudChat,
        bridgeOf,
        bridgeFor,
        async localFile(name, file) {
          const { workbench: owner, chatId } = await findChat(name);
          await owner.store.open(chatId).catch(() => undefined);
          return owner.files.scope.tryFile(chatId, file) ?? files.scope.tryFile(name, file);
        },
      }),
      exportOperations({
        store,
        cloud: exports,
        dialogs: shell.dialogs,
        isAvailable: files.attachments.isAvailable,
      }),
      shareOperations({
        store,
        account,
        uploadIdentity,
        forward,
        isAvailable: files.attachments.isAvailable,
        resolveFile: files.scope.tryFile,
      }),
      deviceHistoryOperations({
        store,
        dialogs: shell.dialogs,
        user: () => (account() === undefined ? undefined : (identity.getState().user ?? undefined)),
        uploadIdentity,
        forward,
      }),
      { "extensions:sync-cloud": syncExtensions },
    ],
  };
}
