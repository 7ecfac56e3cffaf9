import type { AssistantDuty, AssistantMemory } from "@zundra/protocol/records/assistants";
import { useCallback, useSyncExternalStore } from "react";
import { isMailBriefingTrigger } from "../facts/assistant-words.ts";
import { useSignedInUid } from "../kit/assistants/assistants-context.ts";
import type { PersonalBotsApi } from "../store/assistants/personal-bots-api.ts";

/** What an assistant does by itself, and what it remembers. */
export interface AssistantDutyMemory {
  duties: readonly AssistantDuty[];
  memories: readonly AssistantMemory[];
  /** When it was read or changed last, in milliseconds. */
  updatedAt: number;
}

type Api = Partial<Pick<PersonalBotsApi, "duties" | "memories">> | undefined;
type Uid = string | undefined;

/** Of all assistants of all accounts that this page has seen. */
const known = new Map<string, AssistantDutyMemory>();
const loading = new Map<string, Promise<AssistantDutyMemory>>();
const listeners = new Map<string, Set<() => void>>();

const keyOf = (uid: Uid, botId: string) => `${uid ?? "local"}:${botId}`;

export const cachedDutyMemory = (uid: Uid, botId: string): AssistantDutyMemory | undefined =>
  known.get(keyOf(uid, botId));

export function storeDutyMemory(
  uid: Uid,
  botId: string,
  lists: Pick<AssistantDutyMemory, "duties" | "memories">,
): AssistantDutyMemory {
  const key = keyOf(uid, botId);
  const record = { ...lists, updatedAt: Date.now() };
  known.set(key, record);
  for (const listener of listeners.get(key) ?? []) listener();
  return record;
}

export function subscribeDutyMemory(uid: Uid, botId: string, listener: () => void): () => void {
  const key = keyOf(uid, botId);
  const own = listeners.get(key) ?? new Set();
  listeners.set(key, own.add(listener));
  return () => {
    own.delete(listener);
    if (own.size === 0 && listeners.get(key) === own) listeners.delete(key);
  };
}

/** Reads both lists. With `force` also while they are being read, since something has changed. */
export function loadAssistantCounts(
  api: Api,
  uid: Uid,
  botId: string,
  { force = false } = {},
): Promise<AssistantDutyMemory> {
  const key = keyOf(uid, botId);
  const underWay = loading.get(key);
  if (underWay && !force) return underWay;
  const load = async () => {
    const [duties = [], memories = []] = await Promise.all([
      api?.duties?.(botId),
      api?.memories?.(botId),
    ]);
    const lists = { duties: duties.filter((duty) => !isMailBriefingTrigger(duty)), memories };
    return storeDutyMemory(uid, botId, lists);
  };
  const asked = load().finally(() => {
    if (loading.get(key) === asked) loading.delete(key);
  });
  loading.set(key, asked);
  return asked;
}

/** Reads them for later, unless that was done within `maximumAge` milliseconds. */
export async function warmDutyMemory(
  api: Api,
  uid: Uid,
  botId: string,
  maximumAge = 60_000,
): Promise<void> {
  const { updatedAt } = cachedDutyMemory(uid, botId) ?? {};
  if (updatedAt !== undefined && Date.now() - updatedAt < maximumAge) return;
  await loadAssistantCounts(api, uid, botId).catch(() => undefined);
}

/** How many there are; nothing until that is known. */
export function dutyMemoryCounts(uid: Uid, botId: string) {
  const record = cachedDutyMemory(uid, botId);
  return record && { duties: record.duties.length, memories: record.memories.length };
}

/** The newest that any view of the page has read or changed. */
export function useDutyMemory(botId: string): AssistantDutyMemory | undefined {
  const uid = useSignedInUid();
  const subscribe = useCallback(
    (listener: () => void) => subscribeDutyMemory(uid, botId, listener),
    [uid, botId],
  );
  return useSyncExternalStore(subscribe, () => cachedDutyMemory(uid, botId));
}
