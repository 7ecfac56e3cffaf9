import type { RequestAnswer } from "@zundra/protocol/records/chat-input";
import { sessionPatch, sessionSummary, turnSubmission } from "@zundra/protocol/session";
import { boundedText, recordIdSchema } from "@zundra/protocol/schemas";
import * as z from "zod/mini";
import { Refusal, WrongRequest } from "../transport/refusal.ts";
import { route } from "../transport/route.ts";
import { changeChat, forkChat } from "./chat-changes.ts";
import { untitled } from "./cloud-chats.ts";
import { interrupt, steer, submit } from "./submissions.ts";

const id = recordIdSchema;
const interruption = z.optional(z.strictObject({ expectedTurnId: z.optional(id) }));
export const steering = z.strictObject({
  text: boundedText(2_000_000),
  attachmentIds: z.array(id),
  clientMessageId: id,
  expectedTurnId: z.optional(id),
});
const action = z.strictObject({
  action: z.enum(["compact", "review", "fork"]),
  options: z.optional(
    z.strictObject({
      turnId: z.optional(id),
      before: z.optional(z.boolean()),
      inPlace: z.optional(z.boolean()),
      restoreFiles: z.optional(z.enum(["check", "smart", "force", "none"])),
    }),
  ),
});
const choice = z.union([
  z.strictObject({ text: z.string() }),
  z.strictObject({ selectedOptionIds: z.array(z.string()) }),
]);
const answer: z.ZodMiniType<{ answer: RequestAnswer }> = z.strictObject({
  answer: z.strictObject({
    decision: z.optional(z.enum(["accept", "acceptForSession", "decline", "cancel"])),
    answers: z.optional(z.record(z.string(), z.string())),
    questionAnswers: z.optional(z.record(z.string(), choice)),
    sdkAnswers: z.optional(z.record(z.string(), choice)),
    content: z.optional(z.record(z.string(), z.unknown())),
    optionId: z.optional(z.string()),
  }),
}) as never;

export const chatRoutes = [
  route("GET /v1/sessions", { query: ["cursor"] }, ({ account, query }) =>
    account.chats.list.page(query.cursor),
  ),
  route(
    "PUT /v1/sessions/:chat",
    { body: sessionSummary, key: ({ ids }) => ids.chat },
    ({ account, ids, body }) => {
      if (body.id !== ids.chat) throw new WrongRequest("the chat has another id than its address");
      const now = account.time.text();
      const times = { createdAt: now, updatedAt: now };
      const begun = { status: "idle", turnCount: 0, pendingSelection: undefined } as const;
      return (
        account.chats.list.find(ids.chat) ?? account.chats.add({ ...body, ...begun, ...times })
      );
    },
  ),
  route("GET /v1/sessions/:chat", {}, ({ account, ids }) => account.chats.get(ids.chat)),
  route("PATCH /v1/sessions/:chat", { body: sessionPatch }, ({ account, ids, body }) =>
    changeChat(account, account.chats.get(ids.chat), body),
  ),
  route("DELETE /v1/sessions/:chat", { query: ["onlyEmptyDraft"] }, ({ account, ids, query }) => {
    const { summary } = account.chats.get(ids.chat);
    const isUsed = summary.turnCount > 0 || summary.title !== untitled;
    const isKept = query.onlyEmptyDraft && (isUsed || account.drafts.hasTextFor(ids.chat));
    if (!isKept) account.chats.remove(ids.chat);
    return { deleted: !isKept };
  }),
  route(
    "POST /v1/sessions/:chat/turns",
    {
      body: turnSubmission,
      key: ({ body }) => body.clientMessageId,
      same: ({ text, attachmentIds }) => ({ text, attachmentIds }),
    },
    ({ account, ids, body }) => submit(account, ids.chat, body),
  ),
  route(
    "POST /v1/sessions/:chat/interrupt",
    { body: interruption },
    ({ account, ids, body: { expectedTurnId } = {} }) => {
      const chat = account.chats.get(ids.chat);
      const isOther = expectedTurnId && chat.running && chat.running.id !== expectedTurnId;
      if (isOther) throw new Refusal(409, "interrupt_turn_changed");
      interrupt(account, chat);
      return chat;
    },
  ),
  route("POST /v1/sessions/:chat/steer", { body: steering }, ({ account, ids, body }) =>
    steer(account, account.chats.get(ids.chat), body),
  ),
  route(
    "POST /v1/sessions/:chat/actions",
    { body: action },
    ({ account, ids, body: { action, options = {} } }) => {
      const chat = account.chats.get(ids.chat);
      if (options.restoreFiles === "check") return nothingToRestore(ids.chat, options.turnId ?? "");
      if (action === "fork") return forkChat(account, chat, options);
      account.chats.send(ids.chat, { text: `/${action}`, workflowKind: action });
      return chat;
    },
  ),
  route("POST /v1/sessions/:chat/prewarm", {}, ({ account, ids }) => {
    account.warm.add(account.chats.get(ids.chat).id);
  }),
  route("POST /v1/requests/:request/answer", { body: answer }, ({ account, ids, body }) => {
    account.chats.answer(ids.request, body.answer);
  }),
];

/** The cloud's own files are never in the way. */
function nothingToRestore(chatId: string, turnId: string) {
  const counts = {
    totalFiles: 0,
    restorableCount: 0,
    alreadyRestoredCount: 0,
    cleanCount: 0,
    mergeableCount: 0,
    conflictCount: 0,
  };
  return { chatId, turnId, ...counts, hasConflicts: false, files: [] };
}
