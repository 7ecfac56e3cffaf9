import { personalBotSettingsSchema } from "@zundra/protocol/records/assistants";
import { recordIdSchema } from "@zundra/protocol/schemas";
import * as z from "zod/mini";
import { Refusal } from "../transport/refusal.ts";
import { route } from "../transport/route.ts";

const text = z.string();
const nothing = () => ({});
const anything = z.optional(z.looseObject({}));
const place = "/v1/bots/:bot";
const reviewed = { id: text, runId: text, action: text, payloadSha256: text };
const decision = { ...reviewed, decision: z.enum(["approve", "decline"]) };
const payload = z.record(text, z.unknown());
const note = z.strictObject({
  id: text,
  kind: text,
  summary: text.check(z.maxLength(1000)),
  details: text.check(z.maxLength(8000)),
  importance: z.number(),
  sourceChatId: z.optional(text),
  sourceTurnId: z.optional(text),
  createdAt: text,
});

/** The assistants themselves, and what they do in the background. */
export const assistantRoutes = [
  route("GET /v1/bots", { query: ["includeArchived"] }, ({ account, query }) => {
    return { bots: account.assistants.list(query.includeArchived === "true") };
  }),
  route("POST /v1/bots", { body: personalBotSettingsSchema, key: "any" }, ({ account, body }) =>
    account.assistants.add(body),
  ),
  route(
    "POST /v1/bots/chief",
    { body: z.strictObject({ restore: z.optional(z.boolean()) }) },
    ({ account, body }) => account.assistants.chief(body.restore),
  ),
  route("GET /v1/bots/mounts", {}, () => ({ mounts: [] })),
  route("GET /v1/bots/templates", {}, () => ({ templates: [] })),
  route("POST /v1/bots/templates/import", { body: anything }, nothing),
  route(`GET ${place}`, {}, ({ account, ids }) => account.assistants.get(ids.bot).bot),
  route(
    `PATCH ${place}`,
    { body: z.strictObject({ settings: personalBotSettingsSchema, expectedUpdatedAt: text }) },
    ({ account, ids, body }) =>
      account.assistants.save(ids.bot, body.settings, body.expectedUpdatedAt),
  ),
  route(`DELETE ${place}`, { query: ["permanent"] }, ({ account, ids }) =>
    account.assistants.delete(ids.bot),
  ),

  route(`GET ${place}/duties`, {}, ({ account, ids }) => {
    return { duties: account.assistants.get(ids.bot).duties };
  }),
  route(
    `POST ${place}/duties/:duty`,
    { body: z.strictObject({ kind: text, action: z.enum(["pause", "resume", "delete"]) }) },
    ({ account, ids, body: { kind, action } }) => {
      const assistant = account.assistants.get(ids.bot);
      const duty = assistant.duties.find((one) => one.id === ids.duty && one.kind === kind);
      if (!duty) throw new Refusal(404, "duty_not_found");
      duty.enabled = action === "resume";
      if (action === "delete") assistant.duties = assistant.duties.filter((one) => one !== duty);
      account.assistants.changed();
      return {};
    },
  ),
  route(`GET ${place}/memory`, {}, ({ account, ids }) => {
    const { memories } = account.assistants.get(ids.bot);
    const others = account.assistants.list(true).filter(({ id }) => id !== ids.bot);
    const shared = others.flatMap(({ id }) =>
      account.assistants.get(id).memories.filter(({ scope }) => scope === "core"),
    );
    return { memories: [...memories, ...shared] };
  }),
  route(
    `POST ${place}/memory/append`,
    { body: z.strictObject({ distill: z.optional(z.literal(true)), notes: z.array(note) }) },
    ({ account, ids, body: { notes } }) => {
      const { memories } = account.assistants.get(ids.bot);
      const added = notes.filter(({ id }) => !memories.some((memory) => memory.id === id));
      memories.push(...added);
      account.assistants.changed();
      return { added: added.length, skipped: notes.length - added.length };
    },
  ),
  route(`DELETE ${place}/memory/:memory`, { query: ["scope"] }, ({ account, ids, query }) => {
    const assistant = account.assistants.get(ids.bot);
    assistant.memories = assistant.memories.filter(
      ({ id, scope }) => id !== ids.memory || (query.scope !== undefined && scope !== query.scope),
    );
    account.assistants.changed();
    return {};
  }),
  route(`DELETE ${place}/conversation`, {}, ({ account, ids }) => {
    const { primaryChatId } = account.assistants.get(ids.bot).bot;
    account.chats.get(primaryChatId).replace({ turns: [], requests: [] });
    return {};
  }),
  route(`GET ${place}/runs`, {}, ({ account, ids }) => account.assistants.get(ids.bot).checks),
  route(`GET ${place}/runs/:run`, {}, ({ account, ids }) => {
    const { briefings } = account.assistants.get(ids.bot);
    const runChatId = briefings.find(({ runId }) => runId === ids.run)?.runChatId;
    if (!runChatId) throw new Refusal(404, "run_not_found");
    return { runChatId };
  }),
  route(`GET ${place}/briefings`, {}, ({ account, ids }) => {
    return { briefings: account.assistants.get(ids.bot).briefings };
  }),

  route(`GET ${place}/actions/:action`, {}, ({ account, ids }) =>
    account.assistants.get(ids.bot).actions.get(ids.action),
  ),
  route(
    `POST ${place}/actions/answer`,
    { body: z.strictObject(decision) },
    ({ account, ids, body }) => account.assistants.get(ids.bot).actions.answer(body, body.decision),
  ),
  route(
    `POST ${place}/actions/execute`,
    { body: z.strictObject({ ...decision, token: text, payload }) },
    ({ account, ids, body }) =>
      account.assistants.get(ids.bot).actions.execute(body, body.token, body.payload),
  ),
  route(
    `POST ${place}/actions/revise`,
    { body: z.strictObject({ ...reviewed, payload }) },
    ({ account, ids, body }) => account.assistants.get(ids.bot).actions.revise(body, body.payload),
  ),

  route(`POST ${place}/inbox`, { body: anything }, nothing),
  route(`POST ${place}/triggers`, { body: anything }, nothing),
  route(`POST ${place}/handoffs`, { body: anything }, nothing),
  route(`POST ${place}/handoffs/:handoff`, { body: anything }, nothing),
  route(`POST ${place}/voice-ticket`, {}, nothing),
  route(
    `POST ${place}/delegate_to_bot`,
    { body: z.strictObject({ targetBotId: recordIdSchema, task: text }), key: "any" },
    ({ account, body: { targetBotId, task } }) => {
      const { primaryChatId } = account.assistants.get(targetBotId).bot;
      account.chats.send(primaryChatId, { text: task });
      return {};
    },
  ),
];
