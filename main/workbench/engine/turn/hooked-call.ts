import type { HookEvent } from "../home/records.ts";
import { isToolCallId } from "./tool-call.ts";

/** A call that the engine is about to make. */
export interface HookedCall {
  event: HookEvent;
  callId: string;
  tool: string;
  /** Fires when nobody waits for the decision any more. */
  signal: AbortSignal;
}

/** Nothing for an event that tells of no such call. */
export function hookedCall(event: HookEvent, signal: AbortSignal): HookedCall | undefined {
  const { callId, tool } = event;
  const isCall = event.event === "PreToolUse" && isToolCallId(callId);
  return isCall && typeof tool === "string" && tool !== ""
    ? { event, callId, tool, signal }
    : undefined;
}
