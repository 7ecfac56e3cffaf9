import type { ChatOptions } from "@zundra/protocol/records/chat-input";
import type { TurnItem, TurnRecord } from "@zundra/protocol/records/turn";
import { expect, onTestFinished, test, vi } from "vitest";
import { ScriptedRuntime, type ScriptedTurn } from "../../../tests/doubles/scripted-runtime.ts";
import { testWorkbench } from "../../../tests/doubles/test-workbench.ts";
import { bird } from "../../../tests/tools/media-files.ts";
import { type GatewayFunctions, gatewayFunctions } from "./gateway-functions.ts";

const runGeminiImageGeneration = () =>
  Promise.resolve({
    imageB64: bird.toString("base64"),
    mime: "image/png",
    source: "gemini" as const,
  });

/** A chat whose agent is in the middle of a turn. */
async function openTurn(options: ChatOptions = {}, functions: Partial<GatewayFunctions> = {}) {
  const runtime = new ScriptedRuntime();
  let playing!: ScriptedTurn;
  let finish!: () => void;
  runtime.play = (turn) => {
    playing = turn;
    return new Promise((resolve) => (finish = resolve));
  };
  const { workbench, events, close } = testWorkbench(runtime, {
    computer: {
      tools: [{ name: "computer_snapshot", description: "", inputSchema: { type: "object" } }],
      call: async () => ({
        status: "ready",
        snapshot: "@e1",
        screenshot: { data: "AA", width: 8 },
      }),
      end: async () => {},
    },
    toolGateway: { ...gatewayFunctions(), runGeminiImageGeneration, ...functions },
    paying: {
      getKey: () => "key",
      getCapabilities: () => ({
        googleSearch: true,
        urlContext: true,
        imageGeneration: true,
        chartRendering: true,
      }),
    },
  });
  onTestFinished(close);
  const { id: chatId } = workbench.chats.create(options);
  await workbench.turns.send(chatId, { text: "Begin" });
  const turn = workbench.store.get(chatId).turns[0] as TurnRecord;
  const call = (tool: string, args: object, callId = `${Math.random()}`) =>
    workbench.tools.forCodex.call({
      chatId,
      turnId: turn.id,
      callId,
      tool,
      arguments: args,
    });
  return { workbench, events, turn, call, playing, finish, chatId };
}

const chart = { labels: ["a"], datasets: [{ label: "b", data: [1] }] };
const declined = [{ type: "inputText", text: "The user declined this tool call." }];

test("the user is asked once for all tools of a chat", async () => {
  const { workbench, call, turn, finish, chatId } = await openTurn({ permission: "ask" });
  const answer = async (decision: "accept" | "acceptForSession" | "decline") => {
    const [asked] = await vi.waitUntil(() => {
      const open = workbench.requests.pending(chatId);
      return open.length > 0 && open;
    });
    expect(asked).toMatchObject({
      method: "item/tool/requestApproval",
      params: { toolName: "render_chart", serverName: "zundra_tools", input: chart },
    });
    await workbench.requests.answer(asked!.id, { decision });
  };
  const refused = call("render_chart", chart);
  await answer("decline");
  expect(await refused).toEqual({ success: false, contentItems: declined });
  for (const decision of ["accept", "acceptForSession"] as const) {
    const allowed = call("call", { name: "render_chart", arguments: chart });
    await answer(decision);
    expect(await allowed).toMatchObject({ success: true });
  }
  expect(await call("render_chart", chart)).toMatchObject({ success: true });
  expect(await call("list_tools", {})).toMatchObject({ success: true });

  finish();
  await vi.waitUntil(() => turn.status === "completed");
  await expect(call("render_chart", chart)).rejects.toThrow("The turn has ended.");
});

test.each([
  ["the user's account at Google", "google_workspace", "gmail_draft", "drive_search"],
  ["planned work", "schedule_task", "create", "list"],
])("what changes %s is asked each time, but with full access", async (_what, tool, write, read) => {
  const { workbench, call, finish, chatId } = await openTurn({ permission: "edit" });
  const change = async (decision: "acceptForSession" | "decline") => {
    const made = call(tool, { action: write });
    const [asked] = await vi.waitUntil(() => {
      const open = workbench.requests.pending(chatId);
      return open.length > 0 && open;
    });
    await workbench.requests.answer(asked!.id, { decision });
    return made;
  };
  expect(await change("acceptForSession")).not.toMatchObject({ contentItems: declined });
  expect(await change("decline")).toMatchObject({ contentItems: declined });
  await call(tool, { action: read });
  workbench.store.get(chatId).permission = "full";
  await call(tool, { action: write });
  expect(workbench.requests.pending(chatId)).toEqual([]);
  finish();
});

test("what a window shows is told once", async () => {
  const { call, finish } = await openTurn({ permission: "full" });
  const { contentItems } = await call("computer_snapshot", {});
  expect(contentItems).toEqual([
    { type: "inputText", text: '{"status":"ready","snapshot":"@e1","screenshot":{"width":8}}' },
    { type: "inputImage", imageUrl: "data:image/png;base64,AA" },
  ]);
  finish();
});

test("a turn that ends takes its questions with it", async () => {
  const { workbench, call, finish, chatId } = await openTurn({ permission: "ask" });
  const waiting = call("render_chart", chart);
  await vi.waitUntil(() => workbench.requests.pending(chatId).length > 0);
  finish();
  expect(await waiting).toEqual({ success: false, contentItems: declined });
});

test("while an agent plans, tools that change something are refused unasked", async () => {
  const { call, finish } = await openTurn({ permission: "ask", executionMode: "plan" });
  expect(await call("generate_image", { prompt: "a cloud" })).toMatchObject({ success: false });
  expect(await call("render_chart", chart)).toMatchObject({ success: true });
  finish();
});

test("a picture becomes an item of the turn and an entry of the ledger, once", async () => {
  const { workbench, events, call, turn, playing, finish } = await openTurn({ permission: "full" });
  const item = { type: "dynamicToolCall", id: "call-1", namespace: "zundra_tools" };
  const args = { prompt: "a bird" };
  playing.item({ ...item, tool: "generate_image", arguments: args, status: "inProgress" });
  await call("generate_image", args, "call-1");
  expect(turn.items.at(-1)).toMatchObject({ type: "generatedImage", billing: "Google API" });
  expect(turn.items.find(({ id }) => id === "call-1")).toMatchObject({
    mediaResult: { tool: "generate_image", requestId: "call-1" },
  });
  await vi.waitUntil(() => events.some(({ type }) => type === "usage-updated"));
  const { path } = turn.items.at(-1) as TurnItem & { path: string };

  // What the agent has seen isn't kept a second time.
  const contentItems = [
    { type: "inputText", text: "x" },
    { type: "inputImage", imageUrl: "data:" },
  ];
  playing.item({ ...item, id: "call-2", tool: "read_images", contentItems } as never);
  expect(turn.items.at(-1)).toMatchObject({ contentItems: [{ type: "inputText" }] });
  expect(await call("read_images", { path })).toMatchObject({
    contentItems: [{ type: "inputText" }, { type: "inputImage" }, { type: "inputText" }],
  });
  finish();
  await workbench.usage.flush();
});

test("what a call has cost before its turn was over is in the ledger", async () => {
  const InteractionsClient = vi.fn<
    (options: { onUsage?: (usage: unknown, model: string) => void }) => void
  >(function ask({ onUsage }) {
    onUsage?.({ promptTokenCount: 5 }, "gemini-4-neon");
  });
  const runGeminiWebSearch = vi.fn<() => Promise<never>>(() => new Promise(() => undefined));
  const { workbench, call, finish } = await openTurn(
    { permission: "full" },
    {
      InteractionsClient: InteractionsClient as never,
      runGeminiWebSearch,
    },
  );
  const record = vi.spyOn(workbench.usage, "record");
  void call("web_search", { query: "rain" });
  await vi.waitFor(() => expect(runGeminiWebSearch).toHaveBeenCalled());
  finish();
  await vi.waitFor(() =>
    expect(record).toHaveBeenCalledExactlyOnceWith(
      expect.objectContaining({ status: "cancelled", billing: "google-api" }),
    ),
  );
});

test("searches of the gateways meet their items, whichever comes first", async () => {
  const { workbench, turn, playing, finish } = await openTurn();
  const { hearCoreSearch, hearClaudeSearch } = workbench.tools;
  const [a, b] = [{ url: "https://a.example/" }, { url: "https://b.example/" }];
  const entry = (id: string, text: string, sources = [a]) => ({
    id,
    query: "rain today",
    queries: ["rain today"],
    text,
    sources,
    status: "completed",
  });
  hearCoreSearch(entry("early", "12 mm"));
  const search = { type: "webSearch", query: "rain", status: "inProgress" };
  playing.item({ ...search, id: "early" });
  playing.item({ ...search, id: "late" });
  hearCoreSearch(entry("late", "12 mm"));
  hearCoreSearch(entry("late", "12", [b, { ...a, title: "A" } as never]));
  const known = { query: "rain today", result: "12 mm", status: "completed" };
  expect(turn.items.slice(1)).toMatchObject([
    { ...known, id: "early", results: [a] },
    { ...known, id: "late", results: [{ ...a, title: "A" }, b] },
  ]);

  // Claude Code tells no item for its searches: one comes before the answer.
  playing.say("It rains.");
  hearClaudeSearch(playing.input.searchOwner ?? "", entry("claude", "12 mm"));
  expect(turn.items.map(({ id }) => id).slice(1, 4)).toEqual(["early", "late", "claude"]);
  finish();
  await vi.waitUntil(() => turn.status === "completed");
  hearClaudeSearch(playing.input.searchOwner ?? "", entry("after", "12 mm"));
  expect(turn.items).toHaveLength(5);
});
