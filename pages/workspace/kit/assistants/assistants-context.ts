import type { PersonalBot } from "@zundra/protocol/records/assistants";
import { type ComponentType, createContext, useContext, useMemo } from "react";
import type { PersonalBotsApi } from "../../store/assistants/personal-bots-api.ts";
import { personalBotsOf } from "../../store/assistants/assistants.ts";
import { useWorkspace, useWorkspaceValue } from "../../store/workspace-context.tsx";
import { assistantSummary } from "../../facts/assistant-words.ts";

export type EditorTab = "general" | "instructions" | "automations" | "memory";

export interface AssistantsState {
  /** The active ones. */
  bots: readonly PersonalBot[];
  archivedBots: readonly PersonalBot[];
  /** Whose they are; null until they are there. */
  loadedUid: string | null;
  listFailed: boolean;
  /** Nobody is active, and the chief of staff couldn't be brought back. */
  chiefFailed: boolean;
  /** The user's own photos, as addresses, by the assistant's id. */
  avatars: Readonly<Record<string, string>>;
  /** Draws one of them. It comes with the assistants, so that nobody loads it without them. */
  Face?: ComponentType<{ bot: PersonalBot; size: number }>;
  /** Whose conversation is shown. */
  activeBot: PersonalBot | null;
  activeAvatar: string | null;
  editor: PersonalBot | "new" | null;
  editorInitialTab: EditorTab;
  openEditor: (target: PersonalBot | "new" | null, tab?: EditorTab) => void;
  /** Never rejects. */
  refresh: () => Promise<void>;
  upsertBotOptimistic: (bot: PersonalBot) => void;
  removeBotOptimistic: (id: string) => void;
  /** "" forgets the photo. */
  setAvatarUrl: (id: string, address: string) => void;
  openChat: (chatId: string) => Promise<void>;
}

const nothing = () => undefined;

const nobody: AssistantsState = {
  bots: [],
  archivedBots: [],
  loadedUid: null,
  listFailed: false,
  chiefFailed: false,
  avatars: {},
  activeBot: null,
  activeAvatar: null,
  editor: null,
  editorInitialTab: "general",
  openEditor: nothing,
  refresh: async () => undefined,
  upsertBotOptimistic: nothing,
  removeBotOptimistic: nothing,
  setAvatarUrl: nothing,
  openChat: async () => undefined,
};

export const AssistantsContext = createContext(nobody);

/** The account's assistants; where there are none, an empty list that nothing changes. */
export const useAssistants = (): AssistantsState => useContext(AssistantsContext);

export interface ActiveAssistant {
  bot: PersonalBot;
  /** Address of the picture. */
  avatar: string | null;
  /** What it does, in one line. */
  summary: string;
}

/** Whose conversation is shown, if it is an assistant's. */
export function useActiveAssistant(): ActiveAssistant | null {
  const { activeBot: bot, activeAvatar: avatar } = useAssistants();
  return useMemo(
    () => bot && { bot, avatar, summary: assistantSummary(bot.soulMarkdown) },
    [bot, avatar],
  );
}

/** Whom one can mention in the conversation with an assistant; nothing in all others. */
export function useMates(): readonly PersonalBot[] | undefined {
  const { bots, activeBot } = useAssistants();
  return useMemo(
    () => (activeBot ? bots.filter(({ id }) => id !== activeBot.id) : undefined),
    [bots, activeBot],
  );
}

/** Of the account that is signed in; nothing without a service. */
export function usePersonalBotsApi(): Partial<PersonalBotsApi> | undefined {
  const { store } = useWorkspace();
  const uid = useSignedInUid();
  return useMemo(() => (uid ? personalBotsOf(store.api, uid) : undefined), [store, uid]);
}

export const useSignedInUid = (): string | undefined =>
  useWorkspaceValue(({ identity }) =>
    identity.status === "signed-in" ? identity.user?.uid : undefined,
  );
