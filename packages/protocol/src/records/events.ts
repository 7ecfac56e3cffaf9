import * as z from "zod/mini";
import { chatSummarySchema } from "./chat.ts";
import { googleBillingSchema } from "./choices.ts";
import { goalStateSchema } from "./goals.ts";
import { googleAccountStateSchema } from "./google-account.ts";
import { previewStateSchema } from "./previews.ts";
import { queueStateSchema } from "./queue.ts";
import { record } from "./record.ts";
import { pendingRequestSchema } from "./requests.ts";
import { scheduledTaskSchema } from "./schedules.ts";
import { turnFieldsSchema, turnItemSchema, turnRecordSchema } from "./turn.ts";
import { vignetteSchema } from "./vignette.ts";

const event = <const Type extends string, Fields extends z.core.$ZodShape>(
  type: Type,
  fields: Fields,
) => record({ type: z.literal(type), ...fields });

const chatId = z.string();
/** Of two events about a chat the one with the higher number is newer, in whichever order they come. */
const order = z.optional(z.number());
const message = z.string();

/** How a growing text of an item goes on. Who has less than `at` characters of it missed something. */
const grownTextSchema = record({
  /** The item's id. */
  id: z.string(),
  /** The id of the helper's item that holds the item. */
  in: z.optional(z.string()),
  field: z.enum(["text", "summary", "aggregatedOutput"]),
  /** Which part of a `summary`. */
  index: z.optional(z.number()),
  /** How many characters stand before `text`. */
  at: z.number(),
  text: z.string(),
});
export type GrownText = z.infer<typeof grownTextSchema>;

/** What happens in chats, agents and accounts, as all windows hear it. */
export const workbenchEventSchema = z.discriminatedUnion("type", [
  // Chats and their turns
  event("chat-updated", {
    chatId,
    chat: chatSummarySchema,
    order,
    /** The turn that began or ended, whole. */
    turn: z.optional(turnRecordSchema),
  }),
  /** What is new in a running turn. Only windows that show the chat hear it. */
  event("turn-changed", {
    chatId,
    order,
    turnId: z.string(),
    /** The turn's own fields as they are now; one that is missing is gone. */
    fields: z.optional(turnFieldsSchema),
    /** New items, and changed ones as they are now. */
    items: z.optional(z.array(turnItemSchema)),
    /** The same for the items of helpers, by the id of the helper's own item. */
    inner: z.optional(z.record(z.string(), z.array(turnItemSchema))),
    grown: z.optional(z.array(grownTextSchema)),
  }),
  event("chat-deleted", { chatId }),
  event("request", { request: pendingRequestSchema }),
  event("request-resolved", { id: z.string(), chatId }),
  event("queue-updated", { chatId, state: queueStateSchema }),
  event("queue-problem", { chatId: z.optional(chatId), message: z.optional(message) }),
  event("goal-updated", { chatId, goal: z.nullable(goalStateSchema) }),
  event("agent-notice", {
    chatId,
    severity: z.enum(["error", "warning", "info"]),
    category: z.optional(z.enum(["quota", "auth"])),
    title: z.string(),
    description: z.string(),
  }),
  event("runtime-session-transition", { message }),
  event("media-error", { message }),
  /** A turn of a cloud chat that runs on this device. */
  event("local-turn-updated", {
    uid: z.string(),
    chatId,
    turnId: z.string(),
    turn: turnRecordSchema,
  }),

  // Schedules
  event("schedules-updated", { tasks: z.array(scheduledTaskSchema) }),
  event("schedule-created", { chatId, taskId: z.string() }),
  event("schedule-problem", { message: z.optional(message) }),

  // Projects
  event("projects-updated", {}),
  event("project-preview", { state: previewStateSchema }),
  event("preview-error", { message }),

  // Agents, accounts and usage
  event("agents-updated", {}),
  /** The list of tool servers, skills and plugins has changed, or more is known of them. */
  event("extensions-updated", {}),
  event("engine-stopped", { message }),
  event("runtime-preparation", {
    agent: z.enum(["codex", "claude", "zundra"]),
    /**
     * "downloading", "preparing", "ready", "cancelled", "failed", or a step of the engine's own.
     */
    phase: z.string(),
    percent: z.optional(z.number()),
    downloadedBytes: z.optional(z.number()),
    totalBytes: z.optional(z.number()),
  }),
  event("account-updated", {
    /** After a sign-in of an agent's account. */
    agent: z.optional(z.enum(["codex", "claude"])),
    loginResult: z.optional(z.enum(["succeeded", "failed"])),
    /** After a change of the Google account. */
    googleSubscription: z.optional(googleAccountStateSchema),
    billingSource: z.optional(z.nullable(googleBillingSchema)),
  }),
  event("key-updated", {}),
  event("usage-updated", {}),
  event("usage-problem", {}),
  event("daily-vignette-updated", { vignette: vignetteSchema }),
]);
export type WorkbenchEvent = z.infer<typeof workbenchEventSchema>;
