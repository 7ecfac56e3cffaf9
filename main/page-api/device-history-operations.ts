import type { IdentityUser } from "@zundra/protocol/records/identity";
import { isRecord, textOf } from "@zundra/protocol/values";
import type { Dialogs } from "@zundra/shell/desktop-shell";
import { sha256 } from "@zundra/system/sha256";
import type { AccountToken } from "../cloud/account-token.ts";
import { visibleDeviceHistory } from "../cloud/device-history.ts";
import type { ForwardWorkspaceRequest } from "../cloud/forward-request.ts";
import type { ChatStore } from "../workbench/chats/chat-store.ts";
import type { PageCaller } from "./guard.ts";
import type { HandlersOf } from "./handlers.ts";

export interface DeviceHistoryOptions {
  store: Pick<ChatStore, "open" | "summaries">;
  dialogs: Pick<Dialogs, "showMessage">;
  /** Who is signed in. */
  user: () => IdentityUser | undefined;
  uploadIdentity: (uid: string) => AccountToken;
  forward: ForwardWorkspaceRequest;
}

/** Copies chats that are on this device alone into the account's workspace. The user is asked each time. */
export function deviceHistoryOperations(
  options: DeviceHistoryOptions,
): HandlersOf<"deviceHistory"> {
  const { store, dialogs, user, uploadIdentity, forward } = options;

  async function agrees(
    { window }: PageCaller,
    question: { title: string; message: string; detail?: string; yes: string },
  ): Promise<boolean> {
    const { yes, ...texts } = question;
    const button = await dialogs.showMessage(window.window, {
      type: "question",
      ...texts,
      buttons: ["Cancel", yes],
      defaultButton: 0,
      cancelButton: 0,
    });
    return button === 1;
  }

  return {
    async "zundra:device-history"(page) {
      const uid = user()?.uid;
      if (uid === undefined) return [];
      const isWanted = await agrees(page, {
        title: "Device chat history",
        message: "Show chats saved by earlier Zundra versions on this device?",
        yes: "Show chats",
      });
      if (!isWanted || user()?.uid !== uid) return [];
      return store
        .summaries(true)
        .filter(({ status }) => status !== "running" && status !== "waiting")
        .map(({ id, title, updatedAt }) => ({ id, title, updatedAt }));
    },
    async "zundra:import-device-chat"(page, id) {
      const asking = user();
      if (!asking) throw new Error("Sign in to copy a conversation.");
      const history = visibleDeviceHistory(await store.open(id));
      const digest = sha256(JSON.stringify(history));
      const isWanted = await agrees(page, {
        title: "Copy a device conversation",
        message: `Copy the visible user and assistant messages in “${history.title}” to your Zundra workspace?`,
        detail: asking.email || asking.displayName,
        yes: "Copy conversation",
      });
      if (!isWanted) return null;
      const now = sha256(JSON.stringify(visibleDeviceHistory(await store.open(id))));
      if (user()?.uid !== asking.uid || now !== digest) {
        throw new Error("The conversation or account changed.");
      }
      const token = await uploadIdentity(asking.uid)();
      const answer = await forward(token, "/v1/workspace/import-history", "POST", history);
      const copied = isRecord(answer.data) ? textOf(answer.data.id) : "";
      if (answer.status !== 200 || !copied || user()?.uid !== asking.uid) {
        throw new Error("The conversation could not be copied.");
      }
      return copied;
    },
  };
}
