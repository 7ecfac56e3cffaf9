import { expect, test } from "vitest";
import { serviceForTests } from "../service-for-tests.ts";

const all = serviceForTests();

test("the chief of staff is there from the beginning, and changes are never lost", async () => {
  const { data: chief } = await all.client.ask("POST /v1/bots/chief", {});
  expect((await all.client.ask("POST /v1/bots/chief", {})).data).toEqual(chief);
  const place = `PATCH /v1/bots/${chief.id}`;
  const rename = { settings: { name: "Grace" }, expectedUpdatedAt: chief.updatedAt };
  expect((await all.client.ask(place, rename)).data.name).toBe("Grace");
  expect((await all.client.ask(place, rename)).data.error.code).toBe("revision_conflict");
  const key = { "Idempotency-Key": crypto.randomUUID() };
  const { data } = await all.client.ask("POST /v1/bots", { slug: chief.slug, name: "Other" }, key);
  expect(data.error.code).toBe("bot_slug_taken");
  expect((await all.client.ask(`GET /v1/sessions/${chief.primaryChatId}`)).status).toBe(200);
});

test("an action is carried out once, and as the user has seen it", async () => {
  const bot = all.ada.assistants.add({ name: "Grace" });
  const { actions } = all.ada.assistants.get(bot.id);
  const payload = { recipient: "eve@example.org", body: "Hi" };
  const { id, runId, action, payloadSha256 } = actions.prepare("gmail.send", payload);
  const seen = { id, runId, action, payloadSha256 };
  const act = (verb: string, body: object) =>
    all.client.ask(`POST /v1/bots/${bot.id}/actions/${verb}`, body);

  const next = { ...payload, body: "Hello" };
  const { data: revised } = await act("revise", { ...seen, payload: next });
  const approve = { ...seen, decision: "approve" };
  expect((await act("answer", approve)).data.error.code).toBe("revision_conflict");
  const approved = { ...approve, payloadSha256: revised.payloadSha256 };
  const { token } = (await act("answer", approved)).data;
  const execute = { ...approved, token, payload: next };
  expect((await act("execute", { ...execute, payload })).data.error.code).toBe("revision_conflict");
  expect((await act("execute", execute)).data).toEqual({});
  expect((await act("execute", execute)).data.error.code).toBe("revision_conflict");
  expect(actions.done).toEqual([{ action: "gmail.send", payload: next }]);
});

test("a calendar has one address, and an old one ends", async () => {
  const { id } = all.ada.assistants.chief();
  const feed = (rotate: boolean) => all.client.ask(`POST /v1/bots/${id}/calendar/feed`, { rotate });
  const read = (url: string) => fetch(all.service.url + new URL(url).pathname);
  const { url } = (await feed(false)).data;
  expect(await (await read(url)).text()).toContain("BEGIN:VCALENDAR");
  expect((await feed(false)).data.error.code).toBe("calendar_feed_already_exists");
  expect((await feed(true)).data.url).not.toBe(url);
  expect((await read(url)).status).toBe(404);
});
