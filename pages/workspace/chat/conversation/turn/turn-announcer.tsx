import type { TurnRecord } from "@zundra/protocol/records/turn";
import { AnswerAnnouncer } from "../../../content/answer-announcer.tsx";
import { answerTexts, isTurnRunning, turnContentOf } from "./turn-items.ts";

/** Tells the answer of the newest turn. */
export function TurnAnnouncer({ turn, chatId }: { turn: TurnRecord; chatId: string }) {
  const text = answerTexts(turnContentOf(turn, chatId)).join("\n\n");
  return <AnswerAnnouncer id={turn.id} text={text} isRunning={isTurnRunning(turn)} />;
}
