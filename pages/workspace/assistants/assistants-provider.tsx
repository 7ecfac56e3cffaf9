import { isBotChatId } from "@zundra/protocol/chat-list";
import type { PersonalBot } from "@zundra/protocol/records/assistants";
import { useCallback, useEffect, useMemo, useState } from "react";
import type { ReactNode } from "react";
import { AssistantFace } from "../kit/assistants/assistant-face.tsx";
import { normaliseAssistant } from "../facts/assistant-words.ts";
import {
  AssistantsContext,
  type AssistantsState,
  usePersonalBotsApi,
  useSignedInUid,
} from "../kit/assistants/assistants-context.ts";
import { assistantAvatarSrc } from "../kit/assistants/portraits.ts";
import { byState } from "../store/assistants/assistants.ts";
import { useWorkspace } from "../store/workspace-context.tsx";
import { warmDutyMemory } from "./duty-memory.ts";
import { SidebarAssistantsProvider } from "./sidebar/sidebar-provider.tsx";
import { AssistantEditor } from "./editor/assistant-editor.tsx";
import { useCustomPhotos } from "./custom-photos.ts";
import { AssistantConversationProvider } from "./thread/conversation-provider.tsx";

type Own = Pick<AssistantsState, "editor" | "editorInitialTab">;

/** Chats change all the time, and assistants hardly ever; the service doesn't say which. In milliseconds. */
const newsPause = 2000;

const untouched: Own = { editor: null, editorInitialTab: "general" };

/** What the user has open here, as long as the account stays. */
function useOwnState(uid: string | undefined) {
  const [own, setOwn] = useState({ uid, ...untouched });
  const change = useCallback(
    (patch: Partial<Own>) =>
      setOwn((before) => ({ ...(before.uid === uid ? before : untouched), uid, ...patch })),
    [uid],
  );
  return { own: own.uid === uid ? own : untouched, change };
}

/** The account's assistants as they are shown: the active ones, then the archived ones. */
function useAssistantLists(uid: string | undefined) {
  const { snapshot } = useWorkspace();
  const { personalBots, personalBotsLoaded, personalBotsUid } = snapshot;
  const isLoaded = uid !== undefined && personalBotsLoaded && personalBotsUid === uid;
  return useMemo(() => {
    const [bots, archivedBots] = byState(isLoaded ? personalBots.map(normaliseAssistant) : []);
    return { bots, archivedBots, loadedUid: isLoaded ? uid : null };
  }, [personalBots, isLoaded, uid]);
}

/** Gives every view the account's assistants. Loaded only where there is a service that keeps them. */
export function AssistantsProvider({ children }: { children: ReactNode }) {
  const { store, snapshot } = useWorkspace();
  const { selected, personalBotsFailed, personalBotsChiefFailed } = snapshot;
  const api = usePersonalBotsApi();
  const uid = useSignedInUid();
  const lists = useAssistantLists(uid);
  const { own, change } = useOwnState(uid);
  const { avatars, setAvatarUrl } = useCustomPhotos({ api, uid, lists });
  const { refreshPersonalBots: refresh, upsert, remove } = store.assistants;

  const { bots, archivedBots } = lists;
  useEffect(() => {
    for (const { id } of bots) void warmDutyMemory(api, uid, id);
  }, [api, uid, bots]);

  useEffect(() => {
    if (!api) return undefined;
    const look = () => void refresh();
    window.addEventListener("focus", look);
    let news: ReturnType<typeof setTimeout> | undefined;
    const lookSoon = () => {
      news ??= setTimeout(() => {
        news = undefined;
        look();
      }, newsPause);
    };
    const unhear = store.api?.chats?.onEvent?.((event) => {
      // An assistant that another device deletes takes its conversation along.
      if (event.type === "chat-deleted" && isBotChatId(event.chatId)) look();
      if (event.type === "workspace-changed") lookSoon();
    });
    return () => {
      clearTimeout(news);
      window.removeEventListener("focus", look);
      unhear?.();
    };
  }, [store, api, refresh]);

  const actions = useMemo(() => {
    const hasLeft = () => store.getSnapshot().identity.user?.uid !== uid;
    return {
      refresh: () => refresh(),
      upsertBotOptimistic: (bot: PersonalBot) => {
        if (!hasLeft()) upsert(bot);
      },
      removeBotOptimistic: (id: string) => {
        if (!hasLeft()) remove(id);
      },
      setAvatarUrl,
      openEditor: (editor: AssistantsState["editor"], tab = untouched.editorInitialTab) => {
        const isKnown = editor !== null && editor !== "new";
        change({ editor, editorInitialTab: isKnown ? tab : "general" });
      },
      openChat: async (chatId: string) => {
        if (!hasLeft()) await store.chats.selectChat(chatId);
      },
    };
  }, [store, uid, refresh, upsert, remove, setAvatarUrl, change]);

  const activeBot = useMemo(() => {
    if (!isBotChatId(selected)) return null;
    return [...bots, ...archivedBots].find((bot) => bot.primaryChatId === selected) ?? null;
  }, [bots, archivedBots, selected]);

  const value = useMemo<AssistantsState>(
    () => ({
      ...lists,
      Face: AssistantFace,
      listFailed: personalBotsFailed,
      chiefFailed: personalBotsChiefFailed,
      avatars,
      activeBot,
      activeAvatar: activeBot && assistantAvatarSrc(activeBot, avatars),
      ...own,
      ...actions,
    }),
    [lists, personalBotsFailed, personalBotsChiefFailed, avatars, activeBot, own, actions],
  );

  const { editor } = own;
  return (
    <AssistantsContext value={value}>
      <SidebarAssistantsProvider>
        <AssistantConversationProvider>{children}</AssistantConversationProvider>
      </SidebarAssistantsProvider>
      {editor && api && uid && (
        <AssistantEditor
          key={editor === "new" ? editor : editor.id}
          target={editor}
          tab={own.editorInitialTab}
        />
      )}
    </AssistantsContext>
  );
}
