import * as z from "zod/mini";
import {
  boundedMap,
  boundedText,
  platformSchema,
  recordIdSchema,
  safeIntegerSchema,
  timestampSchema,
} from "../schemas.ts";
import {
  maxTextLength,
  sessionDocument,
  sessionRequest,
  sessionSummary,
  sessionTurn,
  visibleItem,
} from "./records.ts";

const id = recordIdSchema;
const count = safeIntegerSchema;

export const sessionEvent = z.discriminatedUnion("kind", [
  z.object({ kind: z.literal("session.updated"), chat: sessionSummary }),
  z.object({ kind: z.literal("turn.updated"), turn: sessionTurn }),
  z.object({ kind: z.literal("turn.item"), turnId: id, item: visibleItem }),
  z.object({
    kind: z.literal("turn.delta"),
    turnId: id,
    itemId: id,
    /** What is added to the item's text. */
    text: boundedText(maxTextLength, 1),
  }),
  z.object({ kind: z.literal("request.opened"), request: sessionRequest }),
  z.object({ kind: z.literal("request.closed"), requestId: id }),
]);
export type SessionEvent = z.infer<typeof sessionEvent>;

function chatOf(event: SessionEvent): string | undefined {
  if (event.kind === "session.updated") return event.chat.id;
  return event.kind === "request.opened" ? event.request.chatId : undefined;
}

export const sessionFrame = z
  .object({
    type: z.literal("session.event"),
    seq: count.check(z.gt(0)),
    chatId: id,
    at: timestampSchema,
    event: sessionEvent,
  })
  .check(
    z.refine(
      ({ chatId, event }) => (chatOf(event) ?? chatId) === chatId,
      "An event of another chat",
    ),
  );

/** Whether a person is at a device, and at which chat. */
export const DevicePresence = z.object({
  deviceId: id,
  platform: platformSchema,
  focused: z.boolean(),
  visible: z.boolean(),
  activeChatId: z.nullable(id),
  /** Milliseconds since 1970; 0 before any. */
  lastInteractionAt: count,
  working: z.optional(z.boolean()),
});
export type DevicePresence = z.infer<typeof DevicePresence>;

const noticeText = z.union([
  z.object({ text: boundedText(512) }),
  z.object({
    /** Of the page's own texts. */
    key: z.string().check(z.maxLength(200), z.regex(/^(?:feedback|notifications)\.[\w.]+$/)),
    params: z.optional(
      boundedMap(z.string(), z.union([boundedText(maxTextLength), z.number()]), 100),
    ),
  }),
]);

const noticeTarget = z.discriminatedUnion("kind", [
  z.object({
    chatId: id,
    kind: z.enum(["completed", "failed"]),
    turnId: id,
    itemId: z.optional(id),
  }),
  z.object({ chatId: id, kind: z.enum(["approval", "question", "waiting"]), requestId: id }),
]);
type NoticeTarget = z.infer<typeof noticeTarget>;

const noticeId = (target: NoticeTarget) =>
  "turnId" in target
    ? `turn:${target.chatId}:${target.turnId}:${target.kind}`
    : `request:${target.requestId}`;

/** What the user is to be told although no window may be open. */
export const attentionNotice = z
  .object({
    id: boundedText(620, 1),
    target: noticeTarget,
    agent: z.optional(boundedText(80)),
    chatTitle: z.optional(boundedText(256)),
    subtitle: z.optional(noticeText),
    body: z.optional(noticeText),
  })
  .check(z.refine(({ id, target }) => id === noticeId(target), "An id of another notice"));
export type AttentionNotice = z.infer<typeof attentionNotice>;

const dismissal = z.object({
  type: z.literal("attention.dismiss"),
  chatId: id,
  requestId: z.optional(id),
});

/** What a client says on the session stream. */
export const clientMessage = z.discriminatedUnion("type", [
  z.object({ type: z.literal("session.authenticate"), ticket: boundedText(4096, 1) }),
  z.object({
    type: z.literal("session.subscribe"),
    chatId: id,
    /** The last event that the client has. */
    afterSeq: count,
  }),
  z.object({ type: z.literal("session.unsubscribe"), chatId: id }),
  z.object({ type: z.literal("device.presence"), presence: DevicePresence }),
  dismissal,
]);
export type ClientMessage = z.infer<typeof clientMessage>;

const snapshotMessage = z
  .object({ type: z.literal("session.snapshot"), chatId: id, snapshot: sessionDocument })
  .check(
    z.refine(({ chatId, snapshot }) => chatId === snapshot.chat.id, "A snapshot of another chat"),
  );

/** What the service answers and tells on the session stream. */
export const serverMessage = z.discriminatedUnion("type", [
  sessionFrame,
  z.object({ type: z.literal("session.authenticated") }),
  snapshotMessage,
  z.object({
    type: z.literal("session.error"),
    chatId: z.optional(id),
    code: z.enum(["unauthorized", "forbidden", "unavailable", "invalid", "not_found"]),
  }),
  /** The list of sessions is another one now. */
  z.object({ type: z.literal("workspace.changed") }),
  z.object({ type: z.literal("attention.notice"), notice: attentionNotice }),
  dismissal,
]);
export type ServerMessage = z.infer<typeof serverMessage>;
