import { shareOptionsSchema, shareRecordSchema } from "@zundra/protocol/records/shares";
import * as z from "zod/mini";
import type { WorkspaceApi } from "../../workspace/store/workspace-api.ts";
import type { FacadeContext } from "../facade-context.ts";
import { readAnswer } from "../read-answer.ts";

const encode = encodeURIComponent;
const forkSchema = z.object({ chatId: z.string() });

/** Public links to chats of the cloud. */
export function sharesGroup({
  request,
}: Pick<FacadeContext, "request">): Pick<WorkspaceApi, "shares"> {
  return {
    shares: {
      options: async (chatId) =>
        readAnswer(
          shareOptionsSchema,
          await request(`/v1/sessions/${encode(chatId)}/share-options`),
        ),
      async publish(chatId, settings, existing) {
        const path = `/v1/sessions/${encode(chatId)}/shares`;
        const key = crypto.randomUUID();
        const answer = existing
          ? request(`${path}/${encode(existing.id)}`, "PATCH", settings, key)
          : request(path, "POST", settings, key);
        return readAnswer(shareRecordSchema, await answer);
      },
      revoke: (shareId) => request(`/v1/shares/${encode(shareId)}`, "DELETE"),
      fork: async (shareId, ticket) =>
        readAnswer(
          forkSchema,
          await request(`/v1/shares/${encode(shareId)}/fork`, "POST", { ticket }),
        ),
    },
  };
}
