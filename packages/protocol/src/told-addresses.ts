import type { ChatRecord } from "./records/chat.ts";
import type { TurnItem } from "./records/turn.ts";
import { isRecord } from "./values.ts";

/**
 * An address can carry data away, so a page that an agent read could have it load one. A picture
 * from the web loads by itself only if nobody but the user or a tool has made up its address.
 */

function holds(value: unknown, address: string): boolean {
  if (typeof value === "string") return value.includes(address);
  if (Array.isArray(value)) return value.some((each) => holds(each, address));
  return isRecord(value) && Object.values(value).some((each) => holds(each, address));
}

const tells = (item: TurnItem, address: string): boolean => {
  const { type, text, content, result, mediaResult, results, aggregatedOutput } = item;
  if (type === "userMessage") return holds([text, content], address);
  if (type === "agentMessage" || type === "reasoning") return false;
  const isTold = holds([result, mediaResult, results, aggregatedOutput], address);
  return isTold || (item.items ?? []).some((inner) => tells(inner, address));
};

export const isToldAddress = (chat: ChatRecord | null, address: string): boolean =>
  chat?.turns?.some((turn) => turn.items.some((item) => tells(item, address))) ?? false;
