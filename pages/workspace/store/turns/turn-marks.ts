import type { ChatChanges } from "@zundra/protocol/records/chat-input";
import type { TurnRecord } from "@zundra/protocol/records/turn";
import type { ChatList } from "../chat-list/chat-list.ts";
import type { Records } from "../records/records.ts";
import type { WorkspaceState } from "../workspace-state.ts";

type Marks = Pick<TurnRecord, "feedback" | "bookmarked" | "pinned" | "reactions">;

interface Mark {
  turnId: string;
  marks: Partial<Marks>;
}

export interface TurnMarksOptions {
  state: WorkspaceState;
  records: Records;
  chatList: Pick<ChatList, "updateChatMetadata">;
}

const approvals = ["👍", "✅"];
const isOwn = ({ by }: { by: string }) => by === "user";

/** What the user thinks of single turns. It shows at once, and is taken back when it can't be written. */
export class TurnMarks {
  readonly #options: TurnMarksOptions;
  /** By chat: what is still to be confirmed. */
  readonly #waiting = new Map<string, readonly Mark[]>();

  constructor(options: TurnMarksOptions) {
    this.#options = options;
    options.records.addOverlay({
      turns: (turns, chatId) => {
        const waiting = this.#waiting.get(chatId);
        return waiting ? turns.map((turn) => withMarks(turn, waiting)) : turns;
      },
    });
  }

  /** The same emoji again takes it away. */
  readonly reactTurn = async (turnId: string, emoji: string | null): Promise<void> => {
    const turn = this.#turn(turnId);
    if (!turn) return;
    const { reactions = [], feedback } = turn;
    const isNew = emoji !== null && reactions.find(isOwn)?.emoji !== emoji;
    const own = isNew ? [{ emoji, by: "user", at: new Date().toISOString() }] : [];
    const now = [...reactions.filter((reaction) => !isOwn(reaction)), ...own];
    const approves = isNew && approvals.includes(emoji) && !feedback;
    await this.#mark(
      turnId,
      { reactions: now.length > 0 ? now : undefined, ...(approves && { feedback: "up" }) },
      {
        turnReaction: { turnId, emoji },
        ...(approves && { turnFeedback: { turnId, feedback: "up" } }),
      },
    );
  };

  readonly rateTurn = (turnId: string, feedback: "up" | "down" | null): Promise<void> =>
    this.#mark(turnId, { feedback: feedback ?? undefined }, { turnFeedback: { turnId, feedback } });

  readonly bookmarkTurn = (turnId: string, bookmarked: boolean): Promise<void> =>
    this.#mark(
      turnId,
      { bookmarked: bookmarked || undefined },
      { turnBookmark: { turnId, bookmarked } },
    );

  readonly pinTurn = (turnId: string, pinned: boolean): Promise<void> =>
    this.#mark(turnId, { pinned: pinned || undefined }, { turnPin: { turnId, pinned } });

  forgetAccount(): void {
    this.#waiting.clear();
  }

  #turn(turnId: string): TurnRecord | undefined {
    return this.#options.state.getSnapshot().chat?.turns.find(({ id }) => id === turnId);
  }

  /** Never rejects: whoever writes tells of a failure. */
  async #mark(turnId: string, marks: Partial<Marks>, changes: ChatChanges): Promise<void> {
    const { state, chatList } = this.#options;
    const chatId = state.getSnapshot().selected;
    if (chatId === null || !this.#turn(turnId)) return;
    const isSameAccount = state.noteAccount();
    const mark = { turnId, marks };
    this.#set(chatId, [...(this.#waiting.get(chatId) ?? []), mark]);
    await chatList.updateChatMetadata(chatId, changes).catch(() => undefined);
    if (!isSameAccount()) return;
    this.#set(
      chatId,
      (this.#waiting.get(chatId) ?? []).filter((other) => other !== mark),
    );
  }

  #set(chatId: string, waiting: readonly Mark[]): void {
    if (waiting.length > 0) this.#waiting.set(chatId, waiting);
    else this.#waiting.delete(chatId);
    this.#options.records.refresh(chatId);
  }
}

/** Fields without a value go, as they do from the record. */
function withMarks(turn: TurnRecord, waiting: readonly Mark[]): TurnRecord {
  const own = waiting.filter(({ turnId }) => turnId === turn.id).map(({ marks }) => marks);
  if (own.length === 0) return turn;
  const marked = Object.entries({ ...turn, ...Object.assign({}, ...own) });
  return Object.fromEntries(marked.filter(([, value]) => value !== undefined)) as TurnRecord;
}
