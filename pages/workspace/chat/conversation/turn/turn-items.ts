import { settleItemStatuses } from "@zundra/protocol/item-status";
import { markInternalToolOutput } from "@zundra/protocol/native-search-results";
import { pathBaseName } from "@zundra/protocol/paths";
import { withProgressNote } from "@zundra/protocol/progress-notes";
import type { TurnItem, TurnRecord } from "@zundra/protocol/records/turn";
import { activityText } from "@zundra/protocol/turn-text";
import { isRecord } from "@zundra/protocol/values";
import { isHiddenItem } from "../../../content/turn-text.ts";
import { isInArtifactStore } from "../../../facts/artifacts/artifact-paths.ts";
import { parseToolCall, shortToolName } from "../../../facts/tools/tool-call.ts";

/** An item as the transcript shows it. */
export interface ShownItem extends TurnItem {
  /** The agent looked at what one of its own steps gave out. */
  internalToolOutput?: unknown;

  // What some agents say in fields of their own
  steps?: unknown;
  review?: unknown;
  message?: unknown;
  contentItems?: unknown;
  imagePath?: unknown;
  sentAt?: unknown;

  /** Whose prepared action it is, and which. */
  botId?: unknown;
  actionId?: unknown;
}

/** A turn, taken apart into what the user said and what the agent did. */
export interface TurnContent {
  userMessages: readonly ShownItem[];
  steps: readonly TurnStep[];
  /** The agent has answered something. */
  hasAnswer: boolean;
}

export interface TurnStep {
  item: ShownItem;
  /** A message that is no answer, but a note on the way. */
  isNote: boolean;
  /** The agent went on after it. */
  hasLaterStep: boolean;
}

export const isTurnRunning = ({ status }: Pick<TurnRecord, "status">): boolean =>
  status === "inProgress" || status === "starting" || status === "reconnecting";

const texts = new WeakMap<TurnItem, string>();

/** The text of a message, found once for each state of it. */
export function messageTextOf(item: TurnItem): string {
  const known = texts.get(item);
  if (known !== undefined) return known;
  const text = activityText(item);
  texts.set(item, text);
  return text;
}

/** What an agent thought, as far as it tells. */
export function summaryTextOf({ summary }: { summary?: unknown }): string {
  const parts = [summary].flat().map((part) => (isRecord(part) ? part.text : part));
  return parts
    .filter((part) => typeof part === "string")
    .join("\n\n")
    .trim();
}

const contents = new WeakMap<TurnRecord, { chatId: string; content: TurnContent }>();

/** The same as long as the turn is. */
export function turnContentOf(turn: TurnRecord, chatId: string): TurnContent {
  const known = contents.get(turn);
  if (known?.chatId === chatId) return known.content;
  const content = readTurn(turn, chatId);
  contents.set(turn, { chatId, content });
  return content;
}

function readTurn(turn: TurnRecord, chatId: string): TurnContent {
  const settled = turn.items.map((item) =>
    markInternalToolOutput(
      settleItemStatuses(withProgressNote(item, turn.transport), shownStatus(turn)),
      chatId,
    ),
  );
  const isCopy = artifactCopies(settled);
  const items = settled.filter(
    (item) => item.type !== "userMessage" && !isSilent(item, turn) && !isCopy(item),
  );
  const steps = stepsOf(items, turn);
  return {
    userMessages: turn.items.filter(({ type }) => type === "userMessage"),
    steps,
    hasAnswer: steps.some(
      ({ item, isNote }) => item.type === "agentMessage" && !isNote && messageTextOf(item) !== "",
    ),
  };
}

/** What the agent answered, message by message. */
export const answerTexts = ({ steps }: TurnContent): string[] =>
  steps
    .filter(({ item, isNote }) => item.type === "agentMessage" && !isNote)
    .map(({ item }) => messageTextOf(item));

/** An older word for a turn that goes on. */
const shownStatus = ({ status }: TurnRecord) => (status === "reconnecting" ? "inProgress" : status);

/** Says nothing, or what is said elsewhere. */
function isSilent(item: TurnItem, { error }: TurnRecord): boolean {
  if (isHiddenItem(item)) return true;
  if (item.type === "reasoning") return summaryTextOf(item) === "";
  if (item.type !== "agentMessage") return false;
  const text = messageTextOf(item);
  return text === "" ? item.phase === "commentary" : text === error?.trim();
}

function stepsOf(items: readonly ShownItem[], { transport }: TurnRecord): TurnStep[] {
  const last = items.findLastIndex(
    (item) =>
      item.type !== "agentError" && (item.type !== "agentMessage" || messageTextOf(item) !== ""),
  );
  const hasImageSearch = items.some(isImageSearch);
  const lastTool = items.findLastIndex(({ type }) => toolTypes.has(type));
  const isNote = ({ type, phase }: ShownItem, index: number) => {
    if (type !== "agentMessage") return false;
    if (phase === "commentary") return hasImageSearch || transport === "sdk" || index < last;
    return !phase && hasImageSearch && transport !== "sdk" && index < lastTool;
  };
  return items.map((item, index) => ({
    item,
    isNote: isNote(item, index),
    hasLaterStep: index < last,
  }));
}

const toolTypes = new Set(["mcpToolCall", "dynamicToolCall", "webSearch"]);

const isImageSearch = (item: ShownItem) =>
  toolTypes.has(item.type) && shortToolName(parseToolCall(item).rawName) === "search_images";

/**
 * Agents put copies of what they made where the program keeps artifacts. Such a copy is a change of a
 * file, too, but no news for the user.
 */
function artifactCopies(items: readonly TurnItem[]): (item: TurnItem) => boolean {
  const counted = items.filter(
    ({ type, status }) => type === "fileChange" && status !== "failed" && status !== "declined",
  );
  const seen = new Set(
    counted
      .flatMap(changedPaths)
      .filter((path) => !isInArtifactStore(path))
      .map(nameOf),
  );
  return (item) => {
    const paths = item.type === "fileChange" ? changedPaths(item) : [];
    const artifacts = paths.filter(isInArtifactStore).map(nameOf);
    const isOnlyCopies = artifacts.length > 0 && artifacts.length === paths.length;
    if (isOnlyCopies && artifacts.every((name) => seen.has(name))) return true;
    for (const name of artifacts) seen.add(name);
    return false;
  };
}

const changedPaths = ({ changes = [] }: TurnItem) =>
  changes.map(({ path }) => path).filter((path) => typeof path === "string");

const nameOf = (path: string) => pathBaseName(path).toLowerCase();
