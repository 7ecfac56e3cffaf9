import { expect, test } from "vitest";
import { serviceForTests } from "../service-for-tests.ts";

const all = serviceForTests();

test("what is chosen while a turn runs holds from the next one on", async () => {
  const change = async (patch: object) =>
    (await all.client.ask("PATCH /v1/sessions/chat", patch)).data.chat;
  await change({ customAgent: "reviewer" });
  all.ada.chats.send("chat", { text: "Go" });
  const chosen = await change({ model: "gemini-4-neon", title: "Harbour" });
  expect(chosen).toMatchObject({ model: "gemini-4-hydrogen", title: "Harbour" });
  expect(chosen.pendingSelection).toEqual({ model: "gemini-4-neon" });
  all.ada.chats.end("chat");
  expect(await change({ customAgent: "" })).not.toHaveProperty("customAgent");
  expect(all.ada.chats.get("chat").summary.model).toBe("gemini-4-neon");
});

test("a chat goes on from an earlier turn, in itself or in another one", async () => {
  for (const text of ["One", "Two", "Three"]) {
    all.ada.chats.send("chat", { text });
    all.ada.chats.end("chat");
  }
  const [, second] = all.ada.chats.get("chat").turns;
  const fork = async (options: object) => {
    const body = { action: "fork", options: { turnId: second!.id, ...options } };
    return (await all.client.ask("POST /v1/sessions/chat/actions", body)).data;
  };
  const branch = await fork({});
  expect([branch.chat.id === "chat", branch.turns.length]).toEqual([false, 2]);
  expect((await fork({ inPlace: true, before: true })).turns).toHaveLength(1);
});
