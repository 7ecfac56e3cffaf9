import type { ChatActionOptions, RequestAnswer } from "@zundra/protocol/records/chat-input";
import type { ChatAttachment } from "@zundra/protocol/records/attachment";
import {
  type SessionDocument,
  sessionDocument,
  sessionPatch,
  type TurnSubmission,
} from "@zundra/protocol/session";
import type { WorkspaceApi } from "../../workspace/store/workspace-api.ts";
import { contextReferences } from "../attachments/context-references.ts";
import type { CloudAccount, FacadeContext } from "../facade-context.ts";
import { projectRecordSchema } from "@zundra/protocol/records/projects";
import { readQueue } from "../queue/read-queue.ts";
import { filesOfChats } from "../files/files-of-chats.ts";
import type { ChatsOfThisDevice } from "./chat-additions.ts";
import { chatFiles } from "./chat-files.ts";
import type { ChatNews } from "./chat-news.ts";
import { chatView, requestsView, summaryView } from "./chat-view.ts";
import { createChat } from "./create-chat.ts";
import { deleteChat } from "./delete-chat.ts";
import { listedRows } from "./listed-rows.ts";
import { buildSubmission, selectionOf } from "./submission.ts";
import { readAnswer } from "../read-answer.ts";

type ChatsGroup = NonNullable<WorkspaceApi["chats"]>;

export interface ChatsOptions {
  context: FacadeContext;
  additions: ChatsOfThisDevice;
  news: ChatNews;
  onEvent: NonNullable<ChatsGroup["onEvent"]>;
}

const pathOf = (chatId: string) => `/v1/sessions/${encodeURIComponent(chatId)}`;

/** Lists, opens, changes and drives the chats of the account. */
export function chatsGroup({ context, additions, news, onEvent }: ChatsOptions): ChatsGroup {
  const { host, account, request, deviceId, configuration, emit } = context;
  const { pathForFile, hasClipboardImage } = host.chats ?? {};

  /** Chats into which a message is on its way. */
  const sending = new Set<string>();

  const changed = async (document: SessionDocument, from: CloudAccount) =>
    summaryView(document, await additions.read(document, from));

  const opened = async (document: SessionDocument, from: CloudAccount, newest?: number) => {
    const chat = chatView(document, await additions.read(document, from));
    const turns = newest ? chat.turns.slice(-newest) : chat.turns;
    return {
      chat: { ...chat, turns },
      requests: requestsView(document.requests),
      turnCount: chat.turns.length,
    };
  };

  const submissionFor = async (
    chatId: string,
    text: string,
    attachments: readonly ChatAttachment[] | null | undefined,
  ) => {
    const document = await account().client.documents.get(chatId);
    return {
      clientMessageId: crypto.randomUUID(),
      ...buildSubmission(text, attachments ?? []),
      originClientDeviceId: deviceId,
      selection: selectionOf(document),
    } satisfies TurnSubmission;
  };

  const files = filesOfChats(context);
  return {
    ...(pathForFile && { pathForFile }),
    ...(hasClipboardImage && { hasClipboardImage }),
    ...chatFiles(context),
    ...files,
    ...contextReferences(context, files.readFile),
    ...(host.localBridge?.choose && {
      async chooseFolder() {
        const mount = await host.localBridge?.choose?.(account().uid);
        return mount?.path ?? null;
      },
    }),
    onEvent,

    async list(archived = false) {
      const { client, ensureCurrent } = account();
      const cache = await client.cache;
      const isLoaded = (await cache.metadata("cursor")) !== undefined;
      if (!isLoaded && client.isOnline) await client.index.refreshIndex();
      const summaries = await client.documents.summaries();
      const rows = await listedRows(
        client,
        summaries.filter((summary) => archived || !summary.archived),
      );
      ensureCurrent();
      return rows;
    },

    catchUp: () => account().client.index.refreshIndex(),

    async get(chatId, options) {
      const from = account();
      const document = await from.client.documents.get(chatId);
      news.follow(document);
      const answer = await opened(document, from, options?.newest);
      news.tellTitle(document, from);
      return answer;
    },

    async inspect(chatId) {
      const from = account();
      return opened(await from.client.documents.inspect(chatId), from);
    },

    shown(chatId) {
      // Whoever leaves shows no chat any more.
      const from = context.signedIn();
      if (!from) return;
      from.client.documents.shown = chatId;
      news.shown(chatId, from);
    },

    async create(options) {
      const from = account();
      const document = await createChat(context, options);
      return chatView(document, await additions.read(document, from));
    },

    async update(chatId, changes) {
      const from = account();
      const { documents, outbox } = from.client;
      if (Object.keys(changes).length === 1 && changes.unread === false) {
        const document = await documents.get(chatId);
        if (!document.chat.unread) return changed(document, from);
      }
      const patch = sessionPatch.parse(changes);
      return changed(await outbox.patchOfflineAware(chatId, patch), from);
    },

    async delete(chatId, options) {
      const from = account();
      const hasMessage = async () => {
        const waiting = await from.client.outbox.pending(chatId);
        return sending.has(chatId) || waiting.some(({ kind }) => kind === "send");
      };
      const isGone = await deleteChat(context, from, chatId, { ...options, hasMessage });
      if (isGone) {
        additions.forget(chatId);
        emit({ type: "chat-deleted", chatId });
      }
      return isGone;
    },

    async send(chatId, text, attachments, model, options) {
      const from = account();
      const submission = await submissionFor(chatId, text, attachments);
      const selection = { ...submission.selection, ...(model && { model }) };
      const message = { ...submission, selection, ...options } as TurnSubmission;
      sending.add(chatId);
      try {
        await from.client.outbox.send(chatId, message, attachments ?? []);
      } finally {
        sending.delete(chatId);
      }
      return changed(await from.client.documents.get(chatId), from);
    },

    async submissionStatus(chatId, clientMessageId) {
      try {
        const { outbox } = account().client;
        const status = await outbox.submissionStatus(chatId, clientMessageId);
        if (status !== "absent") return status;
        const { items } = readQueue(chatId, await request(`${pathOf(chatId)}/queue`));
        return items.some(({ id }) => id === clientMessageId) ? "queued" : status;
      } catch (error) {
        // The chat would have come with the message.
        if ((error as { status?: unknown }).status === 404) return "absent";
        throw error;
      }
    },

    async refused() {
      const messages = await account().client.outbox.refused();
      return messages.map(({ chatId, key, failure }) => ({
        chatId,
        clientMessageId: key,
        isChatGone: failure === 404 || failure === 410,
      }));
    },

    withdraw: (...asked) => account().client.outbox.withdraw(...asked),

    async interrupt(chatId) {
      await account().client.outbox.change(chatId, "/interrupt", "POST");
    },

    async steer(chatId, text) {
      const { client } = account();
      const { turns } = await client.documents.get(chatId);
      await client.outbox.change(chatId, "/steer", "POST", {
        text,
        attachmentIds: [],
        clientMessageId: crypto.randomUUID(),
        expectedTurnId: turns.at(-1)?.id,
      });
    },

    async answer(requestId, answer) {
      const path = `/v1/requests/${encodeURIComponent(requestId)}/answer`;
      await request(path, "POST", { answer: answer ?? ({} satisfies RequestAnswer) });
    },

    async action(chatId, action, options) {
      const from = account();
      const asked: ChatActionOptions = options ?? {};
      const path = `${pathOf(chatId)}/actions`;
      const answer = await request(path, "POST", { action, options: asked });
      if (asked.restoreFiles === "check") return answer;
      const { restoreResult, ...rest } = answer as { restoreResult?: unknown };
      const document = await from.client.documents.accept(readAnswer(sessionDocument, rest));
      const chat = chatView(document, await additions.read(document, from));
      return restoreResult === undefined ? chat : { ...chat, restoreResult };
    },

    async switchReplica(chatId, workspaceId, ownerId) {
      const from = account();
      const copy = { workspaceId, deviceId: ownerId };
      return changed(await from.client.outbox.change(chatId, "/replica", "POST", copy), from);
    },

    async saveAsProject(chatId, name) {
      const from = account();
      const path = `${pathOf(chatId)}/project`;
      const project = readAnswer(projectRecordSchema, await request(path, "POST", { name }));
      from.ensureCurrent();
      await configuration.change((kept) => ({
        ...kept,
        projects: [...kept.projects.filter(({ id }) => id !== project.id), project],
      }));
      await from.client.documents.adoptProject(chatId, project);
      from.ensureCurrent();
      configuration.refresh("now");
      return project;
    },

    async queueForWake(chatId, text, attachments, requiresBrowser = false, options = {}) {
      const { deviceId: owner, requiredCapability, sourceTurnId } = options;
      await account().client.outbox.ensureCreated(chatId);
      const submission = await submissionFor(chatId, text, attachments);
      const { customAgent: _own, ...selection } = submission.selection;
      return request(`${pathOf(chatId)}/wake-queue`, "POST", {
        ...submission,
        requiresBrowser,
        ...(owner && { [requiresBrowser ? "browserDeviceId" : "targetDeviceId"]: owner }),
        ...(requiredCapability && { requiredCapability }),
        ...(sourceTurnId && { sourceTurnId }),
        selection: options.selection ?? selection,
      });
    },
    cancelWake: (chatId, entryId) =>
      request(`${pathOf(chatId)}/wake-queue/${encodeURIComponent(entryId)}`, "DELETE"),
    wakeQueue: (chatId) => request(`${pathOf(chatId)}/wake-queue`),
    reorderWake: (chatId, order) => request(`${pathOf(chatId)}/wake-queue`, "PATCH", { order }),

    async workspaceConflict(chatId) {
      if (await account().client.outbox.isOnlyHere(chatId)) return null;
      return request(`${pathOf(chatId)}/workspace-conflict`);
    },
    async resolveWorkspaceConflict(chatId, resolution) {
      const { client } = account();
      const answer = await request(`${pathOf(chatId)}/workspace-conflict`, "POST", resolution);
      client.documents.evictLive(chatId);
      await configuration.read(true);
      return answer;
    },

    prewarm: (chatId) => context.signedIn()?.client.prewarm(chatId),

    async openWindow(chatId) {
      const { uid, client } = account();
      if (chatId) await client.outbox.ensureCreated(chatId);
      await host.workspaceCloud?.openWindow?.(uid, chatId);
      return true;
    },
  };
}
