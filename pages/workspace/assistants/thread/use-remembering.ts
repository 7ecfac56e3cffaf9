import { useCallback, useEffect, useMemo, useRef, useState } from "react";
import {
  useActiveAssistant,
  useAssistants,
  usePersonalBotsApi,
  useSignedInUid,
} from "../../kit/assistants/assistants-context.ts";
import { useTranslation } from "../../store/language.tsx";
import { useWorkspace } from "../../store/workspace-context.tsx";
import { loadAssistantCounts, useDutyMemory } from "../duty-memory.ts";
import { inOneLine } from "./messages/message-texts.ts";

const longest = { summary: 1000, details: 4000 };
/** How long a message shows that it was just saved, in milliseconds. */
const justTime = 1500;

export interface Remembering {
  /** The details of a run have nobody who could. */
  canRemember: boolean;
  /** Turns of which something is in the assistant's memory, or on its way there. */
  rememberedTurnIds: ReadonlySet<string>;
  justRememberedTurnId: string | undefined;
  rememberText: (turnId: string, text: string, options?: { isSelection?: boolean }) => void;
  dutiesCount: number;
  memoryCount: number;
}

interface Saving {
  botId: string | undefined;
  turnIds: ReadonlySet<string>;
  just?: string | undefined;
}

const nothing: ReadonlySet<string> = new Set();

function without({ just, ...now }: Saving, turnId: string, isKept: boolean): Saving {
  const turnIds = new Set([...now.turnIds].filter((id) => id !== turnId));
  return { ...now, turnIds, ...((isKept || just !== turnId) && { just }) };
}

/** What the assistant keeps of its conversation. */
export function useRemembering(): Remembering {
  const { store } = useWorkspace();
  const { t } = useTranslation();
  const api = usePersonalBotsApi();
  const uid = useSignedInUid();
  const { openEditor } = useAssistants();
  const bot = useActiveAssistant()?.bot;
  const botId = bot?.id;
  const record = useDutyMemory(botId ?? "");
  const [held, hold] = useState<Saving>({ botId, turnIds: nothing });
  const saving: Saving = held.botId === botId ? held : { botId, turnIds: nothing };
  const timer = useRef<ReturnType<typeof setTimeout>>(undefined);
  useEffect(() => () => clearTimeout(timer.current), []);

  useEffect(() => {
    if (api && botId) loadAssistantCounts(api, uid, botId).catch(() => undefined);
  }, [api, uid, botId]);

  const rememberedTurnIds = useMemo(() => {
    const kept = record?.memories.flatMap(({ sourceTurnId = [] }) => sourceTurnId) ?? [];
    return new Set([...kept, ...saving.turnIds]);
  }, [record, saving.turnIds]);

  const save = useCallback(
    async (turnId: string, text: string) => {
      const { setNotice } = store.notices;
      const chatId = store.getSnapshot().selected;
      if (!botId || !chatId) return;
      if (!api?.saveMemory) {
        setNotice(t("assistants.im.rememberFailed"), true);
        return;
      }
      hold((before) => ({
        botId,
        turnIds: new Set([...(before.botId === botId ? before.turnIds : nothing), turnId]),
        just: turnId,
      }));
      clearTimeout(timer.current);
      timer.current = setTimeout(() => hold(({ just: _just, ...now }) => now), justTime);
      setNotice(t("assistants.im.remembered"), false, undefined, "success");
      const outcome = await api
        .saveMemory(botId, {
          kind: "fact",
          summary: text.slice(0, longest.summary),
          details: text.length > longest.summary ? text.slice(0, longest.details) : "",
          importance: 4,
          sourceChatId: chatId,
          sourceTurnId: turnId,
          distill: true,
        })
        .catch(() => undefined);
      const isKept = outcome !== undefined && (outcome.added > 0 || outcome.skipped === 0);
      // From then on the memory itself tells it.
      if (isKept)
        await loadAssistantCounts(api, uid, botId, { force: true }).catch(() => undefined);
      else
        setNotice(t(`assistants.im.${outcome ? "nothingToRemember" : "rememberFailed"}`), !outcome);
      hold((now) => (now.botId === botId ? without(now, turnId, isKept) : now));
    },
    [store, t, api, uid, botId],
  );

  const rememberText = useCallback<Remembering["rememberText"]>(
    (turnId, given, { isSelection = false } = {}) => {
      const text = inOneLine(given);
      if (!text || !bot) return;
      if (!isSelection && rememberedTurnIds.has(turnId)) openEditor(bot, "memory");
      else void save(turnId, text);
    },
    [bot, rememberedTurnIds, openEditor, save],
  );

  const canRemember = botId !== undefined;
  const dutiesCount = record?.duties.length ?? 0;
  const memoryCount = (record?.memories.length ?? 0) + saving.turnIds.size;
  const { just: justRememberedTurnId } = saving;
  return useMemo(
    () => ({
      canRemember,
      rememberedTurnIds,
      justRememberedTurnId,
      rememberText,
      dutiesCount,
      memoryCount,
    }),
    [canRemember, rememberedTurnIds, justRememberedTurnId, rememberText, dutiesCount, memoryCount],
  );
}
