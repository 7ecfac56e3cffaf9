import type { Translate } from "@zundra/localization/strings";
import { isChatActive } from "@zundra/protocol/chat-list";
import type { TurnItem, TurnRecord } from "@zundra/protocol/records/turn";

/** What an assistant does at this moment. */
export interface LiveStatus {
  label: string;
  tone: "idle" | "waiting" | "typing";
}

export const idle: LiveStatus = { label: "", tone: "idle" };

const atWork = new Set(["starting", "inProgress", "in_progress"]);

/** The first whose words occur in what the assistant uses, or in what it says of that, decides. */
const kinds = [
  [/calendar|schedule|event/, "assistants.im.checkingCalendar"],
  [/search|web|url|browser/, "assistants.im.searchingWeb"],
  [/workspace|project|file|repo|git/, "assistants.im.reviewingProjects"],
] as const;

function workKey(item: TurnItem | undefined): string {
  if (!item || item.type === "agentMessage") return "assistants.im.typing";
  const words = `${item.tool ?? item.name ?? item.type} ${item.progressNote ?? ""}`.toLowerCase();
  const [, key] = kinds.find(([pattern]) => pattern.test(words)) ?? [];
  return key ?? "assistants.im.workingOnRequest";
}

interface LiveChat {
  status: string;
  turns: readonly Pick<TurnRecord, "status" | "items">[];
}

export function assistantLiveStatus(chat: LiveChat | null, t: Translate): LiveStatus {
  if (!chat) return idle;
  if (chat.status === "waiting") {
    return { label: t("assistants.im.waitingDecision"), tone: "waiting" };
  }
  const turn = chat.turns.at(-1);
  if (!isChatActive(chat) && !atWork.has(turn?.status ?? "")) return idle;
  const item = turn?.items.findLast(
    ({ type, status = "" }) => type !== "userMessage" && atWork.has(status),
  );
  return { label: t(workKey(item)), tone: "typing" };
}
