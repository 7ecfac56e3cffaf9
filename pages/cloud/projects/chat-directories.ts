import { forUser } from "@zundra/protocol/user-error";
import type { WorkspaceApi } from "../../workspace/store/workspace-api.ts";
import type { FacadeContext } from "../facade-context.ts";
import { mountOfChat } from "./mount-of-chat.ts";

/** Further folders of this computer that a chat may use, where this computer works on its turns. */
export function chatDirectoriesGroup(
  context: FacadeContext,
): Pick<WorkspaceApi, "chatDirectories"> {
  const { host, account, present } = context;
  const { add, remove } = host.chatDirectories ?? {};
  const localState = host.workspaceCloud?.localState;
  if (!add || !remove || !localState) return {};

  const isHere = async (chatId: string) => {
    const mount = await mountOfChat(context, chatId);
    const { chat } = await account().client.documents.get(chatId);
    return mount !== undefined && chat.storageMode === "local";
  };
  const shown = async (chatId: string, directories: string[] = []) => {
    const chat = await present(await account().client.documents.get(chatId));
    return { ...chat, additionalDirectories: directories };
  };

  return {
    chatDirectories: {
      async add(chatId, folder) {
        const from = account();
        if (!(await isHere(chatId))) {
          throw forUser("Connect the local project device to add a working folder.");
        }
        await from.client.outbox.ensureCreated(chatId);
        from.ensureCurrent();
        const answer = await add(chatId, folder);
        const known =
          "additionalDirectories" in answer ? answer : await localState(from.uid, chatId);
        from.ensureCurrent();
        return shown(chatId, known?.additionalDirectories);
      },
      async remove(chatId, folder) {
        if (!(await isHere(chatId))) {
          throw forUser("Connect the local project device to remove a working folder.");
        }
        return shown(chatId, (await remove(chatId, folder)).additionalDirectories);
      },
    },
  };
}
