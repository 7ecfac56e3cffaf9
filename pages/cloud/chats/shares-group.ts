import type { ShareOptions, ShareRecord } from "@zundra/protocol/records/shares";
import type { WorkspaceApi } from "../../workspace/store/workspace-api.ts";
import type { FacadeContext } from "../facade-context.ts";

const encode = encodeURIComponent;

/** Public links to chats of the cloud. */
export function sharesGroup({
  request,
}: Pick<FacadeContext, "request">): Pick<WorkspaceApi, "shares"> {
  return {
    shares: {
      options: async (chatId) =>
        (await request(`/v1/sessions/${encode(chatId)}/share-options`)) as ShareOptions,
      async publish(chatId, settings, existing) {
        const path = `/v1/sessions/${encode(chatId)}/shares`;
        const key = crypto.randomUUID();
        const answer = existing
          ? request(`${path}/${encode(existing.id)}`, "PATCH", settings, key)
          : request(path, "POST", settings, key);
        return (await answer) as ShareRecord;
      },
      revoke: (shareId) => request(`/v1/shares/${encode(shareId)}`, "DELETE"),
      fork: async (shareId, ticket) =>
        (await request(`/v1/shares/${encode(shareId)}/fork`, "POST", { ticket })) as {
          chatId: string;
        },
    },
  };
}
