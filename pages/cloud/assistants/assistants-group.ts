import { type PersonalBot, personalBotSchema } from "@zundra/protocol/records/assistants";
import * as z from "zod/mini";
import type { WorkspaceApi } from "../../workspace/store/workspace-api.ts";
import type { CloudAccount, FacadeContext } from "../facade-context.ts";
import { readDocument, sessionPath } from "../session/acknowledgement.ts";
import { type AssistantsAccount, createBotsClient } from "./assistants-client.ts";

const name = "personalBots";

/** The list as this computer keeps it, if it does. */
export const keptAssistants = (stored: unknown): PersonalBot[] | undefined =>
  z.array(personalBotSchema).safeParse(stored).data;

/** The account's assistants, for whoever is signed in or for one account alone. */
export function assistantsGroup({
  account,
  signedIn,
}: Pick<FacadeContext, "account" | "signedIn">): Pick<
  WorkspaceApi,
  "personalBots" | "personalBotsForAccount"
> {
  return {
    personalBots: createBotsClient(() => assistantsOf(account())),
    personalBotsForAccount: (uid) =>
      createBotsClient(() => {
        const from = signedIn();
        if (from?.uid !== uid) throw new Error("Workspace identity changed.");
        return assistantsOf(from);
      }),
  };
}

function assistantsOf({ uid, client }: CloudAccount): AssistantsAccount {
  const read = async () => keptAssistants(await (await client.cache).metadata(name));
  const change = async (work: (list: PersonalBot[]) => void) => {
    const cache = await client.cache;
    await cache.mutateMetadata<PersonalBot[] | undefined>(name, undefined, (list) => {
      if (list) work(list);
    });
  };
  return {
    uid,
    request: client.request,
    /** It may have been emptied elsewhere while nobody followed it. */
    async restored({ primaryChatId }) {
      const document = readDocument(
        await client.request(sessionPath(primaryChatId)),
        primaryChatId,
      );
      await client.documents.replace(document);
    },
    cache: {
      read: () => read().catch(() => undefined),
      write: async (list) => (await client.cache).putMetadata(name, list),
      upsert: (assistant) =>
        change((list) => {
          const at = list.findIndex(({ id }) => id === assistant.id);
          list.splice(at < 0 ? list.length : at, 1, assistant);
        }),
      remove: (id) =>
        change((list) => {
          const at = list.findIndex((one) => one.id === id);
          if (at >= 0) list.splice(at, 1);
        }),
    },
  };
}
