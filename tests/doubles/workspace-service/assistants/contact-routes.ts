import { testSettings } from "@zundra/protocol/settings";
import * as z from "zod/mini";
import { PassedOn } from "../transport/passed-on.ts";
import { Refusal } from "../transport/refusal.ts";
import { route } from "../transport/route.ts";

const { calendarHost, inboxMailDomain } = testSettings.web;
const largestPhoto = 4 * 1024 * 1024;
const text = z.string();
const nothing = z.optional(z.strictObject({}));
const place = "/v1/bots/:bot";
const connector = z.discriminatedUnion("action", [
  z.strictObject({ action: z.literal("configure"), credentials: z.record(text, text) }),
  z.strictObject({ action: z.literal("pair") }),
]);

const mailGrant = z.strictObject({
  refreshToken: text,
  clientId: text,
  clientSecret: text,
  scopes: z.array(text),
});

/** How assistants are reached from outside: photo and card, calendar, mail, messengers. */
export const contactRoutes = [
  route(`GET ${place}/contact/avatar`, {}, ({ account, ids }) => {
    const { photo } = account.assistants.get(ids.bot);
    if (!photo) throw new Refusal(404, "avatar_not_found");
    return { mime: "image/png", data: photo };
  }),
  route(
    `PUT ${place}/contact/avatar`,
    { body: z.strictObject({ data: text }) },
    ({ account, ids, body: { data } }) => {
      const photo = data.replace(/^data:[^,]*,/, "");
      if (Buffer.from(photo, "base64").length > largestPhoto)
        throw new Refusal(413, "avatar_too_large");
      // The assistant itself stays as it is: the client's next change names its `updatedAt`.
      account.assistants.get(ids.bot).photo = photo;
      return { mime: "image/png", data: photo };
    },
  ),
  route(
    `POST ${place}/contact/generate`,
    { body: z.strictObject({ prompt: text }) },
    ({ body }) => ({ mime: "image/png", data: Buffer.from(body.prompt).toString("base64") }),
  ),
  route(`GET ${place}/contact/vcard`, {}, ({ account, ids }) => {
    const { name, slug } = account.assistants.get(ids.bot).bot;
    const vcard = `BEGIN:VCARD\r\nVERSION:3.0\r\nFN:${name}\r\nEND:VCARD\r\n`;
    return { vcard, name: `${slug}.vcf` };
  }),
  route(`POST ${place}/contact/welcome`, { body: nothing }, () => ({})),
  route(`POST ${place}/contact/google`, { body: nothing }, () => ({})),

  route(`GET ${place}/calendar`, {}, ({ account, ids }) => {
    return { available: account.assistants.get(ids.bot).feed !== undefined };
  }),
  route(
    `POST ${place}/calendar/feed`,
    { body: z.strictObject({ rotate: z.boolean() }) },
    ({ account, ids, body }) => {
      const assistant = account.assistants.get(ids.bot);
      const { feeds } = account.world;
      if (assistant.feed && !body.rotate) throw new Refusal(409, "calendar_feed_already_exists");
      feeds.delete(assistant.feed ?? "");
      const bytes = crypto.getRandomValues(new Uint8Array(32));
      assistant.feed = Buffer.from(bytes).toString("base64url");
      feeds.set(assistant.feed, assistant.bot.name);
      return { url: `https://${calendarHost}/v1/cal/${assistant.feed}.ics` };
    },
  ),
  route("GET /v1/cal/:feed.ics", { open: true }, ({ account, ids }) => {
    const name = account.world.feeds.get(ids.feed);
    if (name === undefined) throw new Refusal(404, "feed_not_found");
    const calendar = `BEGIN:VCALENDAR\r\nVERSION:2.0\r\nPRODID:${name}\r\nEND:VCALENDAR\r\n`;
    return new PassedOn(new Response(calendar, { headers: { "Content-Type": "text/calendar" } }));
  }),

  route("GET /v1/bots/inbox-handle", { query: ["handle"] }, ({ account, query }) => {
    const bots = account.assistants.list(true);
    const address = bots.find((bot) => bot.inboundEmailAlias)?.inboundEmailAlias;
    if (address) return { address };
    const { handle = account.uid.toLowerCase() } = query;
    return { handle, available: !account.world.handles.has(handle) };
  }),
  route(
    "POST /v1/bots/inbox-handle",
    { body: z.strictObject({ botId: text, handle: text.check(z.regex(/^[a-z0-9._-]{1,32}$/)) }) },
    ({ account, body: { botId, handle } }) => {
      const { handles } = account.world;
      if (handles.has(handle)) throw new Refusal(409, "inbox_handle_taken");
      handles.add(handle);
      const address = `${handle}@${inboxMailDomain}`;
      account.assistants.get(botId).bot.inboundEmailAlias = address;
      account.assistants.changed();
      return { address };
    },
  ),
  ...(["telegram", "slack", "discord"] as const).map((channel) =>
    route(`POST ${place}/connectors/${channel}`, { body: connector }, ({ body }) =>
      body.action === "pair" ? { code: crypto.randomUUID().slice(0, 6) } : {},
    ),
  ),
  route(`GET ${place}/gmail`, {}, ({ account, ids }) => {
    return { connected: account.assistants.get(ids.bot).mail !== undefined };
  }),
  route(
    `POST ${place}/gmail`,
    { body: z.strictObject({ intent: text, allowSend: z.boolean(), allowCalendar: z.boolean() }) },
    () => ({ url: "https://accounts.google.com/o/oauth2/v2/auth?client_id=zundra" }),
  ),
  route(`POST ${place}/gmail/link`, { body: mailGrant }, ({ account, ids, body }) => {
    account.assistants.get(ids.bot).mail = body;
    return {};
  }),
];
