import type { Translate } from "@zundra/localization/strings";
import { contentText } from "@zundra/protocol/turn-text";
import { isRecord } from "@zundra/protocol/values";
import { activityState } from "../../content/turn-text.ts";
import { errorMessageText } from "../../facts/errors/error-markers.ts";
import { firstText, parseToolCall, truncateText } from "../../facts/tools/tool-call.ts";
import type { CardItem } from "./card-call.ts";
import { definitionFailure } from "./media-definitions.ts";
import { mediaResultOf } from "./media/media-result.ts";
import { partTexts } from "./result-text.ts";
import { toolFailureText } from "./tool-failures.ts";
import type { ToolError } from "./tool-failures.ts";

/** What says why a call came to nothing; nothing for one that did not fail. */
export function failureOf(item: CardItem): unknown {
  const state = activityState(item);
  const isWrong = state === "failed" || (state === "declined" && Boolean(item.error));
  return isWrong ? (item.error ?? item.result ?? item.contentItems ?? "") : undefined;
}

/** The error that our tool service tells in a result. */
export function toldError(error: unknown): ToolError | undefined {
  if (isRecord(error)) return error;
  return typeof error === "string" && error ? { message: error } : undefined;
}

const longestReason = 300;
/** What programs say to programmers. */
const machineWords = /^[[{<]|Traceback|\n\s+at |\b[A-Z]\w+Error\b/;

/** A reason in somebody's own words; nothing for what no user could read. */
export function readableReason(...reasons: unknown[]): string | undefined {
  const texts = reasons.map((reason) => firstText([errorMessageText(reason)]));
  const text = texts.find((words) => words !== "" && !machineWords.test(words));
  return text && truncateText(text, longestReason);
}

/** Why a call failed: in our words, or in those of its tool where we know no more. */
export function failureReason(item: CardItem, t: Translate): string | undefined {
  const failure = failureOf(item);
  if (failure === undefined) return undefined;
  const own = definitionFailure(item, t);
  if (own !== undefined) return own;
  const media = mediaResultOf(item);
  const error = toldError(media?.error);
  const text = toolFailureText(error ?? failure, t, parseToolCall(item).rawName);
  if (text !== t("feedback.general.body")) return text;
  const answer = isRecord(failure) ? contentText(failure.content) : failure;
  const [said] = partTexts(item.contentItems, ["text", "inputText", "output_text"]);
  return readableReason(error, media?.text, answer, said) ?? text;
}
