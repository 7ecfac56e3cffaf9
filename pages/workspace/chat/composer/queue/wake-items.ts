import type { ChatAttachment } from "@zundra/protocol/records/attachment";
import type { QueuedMessage } from "@zundra/protocol/records/queue";
import { isRecord, recordsIn } from "@zundra/protocol/values";

/** A message that waits for a device. */
export interface WakeItem {
  id: string;
  status: string;
  text: string;
  displayText?: string;
  attachments: ChatAttachment[];
  error?: string;
  requiresBrowser?: boolean;
  sourceTurnId?: string;
  order?: number;
  /** In milliseconds since 1970. */
  createdAt: number;
}

const isItem = (value: unknown): value is WakeItem =>
  isRecord(value) && typeof value.id === "string" && typeof value.status === "string";

export const readWakeItem = (value: unknown): WakeItem | undefined =>
  isItem(value)
    ? { ...value, text: value.text ?? "", attachments: value.attachments ?? [] }
    : undefined;

export const readWakeQueue = (answer: unknown): WakeItem[] =>
  recordsIn(isRecord(answer) ? answer.items : undefined).flatMap(
    (value) => readWakeItem(value) ?? [],
  );

/** As the list of waiting messages shows it. */
export function queuedMessage(chatId: string, item: WakeItem): QueuedMessage {
  const { id, text, displayText, attachments, status, createdAt } = item;
  const time = new Date(createdAt).toISOString();
  return {
    id,
    chatId,
    text,
    ...(displayText && { displayText }),
    attachments,
    status: status === "queued" ? "queued" : "sending",
    createdAt: time,
    updatedAt: time,
  };
}
