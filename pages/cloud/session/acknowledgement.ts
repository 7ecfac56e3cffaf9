import { sessionDocument, type SessionDocument } from "@zundra/protocol/session";
import { readAnswer } from "../read-answer.ts";

export const sessionPath = (chatId: string) => `/v1/sessions/${encodeURIComponent(chatId)}`;

/** A chat out of an answer of the service. */
export function readDocument(
  answer: unknown,
  chatId: string,
  complaint = "Wrong workspace session",
): SessionDocument {
  const document = readAnswer(sessionDocument, answer);
  if (document.chat.id !== chatId) throw new Error(complaint);
  return document;
}

export const hasMessage = ({ turns }: SessionDocument, clientMessageId: string) =>
  turns.some((turn) => turn.clientMessageId === clientMessageId);

/** The chat after a change, which must hold the message if it was one. */
export function readAcknowledgement(
  answer: unknown,
  chatId: string,
  clientMessageId?: string,
): SessionDocument {
  const document = readDocument(answer, chatId, "Wrong workspace acknowledgement");
  if (clientMessageId !== undefined && !hasMessage(document, clientMessageId)) {
    throw new Error("Missing workspace submission acknowledgement");
  }
  return document;
}
