import type { ShareOptions, ShareRecord, ShareSettings } from "@zundra/protocol/records/shares";
import type { FacadeContext } from "../facade-context.ts";

const encode = encodeURIComponent;

/** Public links to chats of the cloud. Pages find them once there is a place to make one. */
export function sharesGroup({ request }: Pick<FacadeContext, "request">) {
  return {
    options: async (chatId: string) =>
      (await request(`/v1/sessions/${encode(chatId)}/share-options`)) as ShareOptions,
    /** With an existing link: changes it. */
    async publish(
      chatId: string,
      settings: ShareSettings,
      existing?: Pick<ShareRecord, "id"> | null,
    ): Promise<ShareRecord> {
      const path = `/v1/sessions/${encode(chatId)}/shares`;
      const key = crypto.randomUUID();
      const answer = existing
        ? request(`${path}/${encode(existing.id)}`, "PATCH", settings, key)
        : request(path, "POST", settings, key);
      return (await answer) as ShareRecord;
    },
    revoke: (shareId: string) => request(`/v1/shares/${encode(shareId)}`, "DELETE"),
    /** Goes on with it in a chat of one's own. */
    fork: (shareId: string, ticket: string) =>
      request(`/v1/shares/${encode(shareId)}/fork`, "POST", { ticket }),
  };
}
