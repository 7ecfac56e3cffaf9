import { isRecord, textOf } from "@zundra/protocol/values";
import type { WorkspaceGrant } from "../workbench/google/workspace-grant.ts";
import type { AccountToken } from "./account-token.ts";
import type { ForwardWorkspaceRequest } from "./forward-request.ts";

export interface AssistantMailOptions {
  uploadIdentity: (uid: string) => AccountToken;
  forward: ForwardWorkspaceRequest;
}

/**
 * Gives what Google has granted here to the account's own assistant in the cloud, too: whoever connects their mail
 * does so once. Fails as soon as another account is signed in.
 */
export function assistantMail({ uploadIdentity, forward }: AssistantMailOptions) {
  return async ({ uid, token, scopes, ...client }: WorkspaceGrant): Promise<void> => {
    const accountToken = uploadIdentity(uid);
    const post = async (path: string, body: object) =>
      forward(await accountToken(), `/v1/bots/${path}`, "POST", body);
    const { status, data } = await post("chief", { restore: true });
    const id = status < 400 && isRecord(data) ? textOf(data.id) : "";
    if (!id) return;
    await post(`${encodeURIComponent(id)}/gmail/link`, {
      refreshToken: token.refresh_token,
      clientId: client.client_id,
      clientSecret: client.client_secret,
      scopes,
    });
  };
}
