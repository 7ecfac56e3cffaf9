import { isChatActive } from "@zundra/protocol/chat-list";
import type { SessionDocument, SessionSummary } from "@zundra/protocol/session";
import type { CachedSummary } from "./cached-summary.ts";

/** The title of a chat until its first turn names it. */
export const untitled = "New chat";

const hasTitle = ({ title }: SessionSummary) => title !== untitled;

/** A list that was read late must not take back what is known of a chat by now. */
const isNews = (known: SessionSummary, listed: SessionSummary) =>
  known.updatedAt <= listed.updatedAt || (!hasTitle(known) && hasTitle(listed));

/** A chat's line of the cached list, after the service has listed it; the known one if it is newer. */
export function mergeSummary(
  known: CachedSummary | undefined,
  listed: SessionSummary,
): CachedSummary {
  if (!known) return listed;
  if (!isNews(known, listed)) return known;
  const hasMoreTurns = known.turnCount > listed.turnCount;
  const isStillAtWork = isChatActive(known) && listed.status === "idle" && hasMoreTurns;
  const keepsTitle = hasTitle(known) && !hasTitle(listed) && hasMoreTurns;
  const isSameTurn =
    known.turnCount === listed.turnCount && isChatActive(known) === isChatActive(listed);
  const { lastTurnActivityAt } = known;
  return {
    ...listed,
    ...(isStillAtWork && { status: known.status, turnCount: known.turnCount }),
    ...(keepsTitle && { title: known.title }),
    ...((isStillAtWork || isSameTurn) && lastTurnActivityAt && { lastTurnActivityAt }),
  };
}

/** The chat of a stored document, after the service has listed it; the same one if nothing is new. */
export function mergeHeldChat(
  { chat, turns }: SessionDocument,
  listed: SessionSummary,
): SessionSummary {
  if (!isNews(chat, listed)) return chat;
  const hasMoreTurns = turns.length > listed.turnCount;
  const keepsTitle = hasTitle(chat) && !hasTitle(listed) && hasMoreTurns;
  const isStillAtWork = isChatActive(chat) && listed.status === "idle" && hasMoreTurns;
  const next: SessionSummary = {
    ...listed,
    ...(keepsTitle && { title: chat.title }),
    ...(isStillAtWork && { status: chat.status }),
    turnCount: Math.max(listed.turnCount, turns.length),
    updatedAt: chat.updatedAt > listed.updatedAt ? chat.updatedAt : listed.updatedAt,
  };
  return isSame(chat, next) ? chat : next;
}

const isSame = (one: SessionSummary, other: SessionSummary) =>
  (Object.keys({ ...one, ...other }) as (keyof SessionSummary)[]).every(
    (name) => JSON.stringify(one[name]) === JSON.stringify(other[name]),
  );
