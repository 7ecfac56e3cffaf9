import { request as httpRequest } from "node:http";
import { visibleChatModelIds } from "@zundra/protocol/models";
import { closeServer, listenOnLoopback } from "@zundra/system/loopback-server";
import { expect, onTestFinished, test, vi } from "vitest";
import { startGeminiDouble } from "../../../../tests/doubles/gemini-api.ts";
import { createClaudeGateway } from "../claude-gateway.ts";
import type { GatewayOptions } from "../gateway-options.ts";
import { setActiveGeminiModels } from "../model-choice.ts";
import { createOpenAIProviderGateway } from "../openai-gateway.ts";

const model = "gemini-4-neon";

/** Listens for one test; gives the port and how Claude Code would ask there. */
async function openClaude(options: Partial<GatewayOptions> = {}) {
  const server = createClaudeGateway({
    apiKey: () => "key",
    getCapabilities: () => ({}),
    localToken: "token",
    ...options,
  });
  const port = await listenOnLoopback(server);
  onTestFinished(() => closeServer(server));
  const ask = (body: object, path = "", signal?: AbortSignal) =>
    fetch(`http://127.0.0.1:${port}/v1/messages${path}`, {
      method: "POST",
      headers: { "x-api-key": "token" },
      body: JSON.stringify({ model, max_tokens: 100, messages: [prompt], ...body }),
      ...(signal && { signal }),
    });
  return { server, port, ask };
}

const prompt = { role: "user", content: "Hello" };

async function withGemini() {
  const gemini = await startGeminiDouble();
  onTestFinished(gemini.close);
  return { gemini, options: { apiKey: () => gemini.key, geminiBaseUrl: () => gemini.url } };
}

/** Gemini's service, as far as it answers with these events. */
function serviceSaying(...lines: string[]): Partial<GatewayOptions> {
  return { fetchImpl: async () => new Response(lines.join("\n\n") + "\n\n") };
}

const part = (text: string) =>
  `data: ${JSON.stringify({ candidates: [{ content: { parts: [{ text }] } }] })}`;
const stop = 'data: {"candidates":[{"finishReason":"STOP"}]}';

test.each([
  ["without a token", { host: "127.0.0.1" }, 401],
  ["with a wrong token", { "x-api-key": "tokens" }, 401],
  ["of a web page", { "x-api-key": "token", origin: "https://page.test" }, 403],
  ["to a name that a web page made", { "x-api-key": "token", host: "page.test" }, 403],
  ["with the token", { authorization: "Bearer token" }, 200],
])("a request %s gets the right answer", async (_, headers: Record<string, string>, status) => {
  const { port } = await openClaude();
  const host = `${headers.host ?? "127.0.0.1"}:${port}`;
  const answered = new Promise((resolve) => {
    httpRequest({ port, path: "/v1/models", headers: { ...headers, host } }, (response) => {
      response.resume();
      resolve(response.statusCode);
    }).end();
  });
  expect(await answered).toBe(status);
});

test("an answer can be had whole, and its tokens counted before", async () => {
  const { gemini, options } = await withGemini();
  const { ask } = await openClaude(options);
  const usage = { input: 100, cached: 60, output: 5, thinking: 2 };
  const calls = [{ name: "Read", args: { path: "a" } }];
  gemini.script("Hello", [{ thought: "A greeting.", text: "Good morning!", calls, usage }]);
  expect(await (await ask({})).json()).toMatchObject({
    content: [
      { type: "thinking", thinking: "A greeting." },
      { type: "text", text: "Good morning!" },
      { type: "thinking", signature: expect.any(String) },
      { type: "tool_use", name: "Read", input: { path: "a" } },
    ],
    stop_reason: "tool_use",
    usage: { input_tokens: 40, cache_read_input_tokens: 60, output_tokens: 7 },
  });
  const counted = (await (await ask({}, "/count_tokens")).json()) as { input_tokens: number };
  expect(counted.input_tokens).toBeGreaterThan(0);
});

test("an automatic model is one of those that the user has left on", async () => {
  const { gemini, options } = await withGemini();
  const { ask } = await openClaude(options);
  onTestFinished(() => setActiveGeminiModels(visibleChatModelIds));
  for (const chosen of ["gemini-4-neon", "gemini-4-carbon"]) {
    setActiveGeminiModels([chosen]);
    await ask({ model: "auto" });
    expect(gemini.requests.at(-1)?.path).toContain(`models/${chosen}:`);
  }
});

test("a long request is translated elsewhere, and comes out the same", async () => {
  const { gemini, options } = await withGemini();
  const { ask } = await openClaude(options);
  const content = "“words” ".repeat(50_000);
  const answer = await ask({ messages: [{ role: "user", content }] });
  expect(await answer.json()).toMatchObject({ content: [{ text: "Hello!" }] });
  expect(gemini.contentRequests()[0]!.contents).toEqual([
    { role: "user", parts: [{ text: content }] },
  ]);
});

test("an agent that leaves ends the model's answer", async () => {
  const { gemini, options } = await withGemini();
  const left = vi.fn<() => void>();
  const fetchImpl: typeof fetch = (address, init) => {
    init?.signal?.addEventListener("abort", left);
    return fetch(address, init);
  };
  const { ask } = await openClaude({ ...options, fetchImpl });
  gemini.script("Hello", [{ text: "I begin", ending: "hangs" }]);
  const leaving = new AbortController();
  const { body } = await ask({ stream: true }, "", leaving.signal);
  await body!.getReader().read();
  expect(left).not.toHaveBeenCalled();
  leaving.abort();
  await vi.waitFor(() => expect(left).toHaveBeenCalled());
});

test.each([
  [
    "what is no JSON",
    [part("Good "), "data: {half a li", ": a comment", part("day"), stop],
    "Good day",
  ],
  ["what nobody knows", ['data: {"news":1}', "data: 7", part("Good day"), stop], "Good day"],
])("%s is passed over", async (_, lines, text) => {
  const { ask } = await openClaude(serviceSaying(...lines));
  expect(await (await ask({})).json()).toMatchObject({ content: [{ text }] });
});

test.each([
  ["breaks off", [part("Good")], 529, "broke off"],
  ["reports a failure", ['data: {"error":{"code":503,"message":"Too busy"}}'], 529, "Too busy"],
  ["is refused", ['data: {"promptFeedback":{"blockReason":"SAFETY"}}'], 402, "refused"],
])("an answer that %s fails with a sentence", async (_, lines, status, message) => {
  const { ask } = await openClaude(serviceSaying(...lines));
  const answer = await ask({});
  expect(answer.status).toBe(status);
  expect(await answer.json()).toMatchObject({
    error: { message: expect.stringContaining(message) },
  });
});

test("without a network the agent hears that, and may try again", async () => {
  const { ask } = await openClaude({ fetchImpl: () => Promise.reject(new TypeError("fetch")) });
  const answer = await ask({});
  expect([answer.status, await answer.text()]).toEqual([529, expect.stringContaining("network")]);
});

const neverClosing: typeof fetch = async (_, init) => {
  const body = new ReadableStream({
    start(stream) {
      stream.enqueue(new TextEncoder().encode(`${part("Good day")}\n\n${stop}\n\n`));
      init!.signal!.addEventListener("abort", () => stream.error(new Error("The asker left.")));
    },
  });
  return new Response(body);
};

test("a service that never closes its answer holds up nobody", async () => {
  vi.useFakeTimers({ toFake: ["setTimeout", "clearTimeout"] });
  onTestFinished(() => void vi.useRealTimers());
  const { ask } = await openClaude({ fetchImpl: neverClosing });
  let answer: unknown;
  void ask({}).then(async (response) => (answer = await response.json()));
  await vi.waitFor(
    async () => {
      await vi.advanceTimersByTimeAsync(2_000);
      expect(answer).toMatchObject({ content: [{ text: "Good day" }] });
    },
    { timeout: 20_000 },
  );
});

const refusal = (code: number, message: string) => async () =>
  Response.json({ error: { code, message } }, { status: code });

test("Codex hears at once what trying again can't mend, and of a conversation that is too long", async () => {
  const tooLong = "The input token count (9) exceeds the maximum number of tokens allowed (8).";
  for (const [fetchImpl, expected] of [
    [refusal(404, "No such model."), '"invalid_prompt","message":"[zundra:model-unavailable] No'],
    [
      refusal(400, tooLong),
      '"context_length_exceeded","message":"prompt is too long: 9 tokens > 8',
    ],
  ] as const) {
    const server = createOpenAIProviderGateway({
      apiKey: () => "key",
      getCapabilities: () => ({}),
      fetchImpl,
      localToken: "token",
    });
    const port = await listenOnLoopback(server);
    const answer = await fetch(`http://127.0.0.1:${port}/v1/responses`, {
      method: "POST",
      headers: { authorization: "Bearer token" },
      body: JSON.stringify({ model, input: "Hello" }),
    });
    expect(await answer.text()).toContain(expected);
    await closeServer(server);
  }
});

test("an agent can think with the user's subscription, whose answers come in steps", async () => {
  const { gemini, options } = await withGemini();
  const { ask } = await openClaude({
    ...options,
    getCapabilities: () => ({ nativeSubscriptionReplay: true }),
  });
  const calls = [{ name: "Read", args: { path: "a" } }];
  gemini.script("Hello", [{ thought: "Hm.", text: "Good morning!", calls }, { text: "Read." }]);
  const first = (await (await ask({})).json()) as { content: { type: string; id?: string }[] };
  expect(first.content).toMatchObject([
    { thinking: "Hm." },
    { text: "Good morning!" },
    { type: "tool_use", name: "Read", input: { path: "a" } },
  ]);
  const results = [{ type: "tool_result", tool_use_id: first.content[2]!.id, content: "words" }];
  const messages = [
    prompt,
    { role: "assistant", content: first.content },
    { role: "user", content: results },
  ];
  expect(await (await ask({ messages })).json()).toMatchObject({ content: [{ text: "Read." }] });
  const { input } = gemini.requests.at(-1)!.body as { input: object[] };
  expect(input.slice(-2)).toMatchObject([
    { type: "function_call", id: "call-0" },
    { type: "function_result", call_id: "call-0", result: "words" },
  ]);
});
