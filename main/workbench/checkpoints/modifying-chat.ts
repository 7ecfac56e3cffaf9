import type { ChatRecord } from "@zundra/protocol/records/chat";
import type { TurnCheckpoint, TurnRecord } from "@zundra/protocol/records/turn";

/** Another chat of the same folder; rows of the chat list have no turns. */
export type RelatedChat = Pick<ChatRecord, "id" | "title" | "cwd" | "status" | "updatedAt"> & {
  turns?: readonly TurnRecord[];
};

interface Candidate {
  chat: RelatedChat;
  time: string;
  /** Its turn left the file exactly as it is now. */
  isExact: boolean;
}

/** The other chat that most likely wrote the file since the given time. */
export function findModifyingChat(
  path: string,
  diskHash: string | null,
  chatId: string,
  since: string | undefined,
  chats: readonly RelatedChat[],
): { id: string; title: string } | undefined {
  let best: Candidate | undefined;
  for (const candidate of writersOf(path, diskHash, chatId, chats)) {
    const isLate = since === undefined || candidate.time >= since;
    if ((candidate.isExact || isLate) && isBetter(candidate, best)) best = candidate;
  }
  return best && { id: best.chat.id, title: best.chat.title || "Untitled chat" };
}

function isBetter(candidate: Candidate, best: Candidate | undefined): boolean {
  if (!best) return true;
  return candidate.isExact === best.isExact ? candidate.time > best.time : candidate.isExact;
}

function* writersOf(
  path: string,
  diskHash: string | null,
  chatId: string,
  chats: readonly RelatedChat[],
): Generator<Candidate> {
  for (const chat of chats) {
    if (chat.id === chatId) continue;
    for (const turn of chat.turns ?? []) {
      const file = turn.checkpoint?.files.find((entry) => entry.path === path);
      if (!file || !turn.checkpoint) continue;
      const isExact = diskHash !== null && diskHash === file.afterHash;
      yield { chat, time: timeOf(turn, turn.checkpoint, chat), isExact };
    }
  }
}

function timeOf(turn: TurnRecord, checkpoint: TurnCheckpoint, chat: RelatedChat): string {
  return turn.completedAt ?? checkpoint.createdAt ?? turn.startedAt ?? chat.updatedAt;
}
