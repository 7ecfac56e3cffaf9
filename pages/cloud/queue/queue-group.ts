import type { WorkspaceApi } from "../../workspace/store/workspace-api.ts";
import { buildSubmission, selectionOf } from "../chats/submission.ts";
import type { FacadeContext } from "../facade-context.ts";
import { emptyQueue, KeptQueues, ownOf, stateOf } from "./kept-queues.ts";
import { LocalQueue } from "./local-queue.ts";
import { serviceQueue } from "./service-queue.ts";

/** Messages that wait until their chat is free: at the service, or here where it keeps none. */
export function queueGroup(context: FacadeContext): Pick<WorkspaceApi, "messageQueue"> {
  const { account, request, configuration, onAccount } = context;
  let queues: KeptQueues | undefined;
  /** What is on its way from here to the service, by chat. */
  const imports = new Map<string, Promise<void>>();
  onAccount((from) => {
    queues = new KeptQueues(context, from);
    from.onEnd(() => {
      queues = undefined;
      imports.clear();
    });
  });
  const kept = () => {
    account();
    return queues!;
  };
  const service = serviceQueue(context, (state) => kept().keepCopy(state));
  const local = new LocalQueue(context, kept);

  const importAll = (chatId: string) =>
    kept().alone(chatId, async () => {
      const from = account();
      const selection = selectionOf(await from.client.documents.get(chatId));
      const { items } = ownOf(await kept().read(chatId));
      for (const { id, text, attachments, replyTo } of items) {
        const submission = {
          clientMessageId: id,
          ...buildSubmission(text, attachments),
          ...(replyTo && { replyTo }),
          selection,
        };
        const path = `/v1/sessions/${encodeURIComponent(chatId)}/queue`;
        await request(path, "POST", { action: "import", submission, attachments });
        from.ensureCurrent();
      }
      const moved = new Set(items.map(({ id }) => id));
      await kept().change(chatId, (queue) => {
        const left = ownOf(queue).items.filter(({ id }) => !moved.has(id));
        return left.length > 0 ? { ...queue, items: left } : { ...emptyQueue, isAtService: true };
      });
    });

  /** Who keeps the chat's queue. What waits here moves to the service as soon as that can take it. */
  const queueOf = async (chatId: string) => {
    await kept().ready;
    const { features } = await configuration.read();
    if (!features?.queuedTurns) return local;
    const { items, isAtService } = kept().get(chatId);
    if (items.length > 0 && !isAtService) {
      const importing = imports.get(chatId) ?? importAll(chatId);
      imports.set(chatId, importing);
      await importing.finally(() => imports.delete(chatId));
    }
    return service;
  };
  const queueWith = async (id: string) => {
    await kept().ready;
    return kept().find(id) ? local : service;
  };

  return {
    messageQueue: {
      async state(chatId) {
        await kept().ready;
        const known = () => stateOf(chatId, kept().get(chatId));
        const { client, ensureCurrent } = account();
        if (!client.isOnline) return known();
        const source = `queue:${chatId}`;
        try {
          const queue = await queueOf(chatId);
          const state = queue === service ? await service.state(chatId) : known();
          ensureCurrent();
          context.synced(source);
          return state;
        } catch (error) {
          // What fails because somebody else has signed in is no news for them.
          ensureCurrent();
          // The chat has gone, and all that waited with it.
          if ((error as { status?: unknown }).status === 404) return known();
          context.unavailable(
            source,
            "Queued messages could not be refreshed. Their saved copies are preserved.",
          );
          return known();
        }
      },
      add: async (input) => (await queueOf(input.chatId)).add(input),
      edit: async (id, changes) => (await queueWith(id)).edit(id, changes),
      remove: async (id) => (await queueWith(id)).remove(id),
      pause: async (chatId) => (await queueOf(chatId)).pause(chatId),
      resume: async (chatId) => (await queueOf(chatId)).resume(chatId),
      reorder: async (chatId, id, index) => (await queueOf(chatId)).reorder(chatId, id, index),
      steer: async (chatId, id) => (await queueOf(chatId)).steer(chatId, id),
      interrupt: async (chatId, id) => (await queueOf(chatId)).interrupt(chatId, id),
    },
  };
}
