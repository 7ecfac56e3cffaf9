import type { TurnRecord } from "@zundra/protocol/records/turn";
import { type ArtifactFind, artifactFinds } from "../../canvas/artifact-finds.ts";
import { pathOfItem } from "../../canvas/artifact-paths.ts";
import type { CanvasItem } from "../../canvas/canvas-item.ts";
import { changedFilesOfChat, htmlPageForResources } from "../../canvas/file-changes.ts";
import { hasEnded } from "../records/turn-news.ts";
import type { OpenChat, WorkspaceSnapshot } from "../snapshot.ts";
import { shownItem } from "./canvas-tabs.ts";

/** The turn that the agent has just finished in the open chat. */
export function finishedTurn(
  { chat }: WorkspaceSnapshot,
  before: WorkspaceSnapshot,
): TurnRecord | undefined {
  if (!chat || chat === before.chat || chat.id !== before.chat?.id) return undefined;
  const turn = chat.turns.at(-1);
  const last = before.chat.turns.at(-1);
  const isNews = last?.id === turn?.id && last !== undefined && !hasEnded(last);
  return isNews && turn?.status === "completed" ? turn : undefined;
}

const previewed = /\.(?:x?html?|pptx|xlsx|docx|pdf|svg|[ct]sv)$/i;
const document = /\.(?:md|markdown)$/i;

/**
 * The one thing that a turn was about, so that it may open by itself: the file that its answer leads to, or else
 * the only one that it made. Nothing when there are several.
 */
export function resultOfTurn(
  snapshot: WorkspaceSnapshot,
  chat: OpenChat,
  turn: TurnRecord,
): CanvasItem | undefined {
  const { id: chatId, cwd, scope } = chat;
  const place = { chatId, turnId: turn.id, cwd, scope };
  const versions = changedFilesOfChat(chat);
  const filesOf = (items: TurnRecord["items"]) =>
    items
      .flatMap((item): readonly ArtifactFind[] => artifactFinds(item, place))
      .map(({ item }) => item)
      .filter((item) => item.filePath && versions.get(pathOfItem(item)) !== null);

  const answer = turn.items.findLast(
    ({ type, phase, text }) => type === "agentMessage" && phase !== "commentary" && text,
  );
  const changed = filesOf(turn.items.filter(({ type }) => type === "fileChange"));
  const linked = distinct(filesOf(answer ? [answer] : []), scope);
  const candidates = linked.length > 0 ? linked : distinct(changed, scope);
  if (candidates.length > 1) return undefined;
  return candidates[0] ?? shownPageOf(snapshot, chat, changed);
}

function distinct(items: readonly CanvasItem[], scope: OpenChat["scope"]): CanvasItem[] {
  const shown = items.filter(
    ({ filePath = "" }) =>
      previewed.test(filePath) || (scope === "scratch" && document.test(filePath)),
  );
  return [...new Map(shown.map((item) => [pathOfItem(item), item])).values()];
}

/** The page that is open, when all that was changed belongs to it. */
function shownPageOf(
  snapshot: WorkspaceSnapshot,
  chat: OpenChat,
  changed: readonly CanvasItem[],
): CanvasItem | undefined {
  const item = shownItem(snapshot);
  if (item?.kind !== "html" || !item.filePath || changed.length === 0) return undefined;
  const page = htmlPageForResources(chat, changed.map(pathOfItem));
  return page === pathOfItem(item) ? item : undefined;
}
