import { mkdtempSync, readdirSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import type { RequestAnswer } from "@zundra/protocol/records/chat-input";
import type { TurnItem } from "@zundra/protocol/records/turn";
import { afterEach, beforeEach, expect, onTestFinished, test } from "vitest";
import { type ScriptedTurn, ScriptedRuntime } from "../../../tests/doubles/scripted-runtime.ts";
import type { Deed } from "../permissions/decide.ts";
import { type TestWorkbench, testWorkbench } from "../../../tests/doubles/test-workbench.ts";

let agent: ScriptedRuntime;
let bench: TestWorkbench;
let chatId: string;
let turn: ScriptedTurn;

beforeEach(async () => {
  agent = new ScriptedRuntime(() => new Promise(() => undefined));
  bench = testWorkbench(agent);
  chatId = bench.workbench.chats.create().id;
  await bench.workbench.turns.send(chatId, { text: "Hi" });
  turn = agent.turns.get(chatId)!;
});
afterEach(() => bench.close());

const requests = () => bench.workbench.requests;
const chat = () => bench.workbench.store.get(chatId);
const lastItem = () => chat().turns[0]?.items.at(-1);
const question = { id: "colour", question: "Which colour?", options: [{ label: "Red" }] };

test.each<[string, Record<string, unknown>, RequestAnswer, Partial<TurnItem>]>([
  [
    "approval",
    {},
    { decision: "acceptForSession" },
    { type: "approvalReceipt", decision: "accept" },
  ],
  ["approval", {}, { decision: "cancel" }, { type: "approvalReceipt", decision: "decline" }],
  [
    "question",
    { questions: [question] },
    { decision: "accept", answers: { colour: "Red" } },
    { tool: "ask_question", status: "completed" },
  ],
])("an answered %s stays in the turn", async (_kind, params, answer, item) => {
  const method = `item/tool/request${params.questions ? "UserInput" : "Approval"}`;
  const answered = turn.ask(method, params);
  expect(chat().status).toBe("waiting");
  const [request] = requests().pending(chatId);
  await requests().answer(request!.id, answer);
  expect(await answered).toEqual(answer);
  expect(lastItem()).toMatchObject(item);
  expect(chat().status).toBe("running");
  await expect(requests().answer(request!.id, answer)).rejects.toThrow("no longer waiting");
});

test("the user sees what an agent asks about, and can undo it", async () => {
  const changes = [{ path: "notes.txt", kind: "update", diff: "-a\n+b" }];
  turn.item({ id: "change", type: "fileChange", status: "inProgress", changes });
  void turn.ask("item/fileChange/requestApproval", { itemId: "change" });
  expect(requests().pending()[0]?.params.changes).toEqual(changes);
});

test("a question that can't be answered stays; its turn's end or its agent closes it", async () => {
  void turn.ask("item/tool/requestApproval", {}, "first");
  void turn.ask("item/tool/requestApproval", {}, "second");
  const answer = agent.answer.bind(agent);
  agent.answer = () => {
    throw new Error("Not now.");
  };
  const [first] = requests().pending();
  await expect(requests().answer(first!.id, {})).rejects.toThrow("Not now.");
  agent.answer = answer;
  await requests().answer(first!.id, {});
  expect(chat().status).toBe("waiting");
  turn.tell({ type: "request-cancelled", requestId: "second" });
  expect([chat().status, requests().pending()]).toEqual(["running", []]);

  const { workbench, events } = bench;
  const decision = requests().ask(chat(), chat().turns[0]!, { method: "own", params: {} });
  await workbench.steering.interrupt(chatId);
  expect(await decision).toBe("cancel");
  expect(events.filter(({ type }) => type === "request-resolved")).toHaveLength(3);
});

test("the user hears only of what isn't decided for them, and of some things once a turn", async () => {
  const ask = (deed: Deed) =>
    requests().ask(chat(), chat().turns[0]!, { method: "own", params: {}, deed });
  chat().permission = "edit";
  expect(await ask({ kind: "toolMake" })).toBe("accept");
  const clicks: Deed = { kind: "toolAct", askedOnceAs: "clicks" };
  const first = ask(clicks);
  expect(requests().pending()).toMatchObject([{ deed: "toolAct" }]);
  await requests().answer(requests().pending()[0]!.id, { decision: "accept" });
  expect([await first, await ask(clicks)]).toEqual(["accept", "accept"]);
  chat().turns[0]!.executionMode = "plan";
  expect(await ask(clicks)).toBe("decline");
  expect(requests().pending()).toEqual([]);
});

test("a file that may be written finds its folder, and one that was never written leaves none", async () => {
  const folder = mkdtempSync(join(tmpdir(), "requests-"));
  onTestFinished(() => rmSync(folder, { recursive: true }));
  const change = async (name: string, decision: "accept" | "decline") => {
    const path = join(folder, name);
    const changes = [{ path, kind: "add", diff: "+a" }];
    const deed: Deed = { kind: "change" };
    const asked = requests().ask(chat(), chat().turns[0]!, {
      method: "own",
      params: { changes },
      deed,
    });
    await requests().answer(requests().pending()[0]!.id, { decision });
    await asked;
    return path;
  };
  await change("refused/a", "decline");
  await change("unused/deep/a", "accept");
  writeFileSync(await change("used/deep/a", "accept"), "a");
  expect(readdirSync(folder)).toEqual(["unused", "used"]);
  await bench.workbench.steering.interrupt(chatId);
  expect(readdirSync(folder)).toEqual(["used"]);
});
