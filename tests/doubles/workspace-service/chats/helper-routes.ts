import { recordIdSchema } from "@zundra/protocol/schemas";
import * as z from "zod/mini";
import { route } from "../transport/route.ts";
import { StreamedAnswer } from "../transport/streamed-answer.ts";

const id = recordIdSchema;
const text = z.string();
const place = "/v1/sessions/:chat";
const sideQuestion = z.strictObject({
  question: text.check(z.minLength(1)),
  priorMessages: z.array(z.strictObject({ role: z.enum(["user", "assistant"]), text })),
});
const task = z.discriminatedUnion("operation", [
  z.strictObject({
    operation: z.literal("worker"),
    workerId: id,
    action: text,
    message: z.optional(text),
  }),
  z.strictObject({ operation: z.literal("refresh") }),
  z.strictObject({ operation: z.literal("background"), taskId: id, action: text }),
]);
const peerTool = z.union([
  z.strictObject({ turnId: id, operation: z.literal("boundary") }),
  z.strictObject({ turnId: id, name: text, arguments: z.record(text, z.unknown()) }),
]);

/** What agents do beside their turns. */
export const helperRoutes = [
  route(`POST ${place}/side-question`, { body: sideQuestion }, ({ account, ids, body }) => {
    const { model } = account.chats.get(ids.chat).summary;
    const answer = account.sideAnswer(body.question);
    const meta = { billingSource: account.billingSource, model };
    const [title] = body.question.split(/[?.]/);
    return new StreamedAnswer(
      { type: "title", title },
      { type: "meta", ...meta },
      { type: "delta", delta: answer },
      { type: "done", text: answer, title, ...meta },
    );
  }),
  route(`POST ${place}/agent-tasks`, { body: task }, ({ account, ids, body }) => {
    const chat = account.chats.get(ids.chat);
    if (body.operation !== "background") return undefined;
    const items = chat.document.turns.flatMap((turn) => turn.items);
    const item = items.find((one) => one.id === body.taskId);
    return { text: item?.text ?? "", status: item?.status ?? "completed", truncated: false };
  }),
  route(`POST ${place}/peer-tools`, { body: peerTool }, ({ account, ids, body }) => {
    account.chats.get(ids.chat);
    return "name" in body ? account.peerTool(body.name, body.arguments) : {};
  }),
];
