import * as z from "zod/mini";
import { chatRecordSchema } from "../../records/chat.ts";
import { codeSearchResultSchema } from "../../records/files.ts";
import { type GoalInput, goalStateSchema } from "../../records/goals.ts";
import { record } from "../../records/record.ts";
import { billingSourceSchema } from "../../schemas.ts";
import { chatId, id, input, longText, nothing, optionalFlag, path } from "../arguments.ts";
import { call, event } from "../members.ts";

export const codeSearch = {
  /** Searches the chat's folders. A newer search of the same window ends this one. */
  query: call(
    "code-search:query",
    [chatId, { query: longText }, { regularExpression: optionalFlag }],
    codeSearchResultSchema,
  ),
};

/** Further folders that a chat may use. */
export const chatDirectories = {
  /**
   * Without a path the user picks one; a refusal gives the chat unchanged, or `canceled` for a
   * cloud chat.
   */
  add: call(
    "chat-directories:add",
    [chatId, { folder: z.nullish(path) }],
    z.union([chatRecordSchema, record({ canceled: z.literal(true) })]),
  ),
  remove: call("chat-directories:remove", [chatId, { folder: path }], chatRecordSchema),
};

const sideQuestionId = { sideQuestionId: z.nullish(longText) };

const sideQuestionEvent = <const Type extends string, Fields extends z.core.$ZodShape>(
  type: Type,
  fields: Fields,
) =>
  record({
    chatId: z.string(),
    sideQuestionId: z.optional(z.string()),
    type: z.literal(type),
    ...fields,
  });

/** What runs beside a chat's turns: background tasks, helpers and side questions. */
export const agentTasks = {
  background: call(
    "agent-tasks:background",
    [chatId, { taskId: id }, { action: id }],
    record({ text: z.string(), status: z.string(), truncated: z.boolean() }),
  ),
  /** Sends a helper a message, stops it or reads its state again. */
  action: call(
    "agent-tasks:action",
    [chatId, { workerId: longText }, { action: id }, { message: z.nullish(longText) }],
    z.unknown(),
  ),
  /** The tasks arrive as chat events. */
  refresh: call("agent-tasks:refresh", [chatId], nothing),
  /** Answers from what the chat shows, without changing it. */
  sideQuestion: call(
    "chats:side-question",
    [
      chatId,
      { question: longText },
      { history: z.nullish(z.array(record({ role: id, text: longText }))) },
      sideQuestionId,
    ],
    record({
      text: z.string(),
      thought: z.optional(z.string()),
      billingSource: billingSourceSchema,
      model: z.string(),
      title: z.optional(z.string()),
    }),
  ),
  /** Without an id: all of the chat. */
  cancelSideQuestion: call("chats:cancel-side-question", [chatId, sideQuestionId], nothing),
  /** The answer as it grows; only the window that asked hears it. */
  onSideQuestionEvent: event(
    "chats:side-question-event",
    z.discriminatedUnion("type", [
      sideQuestionEvent("title", { title: z.string() }),
      sideQuestionEvent("meta", { billingSource: billingSourceSchema, model: z.string() }),
      sideQuestionEvent("thought", { delta: z.string() }),
      sideQuestionEvent("delta", { delta: z.string() }),
    ]),
  ),
};

const goal = z.nullable(goalStateSchema);

/** A chat's standing goal, on which the agent works turn after turn. */
export const goals = {
  get: call("goals:get", [chatId], goal),
  start: call(
    "goals:start",
    [chatId, { input: input<GoalInput>() }],
    record({ chat: chatRecordSchema, goal: goalStateSchema }),
  ),
  pause: call("goals:pause", [chatId], goal),
  resume: call("goals:resume", [chatId], goal),
  stop: call("goals:stop", [chatId], goal),
  /** False when the chat had none. */
  dismiss: call("goals:dismiss", [chatId], z.boolean()),
};
