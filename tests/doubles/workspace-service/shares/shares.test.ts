import { expect, test } from "vitest";
import { PlainClient } from "../plain-client.ts";
import { serviceForTests } from "../service-for-tests.ts";

const all = serviceForTests();

test("a chat is shared as its owner says, and for as long", async () => {
  for (const text of ["Where is it?", "My password: harbour-1843"]) {
    all.ada.chats.send("chat", { text });
    all.ada.chats.end("chat");
  }
  const place = "/v1/sessions/chat/shares";
  const share = (line: string, body: object) =>
    all.client.ask(line, body, { "Idempotency-Key": crypto.randomUUID() });
  const { turns } = (await all.client.ask("GET /v1/sessions/chat/share-options")).data;
  expect(turns.map(({ secret }: { secret: boolean }) => secret)).toEqual([false, true]);
  const refused = await share(`POST ${place}`, { kind: "c" });
  expect(refused.data.error.code).toBe("share_secret_review_required");

  const choice = { kind: "c", turnIds: [turns[0].id], allowFork: true, password: "open" };
  const { data: made } = await share(`POST ${place}`, choice);
  expect(made).toMatchObject({ protected: true, generation: 1 });
  const kept = all.ada.world.shares.get(made.id)!;
  expect(JSON.stringify(kept.content)).not.toContain("harbour");
  const change = { ...choice, expectedGeneration: 0 };
  const late = await share(`PATCH ${place}/${made.id}`, change);
  expect(late.data.error.code).toBe("share_generation_changed");

  const eve = new PlainClient(all.service, "eve");
  const fork = (ticket: string) => eve.ask(`POST /v1/shares/${made.id}/fork`, { ticket });
  expect((await fork("guess")).status).toBe(403);
  const { chatId } = (await fork(kept.ticket)).data;
  const { data: branch } = await eve.ask(`GET /v1/sessions/${chatId}`);
  expect(branch.turns).toMatchObject([{ items: [{ text: "Where is it?" }] }]);
  await all.client.ask(`DELETE /v1/shares/${made.id}`);
  expect((await fork(kept.ticket)).status).toBe(404);
});
