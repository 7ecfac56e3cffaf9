import { lastAgentText, type MessagePreview } from "@zundra/protocol/previews";
import type { PersonalBot } from "@zundra/protocol/records/assistants";
import type { TurnItem, TurnRecord } from "@zundra/protocol/records/turn";
import { assistantSummary } from "../../facts/assistant-words.ts";
import type { IconName } from "../../kit/icons/icon.tsx";
import { hasEnded } from "../../store/records/turn-news.ts";
import type { ChatRow } from "../../store/snapshot.ts";

/** The line below an assistant's name. */
export interface PreviewLine {
  /** A key of the texts, or what somebody wrote. */
  text: { key: string } | { said: string };
  icon?: IconName;
  tone?: "typing" | "waiting" | "failed";
}

const previews = new WeakMap<object, MessagePreview | undefined>();

/** An answer that is being written changes with each word, and is shown when it is there. */
function messageOf(turn: TurnRecord): MessagePreview | undefined {
  const question = turn.items.find(({ type }) => type === "userMessage");
  const told = hasEnded(turn) ? turn : question;
  if (!told) return undefined;
  if (!previews.has(told)) {
    const items = told === turn ? turn.items : [told as TurnItem];
    previews.set(told, lastAgentText([{ ...turn, items }]));
  }
  return previews.get(told);
}

/** What was said last, as far as the conversation has been read; the same object as long as nothing else was. */
export function lastMessage(turns: readonly TurnRecord[] = []): MessagePreview | undefined {
  for (let at = turns.length - 1; at >= 0; at -= 1) {
    const turn = turns[at];
    const message = turn && messageOf(turn);
    if (message) return message;
  }
  return undefined;
}

const states: Partial<Record<ChatRow["status"], PreviewLine>> = {
  running: { text: { key: "assistants.im.typing" }, tone: "typing" },
  waiting: { text: { key: "assistants.im.waitingDecision" }, tone: "waiting" },
  error: { text: { key: "assistants.im.sendFailed" }, tone: "failed" },
};

export function previewLine(
  bot: Pick<PersonalBot, "soulMarkdown" | "roleKind">,
  status: ChatRow["status"] | undefined,
  message: MessagePreview | undefined,
): PreviewLine | undefined {
  const state = status && states[status];
  if (state) return state;
  if (message) {
    const { kind, role, text } = message;
    const sent = message.status === "starting" ? "clock" : "checkDouble";
    const icon = kind === "text" ? (role === "user" ? sent : undefined) : kind;
    const said = text ? { said: text } : { key: "assistants.im.searchFilterMedia" };
    return { text: said, ...(icon && { icon }) };
  }
  const summary = assistantSummary(bot.soulMarkdown);
  if (summary) return { text: { said: summary } };
  return bot.roleKind === "chief-of-staff"
    ? { text: { key: "assistants.defaultSubtitle" } }
    : undefined;
}
