import { existsSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { setTimeout as sleep } from "node:timers/promises";
import type { TurnItem } from "@zundra/protocol/records/turn";
import { expect, test as inTurn, vi } from "vitest";
import { gatewayFunctions } from "../../main/workbench/tools/gateway-functions.ts";
import { webDouble } from "../doubles/web-double.ts";
import { engineWorkbench } from "../engine-workbench.ts";

/** They mostly wait for their agents, which they do side by side. */
const test = inTurn.concurrent;

const invoke = (Role: string, Prompt: string) => ({
  name: "invoke_subagent",
  args: { TypeName: "research", Role, Prompt, Background: true },
});
const search = (query: string) => ({ name: "search_web", args: { query } });
const inBackground = (CommandLine: string) => ({
  name: "run_command",
  args: { CommandLine, Background: true },
});

const found = (query: string) => ({
  tool: "search_web",
  status: "completed",
  result: {
    structuredContent: {
      query,
      sources: [{ url: "https://example.com/", title: "An example" }],
    },
  },
});
const said = (text: string) => ({ type: "agentMessage", text });
const isHelper = ({ type }: TurnItem) => type === "collaborationAgent";

/** All that has worked in the turn, whoever tells of it. */
function expectAll(items: readonly TurnItem[]): void {
  expect(items.filter(isHelper)).toMatchObject([
    { name: "Scout", role: "research", status: "completed" },
    { name: "Reader", status: "completed" },
  ]);
  const [scout, reader] = items.filter(isHelper);
  expect(scout?.items).toMatchObject([said("I look."), { tool: "list_dir" }, said("Nothing.")]);
  expect(reader?.items).toMatchObject([found("beans"), said("Green ones.")]);
  expect(items.find(({ tool }) => tool === "search_web")).toMatchObject(found("soil"));
  expect(items.find(({ type }) => type === "backgroundTask")).toMatchObject({
    status: "completed",
    output: "growing\ngrown\n",
  });
}

test.for(["1.5.9", "1.5.27"])(
  "what helpers say, commands print and searches find is shown, though the messages of %s leave it out",
  async (version, context) => {
    const bench = await engineWorkbench(context, { version });
    bench.gemini.script("Delegate", [
      { calls: [invoke("Scout", "Look around"), invoke("Reader", "Find beans")] },
      { calls: [inBackground("echo growing; sleep 0.5; echo grown"), search("soil")] },
      { text: "They are at work." },
    ]);
    const look = { name: "list_dir", args: { DirectoryPath: "." } };
    bench.gemini.script("Look around", [{ text: "I look.", calls: [look] }, { text: "Nothing." }]);
    bench.gemini.script("Find beans", [{ calls: [search("beans")] }, { text: "Green ones." }]);
    const { id } = bench.chat({ permission: "full" });
    const turn = await bench.take(id, "Delegate");
    expect(turn.status).toBe("completed");

    expectAll(turn.items);
    await bench.restart();
    expectAll((await bench.workbench.store.open(id)).turns[0]?.items ?? []);
    expect(bench.engine.faults()).toEqual([]);
    expect(bench.problems).toEqual([]);
  },
);

const waitFor = (name: string) =>
  `echo waits; until [ -e ${name} ]; do sleep 0.05; done; touch ${name}-seen`;

test("a command and a helper are read, told something and stopped while they work", async (context) => {
  const bench = await engineWorkbench(context, { version: "1.5.27" });
  const { gemini, folder, workbench } = bench;
  gemini.script("Delegate", [
    { calls: [invoke("Scout", "Wait for rain"), inBackground(waitFor("sun"))] },
    { text: "They wait." },
  ]);
  const wait = { name: "run_command", args: { CommandLine: waitFor("rain") } };
  gemini.script("Wait for rain", [{ calls: [wait] }, { text: "It rains." }]);
  const { id } = bench.chat({ permission: "full" });
  const ended = bench.ending(id);
  await workbench.turns.send(id, { text: "Delegate" });
  const find = (type: string) =>
    vi.waitUntil(
      () =>
        workbench.store
          .get(id)
          .turns[0]?.items.find((item) => item.type === type && item.status === "inProgress"),
      { timeout: 20_000 },
    );
  const helper = await find("collaborationAgent");
  const task = await find("backgroundTask");
  const { taskId = "" } = task;
  await vi.waitFor(async () =>
    expect(await workbench.tasks.background(id, taskId, "output")).toEqual({
      text: "waits\n",
      status: "inProgress",
      truncated: false,
    }),
  );
  for (const text of ["Look up", "Look up"]) {
    await workbench.tasks.act(id, helper.threadId ?? "", "message", text);
  }
  expect(
    workbench.store.get(id).turns[0]?.items.find((item) => item.id === helper.id),
  ).toMatchObject({
    pendingMessages: [{ text: "Look up" }, { text: "Look up" }],
  });
  expect(await workbench.tasks.background(id, taskId, "stop")).toMatchObject({
    status: "interrupted",
  });
  await workbench.tasks.act(id, helper.threadId ?? "", "stop");
  const { items, status } = await ended;
  expect(status).toBe("completed");
  expect(items.find((item) => item.id === helper.id)).toMatchObject({
    status: "interrupted",
    items: [{ type: "commandExecution", status: "interrupted" }],
  });
  expect(items.find((item) => item.id === task.id)).toMatchObject({ status: "interrupted" });
  for (const name of ["rain", "sun"]) writeFileSync(join(folder, name), "");
  await sleep(300);
  expect(["rain-seen", "sun-seen"].filter((name) => existsSync(join(folder, name)))).toEqual([]);
  await expect(workbench.tasks.background(id, taskId, "output")).rejects.toThrow(
    "no longer connected",
  );
  expect(bench.engine.faults()).toEqual([]);
});

test("a helper's command that waits for the user's answer is shown once", async (context) => {
  const bench = await engineWorkbench(context, { version: "1.5.27" });
  const { gemini, workbench } = bench;
  gemini.script("Delegate", [{ calls: [invoke("Scout", "Make rain")] }, { text: "Soon." }]);
  const touch = { name: "run_command", args: { CommandLine: "touch rain" } };
  gemini.script("Make rain", [{ calls: [touch] }, { text: "It rains." }]);
  const ended = bench.take(bench.chat({ permission: "ask" }).id, "Delegate");
  await workbench.requests.answer((await bench.asked()).id, { decision: "accept" });
  const { id, chatId, params } = await bench.asked();
  const steps = () => workbench.store.get(chatId).turns[0]?.items.find(isHelper)?.items;
  // The engine's own record of it has come.
  await vi.waitUntil(() => steps()?.[0]?.command === "touch rain");
  expect(steps()).toMatchObject([{ id: params.itemId }]);
  await workbench.requests.answer(id, { decision: "accept" });
  expect((await ended).status).toBe("completed");
});

const readImages = (args: Record<string, unknown>) => ({
  name: "mcp_zundra_tools_read_images",
  args,
});

// On a busy computer the second call may come too late to be read with the first.
test(
  "pictures that an agent asks for in several calls at once are read together, once",
  { retry: 2 },
  async (context) => {
    const bench = await engineWorkbench(
      { ...context, toolGateway: gatewayFunctions(webDouble({})) },
      { version: "1.5.27" },
    );
    const { gemini, folder } = bench;
    const [first, second] = ["beans", "peas"].map((name, index) => {
      const path = join(folder, `${name}.png`);
      writeFileSync(path, Buffer.from(`89504e470d0a1a0a000${index}`, "hex"));
      return path;
    });
    gemini.script("Compare them", [
      {
        calls: [readImages({ paths: [first] }), readImages({ path: second })],
      },
      { text: "They differ." },
    ]);
    const { status, items } = await bench.take(
      bench.chat({ permission: "full" }).id,
      "Compare them",
    );
    expect(status).toBe("completed");
    const results = items.flatMap(({ mediaResult }) => mediaResult ?? []);
    const tasks = [{ id: "image-1" }, { id: "image-2" }];
    expect(results).toMatchObject([{ tasks }, { tasks }]);
    expect(JSON.stringify(results).match(/"reused":true/g)).toHaveLength(1);
    const { contents } = gemini.contentRequests().at(-1) as unknown as { contents: unknown };
    expect(JSON.stringify(contents).match(/"inlineData"/g)).toHaveLength(2);
    expect(bench.engine.faults()).toEqual([]);
  },
);
