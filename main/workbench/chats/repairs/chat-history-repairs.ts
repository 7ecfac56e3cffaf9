import type { ChatRecord } from "@zundra/protocol/records/chat";
import type { TurnItem, TurnRecord } from "@zundra/protocol/records/turn";
import type { PausingWork } from "@zundra/system/steps";
import { linkGeneratedImages } from "./generated-image-links.ts";
import { rebuildQuestion } from "./sdk-questions.ts";
import {
  type FindTranscript,
  messageStepId,
  nativeStepId,
  readSdkTranscript,
  type SdkTranscript,
  toolStepId,
} from "./sdk-transcripts.ts";

const generalFailure = "Couldn’t complete this request. Please try again.";
const fileMissing = "[zundra:read-missing]";

/**
 * Mends what the SDK transport once saved badly, from the SDK's own transcripts as long as they exist.
 * Tells whether something changed that should be saved.
 */
export function* repairHistoricalSdkItems(root: string, chat: ChatRecord): PausingWork<boolean> {
  const transcripts = new Map<string, SdkTranscript | undefined>();
  const findTranscript: FindTranscript = (sessionId) => {
    if (!transcripts.has(sessionId)) {
      transcripts.set(sessionId, readSdkTranscript(root, chat.id, sessionId));
    }
    return transcripts.get(sessionId);
  };
  let hasQuestions = false;
  for (const turn of chat.turns) {
    yield;
    if (rebuildQuestions(turn, findTranscript)) hasQuestions = true;
    if (turn.transport !== "sdk") continue;
    linkGeneratedImages(root, chat.id, turn, findTranscript);
    for (const item of turn.items) markMissingFile(item, findTranscript);
  }
  return hasQuestions;
}

function rebuildQuestions(turn: TurnRecord, findTranscript: FindTranscript): boolean {
  const items = turn.items.map((item) => {
    const id = item.type === "agentMessage" ? messageStepId(item.id) : undefined;
    const transcript = id && findTranscript(id.sessionId);
    return (transcript && rebuildQuestion(transcript, id)) ?? item;
  });
  const changed = items.some((item, index) => item !== turn.items[index]);
  turn.items = items;
  return changed;
}

function markMissingFile(item: TurnItem, findTranscript: FindTranscript): void {
  const isUnclear =
    item.tool === "view_file" && item.status === "failed" && item.error === generalFailure;
  const id = isUnclear ? nativeStepId(item.id) : undefined;
  const step =
    id &&
    findTranscript(id.sessionId)?.steps.find(
      ({ type, status, step_index }) =>
        type === "VIEW_FILE" && status === "ERROR" && step_index === id.index,
    );
  if (/no such file|file.*(?:does not exist|not found)/i.test(String(step?.error))) {
    item.error = fileMissing;
  }
}

/**
 * Tells progress notes from the answer: a message is a note when the same session went on to use tools.
 * The steps' own order counts, since an early tool can end after a late message has begun.
 */
export function classifySdkProgress(turn: TurnRecord): void {
  if (turn.transport !== "sdk") return;
  const lastTool = new Map<string, number>();
  for (const item of turn.items) {
    const isTool = item.tool && item.tool !== "finish" && !item.internalSkillsDirectory;
    const id = isTool ? toolStepId(item.id) : undefined;
    const session = id?.sessionId.toLowerCase() ?? "";
    if (id) lastTool.set(session, Math.max(id.index, lastTool.get(session) ?? 0));
  }
  for (const item of turn.items) {
    const id = item.type === "agentMessage" && !item.phase ? messageStepId(item.id) : undefined;
    if (id && id.index < (lastTool.get(id.sessionId.toLowerCase()) ?? 0)) item.phase = "commentary";
  }
}
