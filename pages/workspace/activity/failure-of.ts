import { isRecord } from "@zundra/protocol/values";
import { activityState } from "../transcript/turn-text.ts";
import type { CardItem } from "./card-call.ts";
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
