import { browserHandoverSchema } from "@zundra/protocol/records/browser";
import { computerHandoverSchema } from "@zundra/protocol/records/computer";
import * as z from "zod/mini";
import type { WorkspaceApi } from "../../workspace/store/workspace-api.ts";
import type { FacadeContext } from "../facade-context.ts";
import { readAnswer } from "../read-answer.ts";

const answerSchema = z.object({ accepted: z.boolean() });

/** Steps that agents have left to the user, on whichever of the account's devices. */
export function handoversGroup({
  account,
  request,
}: FacadeContext): Pick<WorkspaceApi, "browserHandovers" | "computerHandovers"> {
  const groupOf = <Handover>(place: string, handover: z.ZodMiniType<Handover>) => {
    const items = z.object({ items: z.array(handover) });
    const pathOf = (chatId: string) => `/v1/sessions/${encodeURIComponent(chatId)}/${place}`;
    return {
      async list(chatId: string) {
        if (await account().client.outbox.isOnlyHere(chatId)) return { items: [] };
        return readAnswer(items, await request(pathOf(chatId)));
      },
      answer: async (chatId: string, id: string, decision: string) =>
        readAnswer(answerSchema, await request(pathOf(chatId), "POST", { id, decision })),
    };
  };
  return {
    browserHandovers: groupOf("browser-handovers", browserHandoverSchema),
    computerHandovers: groupOf("computer-handovers", computerHandoverSchema),
  };
}
