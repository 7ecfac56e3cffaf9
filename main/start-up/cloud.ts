import type { CloudServiceAddresses } from "@zundra/protocol/page-api/groups/workspace-cloud";
import { createUploadIdentity } from "../cloud/account-token.ts";
import type { CloudChat } from "../cloud/files/cloud-chat.ts";
import { createForwarder } from "../cloud/forward-request.ts";
import {
  cloudFileOperations,
  type CloudFileOperationsOptions,
} from "../page-api/cloud-file-operations.ts";
import { cloudOperations } from "../page-api/cloud-operations.ts";
import type { openAccounts } from "./accounts.ts";
import type { Desktop } from "./desktop.ts";

export interface CloudStart extends Pick<
  CloudFileOperationsOptions,
  "shell" | "bridgeOf" | "localFile"
> {
  service: CloudServiceAddresses | undefined;
  accounts: Awaited<ReturnType<typeof openAccounts>>;
  desktop: Desktop;
}

/** Makes what acts for the signed-in account in its cloud workspace. Without a service pages don't find it. */
export function openCloud(options: CloudStart) {
  const { service, accounts, desktop, shell, bridgeOf, localFile } = options;
  const { identity, account } = accounts;
  const { windows, maker } = desktop;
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
  return {
    uploadIdentity,
    forward,
    cloudChat,
    operations: [
      cloudOperations({
        account,
        uploadIdentity,
        forward,
        windows,
        createWindow: (request) => maker.createWindow(request),
      }),
      cloudFileOperations({ shell, cloudChat, bridgeOf, localFile }),
    ],
  };
}
