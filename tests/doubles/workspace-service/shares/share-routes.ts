import { recordIdSchema } from "@zundra/protocol/schemas";
import * as z from "zod/mini";
import { route } from "../transport/route.ts";

const text = z.string();
const flag = z.optional(z.boolean());
const choice = {
  kind: z.enum(["a", "c"]),
  redact: flag,
  allowFork: flag,
  expiresAt: z.optional(z.nullable(z.number())),
  password: z.optional(text),
  removePassword: flag,
  expectedGeneration: z.optional(z.int()),
};
const ids = z.optional(z.array(recordIdSchema));
const shareChoice = z.strictObject({ ...choice, turnIds: ids, assetIds: ids });
export type ShareChoice = z.infer<typeof shareChoice>;

const sharePayload = z.strictObject({
  chatKey: text,
  title: text,
  createdAt: text,
  ...choice,
  turns: z.array(z.looseObject({ id: text })).check(z.maxLength(1000)),
  assets: z
    .array(
      z.strictObject({
        id: text.check(z.regex(/^[0-9a-f]{32}$/)),
        turnId: text,
        itemId: text,
        source: z.enum(["uploaded", "generated"]),
        name: text,
        mime: text,
        interactive: z.boolean(),
        contentBase64: text,
        frameContentBase64: z.optional(text),
      }),
    )
    .check(z.maxLength(64)),
});
export type SharePayload = z.infer<typeof sharePayload>;

const place = "/v1/sessions/:chat";
export const shareRoutes = [
  route(`GET ${place}/share-options`, {}, ({ account, ids }) =>
    account.shares.options(account.chats.get(ids.chat)),
  ),
  route(`POST ${place}/shares`, { body: shareChoice, key: "any" }, ({ account, ids, body }) =>
    account.shares.publishChat(account.chats.get(ids.chat), body),
  ),
  route(
    `PATCH ${place}/shares/:share`,
    { body: shareChoice, key: "any" },
    ({ account, ids, body }) =>
      account.shares.publishChat(account.chats.get(ids.chat), body, ids.share),
  ),
  route("GET /v1/shares", { query: ["chatId"] }, ({ account, query }) => {
    return { shares: account.shares.of(query.chatId ?? "") };
  }),
  route("POST /v1/shares", { body: sharePayload, key: "any" }, ({ account, body }) =>
    account.shares.publishPayload(body),
  ),
  route("PATCH /v1/shares/:share", { body: sharePayload, key: "any" }, ({ account, ids, body }) =>
    account.shares.publishPayload(body, ids.share),
  ),
  route("DELETE /v1/shares/:share", {}, ({ account, ids }) => {
    account.shares.revoke(ids.share);
    return {};
  }),
  route(
    "POST /v1/shares/:share/fork",
    { body: z.strictObject({ ticket: text }) },
    ({ account, ids, body }) => account.shares.fork(ids.share, body.ticket),
  ),
];
