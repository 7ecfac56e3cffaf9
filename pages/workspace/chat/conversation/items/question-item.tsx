import { activityState } from "../../../content/turn-text.ts";
import {
  QuestionActivityCard,
  QuestionAnswerList,
} from "../../activity/questions/question-cards.tsx";
import { questionResultOf } from "../../activity/questions/question-entries.ts";
import type { ItemProps } from "./item-props.ts";

/** What the agent asked the user. */
export function QuestionItem({ item, inLog }: ItemProps) {
  const entries = questionResultOf(item);
  const status = activityState(item);
  const isAnswered = entries.some(({ answers }) => answers.length > 0);
  if (!inLog && isAnswered && (status === "done" || status === "running")) {
    return <QuestionAnswerList id={item.id} entries={entries} />;
  }
  return <QuestionActivityCard id={item.id} entries={entries} status={status} />;
}
