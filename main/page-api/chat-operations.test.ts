import { afterEach, beforeEach, expect, test } from "vitest";
import { ScriptedRuntime } from "../../tests/doubles/scripted-runtime.ts";
import { type TestWorkbench, testWorkbench } from "../../tests/doubles/test-workbench.ts";
import { OpenWindows } from "../open-windows.ts";
import { chatOperations } from "./chat-operations.ts";
import { ChatOwners } from "./chat-owners.ts";

let agent: ScriptedRuntime;
let bench: TestWorkbench;
beforeEach(() => {
  agent = new ScriptedRuntime();
  bench = testWorkbench(agent);
});
afterEach(() => bench.close());

test("a message for a chat that has just begun its next turn waits, and arrives once", async () => {
  const { workbench } = bench;
  const { id } = workbench.chats.create();
  const operations = chatOperations({
    workbench,
    windows: new OpenWindows(),
    owners: new ChatOwners(workbench.store),
    hasDraft: () => false,
    openWindow: async () => undefined,
  });
  const page = {} as Parameters<(typeof operations)["chats:send"]>[0];
  const clientMessageId = "0a0b0c0d-0000-4000-8000-000000000001";
  const send = () => operations["chats:send"](page, id, "And how?", [], null, { clientMessageId });
  const status = () => operations["chats:submission-status"](page, id, clientMessageId);
  agent.play = () => new Promise(() => undefined);
  await workbench.turns.send(id, { text: "Why?" });
  expect(await status()).toBe("absent");
  await send();
  await send();
  expect(workbench.queue.state(id).items).toMatchObject([{ text: "And how?" }]);
  expect(await status()).toBe("accepted");
  agent.turns.get(id)?.end();
  await expect.poll(() => workbench.store.get(id)?.turns.length).toBe(2);
  expect(await status()).toBe("accepted");
});
