import { readdirSync, realpathSync } from "node:fs";
import { join } from "node:path";
import type { TurnItem } from "@zundra/protocol/records/turn";
import { isRecord } from "@zundra/protocol/values";
import { readCheckedFile } from "@zundra/system/read-file";
import { zundraRuntimeHome } from "../../../files/runtime-paths.ts";

const maximumBytes = 256 * 1024 * 1024;

/** One line of a transcript. Its fields are the SDK's, so nothing is known of their values. */
export interface SdkStep {
  type?: unknown;
  status?: unknown;
  step_index?: unknown;
  source?: unknown;
  error?: unknown;
  content?: unknown;
  tool_calls?: unknown;
  media?: unknown;
}

export interface SdkTranscript {
  /** The session's folder. */
  folder: string;
  steps: SdkStep[];
}

export type FindTranscript = (sessionId: string) => SdkTranscript | undefined;

/** Session and place of the step that an item was made from. */
export interface StepId {
  sessionId: string;
  index: number;
}

const id36 = "([0-9a-f-]{36})";
const messageStep = new RegExp(`^agentMessage:${id36}:(\\d+)$`, "i");
const toolStep = new RegExp(`^${id36}:(\\d+)(?::tool:\\d+)?$`, "i");
const nativeStep = new RegExp(`^${id36}:(\\d+)$`, "i");

const stepIdOf = (pattern: RegExp) => (itemId: string) => {
  const [, sessionId, index] = pattern.exec(itemId) ?? [];
  return sessionId ? { sessionId, index: Number(index) } : undefined;
};
export const messageStepId: (itemId: string) => StepId | undefined = stepIdOf(messageStep);
export const toolStepId: (itemId: string) => StepId | undefined = stepIdOf(toolStep);
export const nativeStepId: (itemId: string) => StepId | undefined = stepIdOf(nativeStep);

/** Whether no link leads to the path or lies on the way. */
export function isRealPath(path: string): boolean {
  return realpathSync(path) === path;
}

/** What the SDK itself recorded of a chat's session, if it is still there. */
export function readSdkTranscript(
  root: string,
  chatId: string,
  sessionId: string,
): SdkTranscript | undefined {
  try {
    const sessions = join(zundraRuntimeHome(realpathSync(root)), "sdk");
    if (!isRealPath(sessions)) return undefined;
    for (const profile of readdirSync(sessions, { withFileTypes: true })) {
      if (!profile.isDirectory()) continue;
      const folder = join(sessions, profile.name, chatId, "app-data", "brain", sessionId);
      const steps = readSteps(join(folder, ".system_generated", "logs", "transcript.jsonl"));
      if (steps.length > 0) return { folder, steps };
    }
  } catch {
    // The chat is shown as it was saved.
  }
  return undefined;
}

function readSteps(path: string): SdkStep[] {
  try {
    if (!isRealPath(path)) return [];
    return readCheckedFile(path, { maximumBytes }).bytes.toString().split("\n").flatMap(parseStep);
  } catch {
    return [];
  }
}

function parseStep(line: string): SdkStep[] {
  try {
    const step: unknown = JSON.parse(line);
    return isRecord(step) ? [step] : [];
  } catch {
    // Blank, or the SDK stopped in the middle of a line.
    return [];
  }
}

/** Whether the call ended without any kind of failure. */
export function succeeded(item: TurnItem): boolean {
  const reportsError = isRecord(item.result) && item.result.isError === true;
  return item.status === "completed" && !item.error && !reportsError;
}
