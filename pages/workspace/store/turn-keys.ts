import type { TurnRecord } from "@zundra/protocol/records/turn";

/**
 * Under which key a turn's row is drawn. It stays when the message that the page showed at once becomes
 * the turn that the main process made of it.
 */
export const turnKeyOf = ({ clientMessageId, id }: Pick<TurnRecord, "clientMessageId" | "id">) =>
  clientMessageId ?? id;
