import { gzipSync } from "node:zlib";
import { expect, onTestFinished, test } from "vitest";
import { startGeminiDouble } from "../../gemini-api.ts";
import { message, PlainBridge } from "../plain-client.ts";
import { serviceForTests } from "../service-for-tests.ts";

const all = serviceForTests();

const ask = (grant: { url: string; token: string }, body: object, isPacked = false) =>
  fetch(grant.url, {
    method: "POST",
    headers: {
      Authorization: `Bearer ${grant.token}`,
      "Content-Type": "application/json",
      ...(isPacked && { "Content-Encoding": "gzip" }),
    },
    body: isPacked ? gzipSync(JSON.stringify(body)) : JSON.stringify(body),
  });

test("a device that works on a turn has the model and the cloud's files, until the turn ends", async () => {
  const gemini = await startGeminiDouble();
  onTestFinished(() => gemini.close());
  all.ada.world.gemini = gemini;
  const bridge = new PlainBridge(all.client);
  await bridge.connect("ada");
  const chat = all.ada.chats.add({ agent: "codex", targetDeviceId: bridge.deviceId });
  chat.files.set("a.txt", Buffer.from("Hello"));
  const said = message("Look");
  const submission = { ...said, selection: { ...said.selection, agent: "codex" } };
  const key = { "Idempotency-Key": said.clientMessageId };
  await all.client.ask(`POST /v1/sessions/${chat.id}/turns`, submission, key);
  const { proxy, workspaceTools, ...start } = await bridge.socket.next("bridge.turn.start");
  expect(start).toMatchObject({ execution: "cloud", billingSource: "codex-account" });

  const content = { contents: [{ role: "user", parts: [{ text: "Hi" }] }] };
  const input = {
    path: "/v1beta/models/gemini-3.8-flash:generateContent",
    method: "POST",
    body: Buffer.from(JSON.stringify(content)).toString("base64"),
  };
  const answer = await ask(proxy, { operation: "model", input }, true);
  expect(await answer.text()).toContain("Hello!");

  const read = { name: "read_file", arguments: { path: "a.txt" } };
  const call = { jsonrpc: "2.0", id: 1, method: "tools/call", params: read };
  const { result } = (await (await ask(workspaceTools, call)).json()) as { result: object };
  expect(result).toEqual({ content: [{ type: "text", text: "Hello" }] });

  all.ada.chats.interrupt(chat.id);
  expect((await ask(workspaceTools, call)).status).toBe(401);
});
