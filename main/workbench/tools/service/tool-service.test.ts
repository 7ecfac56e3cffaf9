import { existsSync } from "node:fs";
import type { JsonSchema } from "@zundra/gateway/tools/definition";
import { expect, test, vi } from "vitest";
import { toolBench } from "../../../../tests/tools/tool-bench.ts";
import type { ToolServiceOptions } from "./service-options.ts";
import type { ToolLease } from "./tool-service.ts";

type WindowCall = NonNullable<ToolServiceOptions["computer"]>["call"];

const ask = ({ connection: { endpoint, token } }: ToolLease, path: string, init?: RequestInit) =>
  fetch(endpoint + path, { headers: { authorization: `Bearer ${token}` }, ...init });

const post = (lease: ToolLease, body: object | string) =>
  ask(lease, "/call", {
    method: "POST",
    body: typeof body === "string" ? body : JSON.stringify(body),
  });

const reading = { name: "read_images", arguments: { path: "/gone.png" }, requestId: "1" };

test("a lease answers its turn, and nobody once the turn has ended", async () => {
  const { lease, beginTurn } = await toolBench();
  const listed = (await (await ask(lease, "/tools")).json()) as { tools: { name: string }[] };
  expect(listed.tools.map(({ name }) => name)).toContain("web_search");
  expect(lease.connection.token).toMatch(/^[\w-]{43}$/);
  expect(lease.mcp.env).toMatchObject({
    ZUNDRA_MEDIA_TOKEN: lease.connection.token,
    GEMINI_API_KEY: "",
    HTTPS_PROXY: "",
    NO_PROXY: "127.0.0.1,localhost,::1",
  });
  await expect(beginTurn()).rejects.toThrow("This media turn already owns a lease.");

  const other = await beginTurn("other");
  await lease.end();
  expect((await post(lease, reading)).status).toBe(401);
  expect(lease.tools()).toEqual([]);
  expect(await lease.call("read_images", {}, "2")).toMatchObject({
    content: [{ text: "This media turn has ended." }],
  });
  expect((await post(other, reading)).status).toBe(200);
  await (await beginTurn()).end();
});

test.each<[string, number, (lease: ToolLease) => Promise<Response>]>([
  ["a token that is too short", 401, (lease) => ask(lease, "/tools", withToken(lease, 42))],
  ["no bearer", 401, (lease) => ask(lease, "/tools", { headers: {} })],
  ["another path", 404, (lease) => ask(lease, "/tools?x")],
  ["a body that is too long", 400, (lease) => post(lease, `"${"a".repeat(1_048_575)}"`)],
  ["a list", 400, (lease) => post(lease, "[]")],
  ["a long id", 400, (lease) => post(lease, { ...reading, requestId: "1".repeat(129) })],
  [
    "another owner",
    401,
    (lease) => post(lease, { ...reading, owner: { chatId: "chat", turnId: "x" } }),
  ],
  [
    "a search for the program itself",
    401,
    (lease) => {
      const owner = { chatId: "chat", turnId: "turn" };
      return post(lease, { ...reading, name: "web_search", owner, nativeRead: true });
    },
  ],
])("%s is refused", async (_what, status, request) => {
  const { lease } = await toolBench();
  const response = await request(lease);
  expect(response.status).toBe(status);
  expect(await response.json()).toMatchObject({ isError: true });
});

const withToken = ({ connection: { token } }: ToolLease, length: number) => ({
  headers: { authorization: `Bearer ${token.slice(0, length)}` },
});

test("who leaves before the answer, or ends the turn, ends the call", async () => {
  const started = vi.fn<() => void>();
  const call = (_owner: unknown, _name: string, _args: unknown, signal: AbortSignal) =>
    new Promise<never>((_resolve, reject) => {
      started();
      signal.addEventListener("abort", () => reject(signal.reason as Error));
    });
  const { lease, told } = await toolBench({
    peers: { call, take: () => ({ text: "", putBack: () => undefined }) },
  });
  const caller = new AbortController();
  const body = JSON.stringify({ name: "list_peer_sessions", arguments: {}, requestId: "1" });
  const left = ask(lease, "/call", {
    method: "POST",
    body,
    signal: caller.signal,
    headers: withToken(lease, 43).headers,
  });
  await vi.waitFor(() => expect(started).toHaveBeenCalledOnce());
  expect((await post(lease, body)).status).toBe(400);
  caller.abort();
  await expect(left).rejects.toThrow("aborted");
  await vi.waitFor(() => expect(told.at(-1)?.[1].error).toEqual({ code: "cancelled" }));

  const ended = lease.call("list_peer_sessions", {}, "2");
  await vi.waitFor(() => expect(started).toHaveBeenCalledTimes(2));
  await lease.end();
  expect((await ended).content).toEqual([{ type: "text", text: "Media request cancelled." }]);
});

test("a turn that is to stop leaves the user's windows at once, while its other calls go on", async () => {
  const call = vi.fn<WindowCall>(
    (_owner, _name, _args, signal) =>
      new Promise((_resolve, reject) => {
        signal.addEventListener("abort", () => reject(signal.reason as Error));
      }),
  );
  const tools = [{ name: "computer_act", description: "", inputSchema: {} }];
  const { lease } = await toolBench({ computer: { tools, call, end: async () => undefined } });
  call.mockRejectedValueOnce(new Error("The window is gone."));
  expect(await lease.call("computer_act", {}, "0")).toMatchObject({
    isError: true,
    content: [{ text: "The window is gone." }],
  });
  const acting = lease.call("computer_act", {}, "1");
  await vi.waitFor(() => expect(call).toHaveBeenCalledTimes(2));
  lease.leaveWindows();
  const cancelled = { content: [{ text: "Media request cancelled." }] };
  expect(await acting).toMatchObject(cancelled);
  expect(await lease.call("computer_act", {}, "2")).toMatchObject({ isError: true });
  expect(call).toHaveBeenCalledTimes(2);
  expect(await lease.call("read_images", { path: "/gone.png" }, "3")).not.toMatchObject(cancelled);
});

test("the agent sees a window's picture, and the chat keeps none", async () => {
  const screenshot = { mimeType: "image/png", data: "PNG", width: 8, height: 6 };
  const call = async () => ({ status: "ready", screenshot });
  const tools = [{ name: "computer_snapshot", description: "", inputSchema: {} }];
  const { lease, told } = await toolBench({
    computer: { tools, call, end: async () => undefined },
  });
  const { content } = await lease.call("computer_snapshot", {}, "1");
  expect(content).toContainEqual({ type: "image", mimeType: "image/png", data: "PNG" });
  expect(told).toMatchObject([["result", { screenshot: { width: 8, height: 6 } }]]);
  expect(JSON.stringify(told)).not.toContain("PNG");
});

test("the service stops with all turns, and begins anew", async () => {
  const { service, lease, beginTurn } = await toolBench();
  const late = beginTurn("late");
  const stopped = service.stop();
  await expect(beginTurn("later")).rejects.toThrow("The media bridge is stopping.");
  await expect(late).rejects.toThrow("The media bridge stopped before this turn started.");
  await stopped;
  await service.stop();
  await expect(ask(lease, "/tools")).rejects.toThrow("fetch failed");
  expect((await ask(await beginTurn(), "/tools")).status).toBe(200);
});

const descriptions = async (options: Parameters<typeof toolBench>[0]) =>
  (await toolBench(options)).lease.tools().map(({ description }) => description);

test("who pays stands in the descriptions", async () => {
  const onCredits = await descriptions({ getApiBillingSource: () => "zundra-credits" });
  expect(onCredits.join()).toContain("requires a Zundra credits (Google API) key");

  const tool = { name: "later", description: "Ask the Google API key", inputSchema: {} };
  const subscriptionClient = { stop: () => Promise.resolve() } as never;
  const onSubscription = await descriptions({
    getKey: () => null,
    subscriptionClient,
    isGoogleSubscriptionAvailable: () => true,
    additionalTools: [tool],
  });
  expect(onSubscription).toContain("Ask the Google AI subscription");
  expect(onSubscription.join()).toContain("requires a Google API key");
});

test("an additional tool may come twice, but not with other arguments", async () => {
  const { service } = await toolBench();
  const [known] = service.tools();
  const begin = (inputSchema: JsonSchema, turnId: string) =>
    service.beginTurn({ chatId: "c", turnId, additionalTools: [{ ...known!, inputSchema }] });
  const lease = await begin(known!.inputSchema, "1");
  expect(lease.tools()).toHaveLength(service.tools().length);
  await expect(begin({}, "2")).rejects.toThrow("The additional tool contract changed.");
});

test("mail of other chats comes with an answer, and goes back if nobody gets that", async () => {
  const putBack = vi.fn<() => void>();
  const call = vi.fn<() => Promise<Record<string, unknown>>>(() =>
    Promise.resolve({ sessions: [] }),
  );
  const { lease } = await toolBench({
    peers: { call, take: () => ({ text: "Hello from chat 2", putBack }) },
  });
  const order = { name: "list_peer_sessions", arguments: {}, requestId: "1" };
  expect(await (await post(lease, order)).json()).toMatchObject({ mail: "Hello from chat 2" });
  expect(await lease.call(order.name, {}, "2")).toMatchObject({ mail: "Hello from chat 2" });
  const ended = new AbortController();
  call.mockImplementationOnce(() => {
    ended.abort();
    return Promise.resolve({ sessions: [] });
  });
  expect(await lease.call(order.name, {}, "3", ended.signal)).not.toHaveProperty("mail");
  expect(putBack).not.toHaveBeenCalled();
});

test("what tools make lies in a folder of the turn that only its user can read", async () => {
  const { lease, root } = await toolBench();
  const chart = { labels: ["a"], datasets: [{ label: "b", data: [1] }] };
  const { structuredContent } = await lease.call("render_chart", chart, "1");
  const { htmlPath } = structuredContent as { htmlPath: string };
  expect(existsSync(htmlPath)).toBe(true);
  expect(htmlPath.slice(root.length)).toMatch(
    /^\/artifacts\/media\/[\da-f]{64}\/[\da-f]{64}\/[\da-f-]{36}\.html$/,
  );
});
