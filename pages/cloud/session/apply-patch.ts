import type {
  SessionDocument,
  SessionPatch,
  SessionSummary,
  SessionTurn,
} from "@zundra/protocol/session";

/** How a chat looks once the service has taken a patch that still waits. `now` is an ISO time. */
export function applyPatch(
  document: SessionDocument,
  patch: SessionPatch,
  now: string,
): SessionDocument {
  const { turnFeedback, turnBookmark, turnReaction, turnPin, customAgent, ...fields } = patch;
  const { customAgent: heldAgent, ...held } = document.chat;
  const agent = customAgent ?? heldAgent;
  const chat: SessionSummary = { ...held, ...fields, ...(agent && { customAgent: agent }) };

  const turns = document.turns.map((turn) => {
    const marked = { ...turn };
    if (turnFeedback?.turnId === turn.id) set(marked, "feedback", turnFeedback.feedback);
    if (turnBookmark?.turnId === turn.id) set(marked, "bookmarked", turnBookmark.bookmarked);
    if (turnPin?.turnId === turn.id) set(marked, "pinned", turnPin.pinned);
    if (turnReaction?.turnId === turn.id) {
      set(marked, "reactions", reactionsWith(turn, turnReaction.emoji, now));
    }
    return marked;
  });
  return { ...document, chat, turns };
}

type Mark = "feedback" | "bookmarked" | "pinned" | "reactions";

/** A mark that was taken away is absent. */
function set<Name extends Mark>(
  turn: SessionTurn,
  name: Name,
  value: SessionTurn[Name] | null | false,
): void {
  if (value) turn[name] = value;
  else delete turn[name];
}

/** The same emoji again takes it away. */
function reactionsWith(
  { reactions = [] }: SessionTurn,
  emoji: string | null,
  at: string,
): SessionTurn["reactions"] {
  const own = reactions.find(({ by }) => by === "user");
  const others = reactions.filter(({ by }) => by !== "user");
  const isNew = emoji !== null && emoji !== own?.emoji;
  const next = isNew ? [...others, { emoji, by: "user" as const, at }] : others;
  return next.length > 0 ? next : undefined;
}
