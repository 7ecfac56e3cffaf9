import { toolKindOf } from "../../../facts/tools/tool-kinds.ts";
import { isPeerToolName } from "@zundra/protocol/tool-names";
import { isRecord } from "@zundra/protocol/values";
import { parseToolCall, shortToolName } from "../../../facts/tools/tool-call.ts";
import { messageTextOf } from "./turn-items.ts";
import type { ShownItem, TurnContent, TurnStep } from "./turn-items.ts";

/** One entry of the log. Some entries tell of several items. */
export type LogEntry =
  | { kind: "item"; step: TurnStep }
  | { kind: "helpers"; items: readonly ShownItem[] }
  | { kind: "peers"; items: readonly ShownItem[] }
  | { kind: "requestErrors"; items: readonly ShownItem[]; isRecovered: boolean };

/** What a turn shows, one below the other: parts of its log, and what stands on its own. */
export type TurnPiece =
  | { kind: "log"; key: string; entries: readonly LogEntry[]; count: number }
  | { kind: "own"; key: string; step: TurnStep };

/** Puts what the agent did in the order in which it is read. */
export function turnPieces({ steps }: TurnContent, isCompleted: boolean): TurnPiece[] {
  const pieces: TurnPiece[] = [];
  const errors = steps.filter(({ item }) => isRequestError(item));
  const isRecovered = isCompleted && isAnsweredAfter(steps, errors.at(-1));

  const add = (item: ShownItem, entry: LogEntry) => {
    const current = pieces.at(-1);
    if (current?.kind === "log") {
      pieces[pieces.length - 1] = {
        ...current,
        entries: withEntry(current.entries, entry),
        count: current.count + 1,
      };
    } else {
      pieces.push({ kind: "log", key: `steps:${item.id}`, entries: [entry], count: 1 });
    }
  };

  for (const step of steps) {
    const { item } = step;
    if (isMadeImage(item) && isImageItem(item)) continue;
    if (standsAlone(step)) pieces.push({ kind: "own", key: item.id, step });
    else if (!isRequestError(item)) add(item, entryOf(step));
    else if (step === errors[0]) {
      add(item, { kind: "requestErrors", items: errors.map((error) => error.item), isRecovered });
    }
  }
  return pieces;
}

/** Neighbours of one kind are told together. */
function withEntry(entries: readonly LogEntry[], entry: LogEntry): readonly LogEntry[] {
  const last = entries.at(-1);
  const joins =
    (entry.kind === "helpers" && last?.kind === "helpers") ||
    (entry.kind === "peers" && last?.kind === "peers");
  if (!joins) return [...entries, entry];
  return [...entries.slice(0, -1), { ...last, items: [...last.items, ...entry.items] }];
}

function entryOf(step: TurnStep): LogEntry {
  const { item } = step;
  if (isHelper(item)) return { kind: "helpers", items: [item] };
  return isPeerCall(item) ? { kind: "peers", items: [item] } : { kind: "item", step };
}

function standsAlone({ item, isNote }: TurnStep): boolean {
  if (item.type === "agentMessage") return !isNote;
  if (item.type === "assistantAction") return true;
  return item.type === "peerMessage" || isImageItem(item) || isAnsweredQuestion(item);
}

const imageTypes = new Set(["generatedImage", "imageGeneration", "imageView", "localImage"]);

export function imagePathOf({ type, path, imagePath, result }: ShownItem): string | undefined {
  if (!imageTypes.has(type)) return undefined;
  const found = [path, imagePath, isRecord(result) ? result.path : undefined];
  return found.find((text) => typeof text === "string" && text !== "") as string | undefined;
}

/** Pictures that the agent made stand together at the end, those that it looked at in their place. */
const isMadeImage = ({ type }: ShownItem) =>
  type === "generatedImage" || type === "imageGeneration";
const isImageItem = (item: ShownItem) => imagePathOf(item) !== undefined;

/** A helper agent with steps of its own; some agents tell of a command in the same words. */
export const isHelper = ({ type, command, items }: ShownItem): boolean =>
  type === "collaborationAgent" && (typeof command !== "string" || items !== undefined);

const isToolCall = ({ type }: ShownItem) => type === "mcpToolCall" || type === "dynamicToolCall";

export const isPeerCall = (item: ShownItem): boolean =>
  isToolCall(item) && isPeerToolName(shortToolName(parseToolCall(item).rawName));

export const isQuestion = (item: ShownItem): boolean =>
  isToolCall(item) && toolKindOf(parseToolCall(item).rawName) === "question";

function isAnsweredQuestion(item: ShownItem): boolean {
  if (!isQuestion(item) || !Array.isArray(item.questions)) return false;
  return item.questions.some(
    (question) => isRecord(question) && Array.isArray(question.answers) && question.answers.length,
  );
}

const isRequestError = ({ type, name, tool, arguments: given }: ShownItem) =>
  type === "dynamicToolCall" && name === "Antigravity SDK operation" && !tool && !given;

const isAnsweredAfter = (steps: readonly TurnStep[], error: TurnStep | undefined) =>
  error !== undefined &&
  steps
    .slice(steps.indexOf(error) + 1)
    .some(({ item }) => item.type === "agentMessage" && messageTextOf(item) !== "");
