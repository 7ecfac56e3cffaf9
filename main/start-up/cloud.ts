import type { CloudServiceAddresses } from "@zundra/protocol/page-api/groups/workspace-cloud";
import { createUploadIdentity } from "../cloud/account-token.ts";
import { createForwarder } from "../cloud/forward-request.ts";
import { cloudOperations } from "../page-api/cloud-operations.ts";
import type { openAccounts } from "./accounts.ts";
import type { Desktop } from "./desktop.ts";

export interface CloudStart {
  service: CloudServiceAddresses | undefined;
  accounts: Awaited<ReturnType<typeof openAccounts>>;
  desktop: Desktop;
}

/** Makes what acts for the signed-in account in its cloud workspace. Without a service pages don't find it. */
export function openCloud({ service, accounts, desktop }: CloudStart) {
  const { identity, account } = accounts;
  const { windows, maker } = desktop;
  const uploadIdentity = createUploadIdentity({
    account,
    refreshIdToken: () => identity.refreshIdToken(),
  });
  const forward = createForwarder(service?.origin);
  return {
    uploadIdentity,
    forward,
    operations: [
      cloudOperations({
        account,
        uploadIdentity,
        forward,
        windows,
        createWindow: (request) => maker.createWindow(request),
      }),
    ],
  };
}
