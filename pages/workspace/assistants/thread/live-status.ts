import { isChatActive } from "@zundra/protocol/chat-list";
import type { TurnItem, TurnRecord } from "@zundra/protocol/records/turn";

/** What an assistant does at this moment. */
export interface LiveStatus {
  /** The key of a text. */
  label: string;
  tone: "waiting" | "typing";
}

const at = (label: string, tone: LiveStatus["tone"] = "typing"): LiveStatus => ({
  label: `assistants.im.${label}`,
  tone,
});

const waiting = at("waitingDecision", "waiting");
const typing = at("typing");
const working = at("workingOnRequest");

/** The first whose words occur in what the assistant uses, or in what it says of that, decides. */
const kinds = [
  [/calendar|schedule|event/, at("checkingCalendar")],
  [/search|web|url|browser/, at("searchingWeb")],
  [/workspace|project|file|repo|git/, at("reviewingProjects")],
] as const;

const atWork = new Set(["starting", "inProgress", "in_progress"]);

function workOf(item: TurnItem | undefined): LiveStatus {
  if (!item || item.type === "agentMessage") return typing;
  const words = `${item.tool ?? item.name ?? item.type} ${item.progressNote ?? ""}`.toLowerCase();
  return kinds.find(([pattern]) => pattern.test(words))?.[1] ?? working;
}

interface LiveChat {
  status: string;
  turns: readonly Pick<TurnRecord, "status" | "items">[];
}

/** The same object as long as it does the same. */
export function assistantLiveStatus(chat: LiveChat | null): LiveStatus | undefined {
  if (!chat) return undefined;
  if (chat.status === "waiting") return waiting;
  const turn = chat.turns.at(-1);
  if (!isChatActive(chat) && !atWork.has(turn?.status ?? "")) return undefined;
  return workOf(
    turn?.items.findLast(({ type, status = "" }) => type !== "userMessage" && atWork.has(status)),
  );
}
