import { ProjectFinder } from "@zundra/protocol/sidebar-groups";
import type { WorkspaceSnapshot } from "../store/snapshot.ts";

/** The chats that want something of the user. */
export interface Attention {
  /** They can't go on without an answer. */
  waiting: ReadonlySet<string>;
  /** They have something new. */
  unread: ReadonlySet<string>;
}

type Told = Pick<WorkspaceSnapshot, "chats" | "requests" | "projects">;

let last: { told: Told; attention: Attention } | undefined;

function find({ chats, requests, projects }: Told): Attention {
  const asking = new Set(requests.map(({ chatId }) => chatId));
  const finder = new ProjectFinder(projects);
  const shown = chats.filter(
    (chat) =>
      (chat.unread || chat.status === "waiting" || asking.has(chat.id)) &&
      !chat.archived &&
      finder.projectOf(chat)?.state !== "archived",
  );
  const isWaiting = (chat: (typeof shown)[0]) => chat.status === "waiting" || asking.has(chat.id);
  const isUnread = (chat: (typeof shown)[0]) => chat.unread && chat.status !== "running";
  return {
    waiting: new Set(shown.filter(isWaiting).map(({ id }) => id)),
    unread: new Set(shown.filter(isUnread).map(({ id }) => id)),
  };
}

const isSame = (one: ReadonlySet<string>, other: ReadonlySet<string>) =>
  one.size === other.size && [...one].every((id) => other.has(id));

/** The same object as long as nothing changes for the user. */
export function attentionOf({ chats, requests, projects }: Told): Attention {
  const known = last?.told;
  if (
    last &&
    known?.chats === chats &&
    known.requests === requests &&
    known.projects === projects
  ) {
    return last.attention;
  }
  const told = { chats, requests, projects };
  const found = find(told);
  const before = last?.attention;
  const isKept =
    before && isSame(before.waiting, found.waiting) && isSame(before.unread, found.unread);
  const attention = isKept ? before : found;
  last = { told, attention };
  return attention;
}

export const wantsAttention = ({ waiting, unread }: Attention, chatId: string): boolean =>
  waiting.has(chatId) || unread.has(chatId);

/** The class of what leads to them. */
export function attentionClass({ waiting, unread }: Attention): string {
  if (waiting.size > 0) return " has-waiting";
  return unread.size > 0 ? " has-unread" : "";
}
