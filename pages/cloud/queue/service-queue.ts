import type { QueuedMessage, QueueState } from "@zundra/protocol/records/queue";
import type { WorkspaceApi } from "../../workspace/store/workspace-api.ts";
import { buildSubmission, selectionOf } from "../chats/submission.ts";
import type { FacadeContext } from "../facade-context.ts";
import { readQueue } from "./read-queue.ts";

const pathOf = (chatId: string) => `/v1/sessions/${encodeURIComponent(chatId)}/queue`;
const notThere = "That queued message is no longer available.";

/** Messages that wait at the service until their chat is free, on whichever device they were written. */
export function serviceQueue(
  context: FacadeContext,
  /** Keeps what was read for the time without a network. */
  keep: (state: QueueState) => void,
): Required<NonNullable<WorkspaceApi["messageQueue"]>> {
  const { account, request, emit, onAccount } = context;
  /** As they were read last. */
  const known = new Map<string, QueueState>();
  /** The page shows it, and asked for it therefore. */
  let shown: string | undefined;

  const take = (chatId: string, answer: unknown): QueueState => {
    const state = readQueue(chatId, answer);
    known.set(chatId, state);
    keep(state);
    return state;
  };
  const act = async (chatId: string, action: object): Promise<QueueState> => {
    const from = account();
    const answer = await request(pathOf(chatId), "POST", action);
    from.ensureCurrent();
    const state = take(chatId, answer);
    emit({ type: "queue-updated", chatId, state });
    return state;
  };
  const find = (id: string): QueuedMessage => {
    const items = [...known.values()].flatMap((state) => state.items);
    const item = items.find((each) => each.id === id);
    if (!item) throw new Error(notThere);
    return item;
  };
  const submissionOf = async (
    message: Pick<QueuedMessage, "chatId" | "text" | "attachments" | "replyTo">,
    clientMessageId: string,
  ) => ({
    clientMessageId,
    ...buildSubmission(message.text, message.attachments),
    ...(message.replyTo && { replyTo: message.replyTo }),
    selection: selectionOf(await account().client.documents.get(message.chatId)),
  });
  const hurry = async (action: "steer" | "interrupt", chatId: string, id: string) => {
    const { turns } = await account().client.documents.get(chatId);
    await act(chatId, { action, id, turnId: turns.at(-1)?.id });
  };

  onAccount((from) => {
    const readAgain = async (chatId: string, before: QueueState) => {
      const answer = await from.client.request(pathOf(chatId));
      if (!from.isCurrent() || known.get(chatId) !== before) return;
      emit({ type: "queue-updated", chatId, state: take(chatId, answer) });
    };
    from.client.onChange(({ type }) => {
      if (type !== "workspace" && type !== "reconnected") return;
      // What can't be read now is read with the next change.
      for (const [chatId, state] of known) {
        const isSeen = chatId === shown || state.items.length > 0;
        if (isSeen) readAgain(chatId, state).catch(() => undefined);
      }
    });
    from.onEnd(() => known.clear());
  });

  return {
    async state(chatId) {
      shown = chatId;
      const isNew = await account().client.outbox.isOnlyHere(chatId);
      return take(chatId, isNew ? { items: [], paused: false } : await request(pathOf(chatId)));
    },
    async add({ clientMessageId = crypto.randomUUID(), attachments = [], ...given }) {
      const { chatId, text, replyTo } = given;
      const message = { chatId, text, attachments, ...(replyTo && { replyTo }) };
      const submission = await submissionOf(message, clientMessageId);
      const { items } = await act(chatId, { action: "add", submission, attachments });
      const now = new Date().toISOString();
      const sent = { status: "sending" as const, createdAt: now, updatedAt: now };
      // It may be a turn already.
      const item = items.find(({ id }) => id === clientMessageId);
      return item ?? { ...message, ...sent, id: clientMessageId };
    },
    async edit(id, { text, attachments }) {
      const item = find(id);
      const changed = { ...item, text, attachments: attachments ?? item.attachments };
      const submission = await submissionOf(changed, id);
      const { items } = await act(item.chatId, {
        action: "edit",
        id,
        text,
        submission,
        attachments: changed.attachments,
      });
      const now = items.find((each) => each.id === id);
      if (now?.text !== text) throw new Error(notThere);
      return now;
    },
    async remove(id) {
      const { chatId } = find(id);
      const { items } = await act(chatId, { action: "remove", id });
      if (items.some((item) => item.id === id)) throw new Error(notThere);
    },
    async pause(chatId) {
      await act(chatId, { action: "pause" });
    },
    async resume(chatId) {
      await act(chatId, { action: "resume" });
    },
    reorder: (chatId, id, toIndex) => act(chatId, { action: "reorder", id, toIndex }),
    steer: (chatId, id) => hurry("steer", chatId, id),
    interrupt: (chatId, id) => hurry("interrupt", chatId, id),
  };
}
