import { request as httpRequest } from "node:http";
import { text } from "node:stream/consumers";
import { setTimeout as sleep } from "node:timers/promises";
import type { GoogleBilling } from "@zundra/protocol/records/choices";
import { expect, onTestFinished, test, vi } from "vitest";
import type { ProcessProbe } from "../processes/probe.ts";
import type { InferenceTurn } from "../session/inference.ts";
import { type RelayOptions, startInference } from "./inference-relay.ts";

const probe = {
  identity: async () => "engine",
  ownsConnection: async () => true,
} as Partial<ProcessProbe> as ProcessProbe;

const prompt: InferenceTurn = {
  model: "gemini-4-neon",
  effort: "medium",
  offeredModels: [],
  executionMode: "default",
  routingPrompt: "Hello",
  routingWirePrompt: "Hello",
};
const credits = "https://credits.example.com/api/v1";
const answer = (body: object, status = 200, headers = {}) =>
  new Response(JSON.stringify(body), {
    status,
    headers: { "content-type": "application/json", ...headers },
  });
const used = { usageMetadata: { promptTokenCount: 3, totalTokenCount: 5 } };

interface Asked {
  address: string;
  key: string;
  body: { generateContentRequest?: object; generationConfig?: object };
}

/** A relay with an open turn, and what it has asked the service. */
async function open(
  options: Partial<RelayOptions> = {},
  turn: Partial<InferenceTurn> = {},
  serve: (asked: Asked) => Response | Promise<Response> = () => answer(used),
) {
  const asked: Asked[] = [];
  const relay = await startInference({
    probe,
    getKey: () => "the-key",
    fetch: async (address, { headers, body } = {}) => {
      const { "x-goog-api-key": key = "" } = headers as Record<string, string>;
      const read = JSON.parse(Buffer.from(body as Uint8Array).toString()) as Asked["body"];
      const one = { address: address as string, key, body: read };
      asked.push(one);
      return serve(one);
    },
    ...options,
  });
  onTestFinished(() => relay.close());
  await relay.bindProcess(process.pid + 1, () => true);
  const end = relay.beginTurn({ ...prompt, ...turn });
  const { GEMINI_API_KEY: key = "", GOOGLE_GEMINI_BASE_URL: base = "" } = relay.env;
  /** Asks as the engine does, but for what is given. */
  const ask = async (
    path = "/v1beta/models/gemini-4-neon:generateContent",
    { body = "{}", method = "POST", headers = {} } = {},
  ) => {
    const all = { "x-goog-api-key": key, "content-type": "application/json", ...headers };
    return new Promise<{ status: number; text: string }>((resolve, reject) => {
      const call = httpRequest(base + path, { method, headers: all, agent: false }, (response) => {
        text(response).then(
          (body) => resolve({ status: response.statusCode ?? 0, text: body }),
          reject,
        );
      });
      call.on("error", reject);
      call.end(method === "GET" ? undefined : body);
    });
  };
  return { relay, ask, asked, end, base, key };
}

const noSession = "This inference request has no active Zundra session.";
const outside = "This operation is outside the selected Zundra inference scope.";
const notJson = "Zundra inference expects a JSON request.";

test.each<
  [string, number, string, string?, Parameters<Awaited<ReturnType<typeof open>>["ask"]>[1]?]
>([
  ["another key", 403, noSession, undefined, { headers: { "x-goog-api-key": "a" } }],
  ["another answer form", 403, outside, "/v1beta/models/gemini-4-neon:generateContent?alt=json"],
  ["a doubled slash", 403, outside, "/v1beta//models/gemini-4-neon:generateContent"],
  ["another method", 403, outside, undefined, { method: "GET" }],
  ["another operation", 403, outside, "/v1beta/files"],
  ["a model that nobody chose", 403, outside, "/v1beta/models/gemini-4-argon:generateContent"],
  [
    "a long body",
    413,
    "exceeded its size limit",
    undefined,
    { headers: { "content-length": "67108865" } },
  ],
  ["no JSON", 400, notJson, undefined, { headers: { "content-type": "text/plain" } }],
  ["packed bytes", 400, notJson, undefined, { headers: { "content-encoding": "gzip" } }],
  [
    "a character set",
    200,
    "",
    undefined,
    { headers: { "content-type": "application/json; charset=utf-8" } },
  ],
  ["the model of titles", 200, "", "/v1/models/gemini-3.1-flash-lite-preview:generateContent"],
])("the engine may ask for its turn alone: %s", async (_name, status, message, path, request) => {
  const { ask } = await open();
  const reply = await ask(path, request);
  expect([reply.status, reply.text]).toEqual([status, expect.stringContaining(message)]);
});

test("nobody is served without a turn, from another program, or under another address", async () => {
  const ownsConnection = vi.fn<ProcessProbe["ownsConnection"]>().mockResolvedValue(false);
  const { ask, end, asked, base, key } = await open({ probe: { ...probe, ownsConnection } });
  expect(await ask()).toMatchObject({ status: 403, text: expect.stringContaining("not owned") });
  const other = base.replace(/[^/]+$/, "0".repeat(36));
  const headers = { "x-goog-api-key": key, "content-type": "application/json" };
  const path = "/v1beta/models/gemini-4-neon:generateContent";
  const lost = await fetch(other + path, { method: "POST", headers, body: "{}" });
  expect(await lost.text()).toContain(noSession);
  end();
  expect((await ask()).text).toContain(noSession);
  expect(asked).toEqual([]);
});

test("the thirteenth question at once is refused, and an answer makes room", async () => {
  let release: (() => void) | undefined;
  const held = new Promise<void>((resolve) => (release = resolve));
  const { ask } = await open({}, {}, async () => {
    await held;
    return answer(used);
  });
  const all = Array.from({ length: 13 }, () => ask());
  expect((await Promise.race(all)).status).toBe(429);
  release?.();
  const answered = await Promise.all(all);
  expect(answered.filter(({ status }) => status === 200)).toHaveLength(12);
  expect((await ask()).status).toBe(200);
});

test("a model that the engine doesn't know is asked in the place of the one that it names", async () => {
  const place = { getGeminiBaseUrl: () => credits };
  const { ask, asked } = await open(place, { carrier: "gemini-4-hydrogen" });
  await ask("/v1beta/models/gemini-4-hydrogen:generateContent");
  const counted = { generateContentRequest: { model: "models/gemini-4-hydrogen" } };
  await ask("/v1beta/models/gemini-4-hydrogen:countTokens", { body: JSON.stringify(counted) });
  expect(asked).toMatchObject([
    { address: "https://credits.example.com/api/v1beta/models/gemini-4-neon:generateContent" },
    { body: { generateContentRequest: { model: "models/gemini-4-neon" } } },
  ]);
});

const thinking = (thinkingLevel: string) => ({
  thinkingConfig: { thinkingLevel, includeThoughts: true },
});

test("an automatic model is chosen once, and its thinking follows each step", async () => {
  const { ask, asked } = await open({}, { model: "auto", effort: "auto" });
  const path = "/v1beta/models/gemini-4-hydrogen:generateContent";
  const generationConfig = thinking("LOW");
  const call = { parts: [{ functionResponse: { response: { error: "No." } } }] };
  for (const contents of [
    [],
    [{ parts: [{ text: "Hello" }] }],
    [{ parts: [{ text: "Hello" }] }, call, call],
  ]) {
    await ask(path, { body: JSON.stringify({ contents, generationConfig }) });
  }
  const levels = asked.map(({ body }) => body.generationConfig);
  expect(levels).toEqual([thinking("HIGH"), thinking("LOW"), thinking("HIGH")]);
});

/** A key that tells whose it is. */
const token = (sub: string, more = "") =>
  [
    "a",
    Buffer.from(JSON.stringify({ iss: "i", sub, aud: "z" })).toString("base64url"),
    `b${more}`,
  ].join(".");
const refusesFirst = ({ key }: Asked) =>
  key === token("ada") ? answer({ error: { message: "Expired." } }, 401) : answer(used);

test.each([
  ["the same account", credits, token("ada", "2"), 200, 1],
  ["another account", credits, token("bob"), 401, 1],
  ["the user's own key", undefined, token("ada", "2"), 401, 0],
])("a refused key is renewed once for all: %s", async (_name, address, renewed, status, times) => {
  const refreshKey = vi.fn<() => Promise<string>>(() => sleep(50, renewed));
  const keys = { getKey: () => token("ada"), refreshKey, getGeminiBaseUrl: () => address };
  const { ask } = await open(keys, {}, refusesFirst);
  const replies = await Promise.all([ask(), ask()]);
  expect(replies.map((reply) => reply.status)).toEqual([status, status]);
  expect(refreshKey).toHaveBeenCalledTimes(times);
});

test("what a service says of a failure is told without keys, and pages of others aren't told at all", async () => {
  const message = "No leave for the-key.";
  const failures = [
    answer({ error: { message } }, 403),
    answer({ error: { message: message.padEnd(200_000) } }, 500),
    new Response("<p>the-key</p>", { status: 502 }),
    new Response("<p>Welcome</p>", { headers: { "content-type": "text/html" } }),
  ];
  const { ask, relay } = await open({}, {}, () => failures.shift() ?? answer(used));
  const told = [await ask(), await ask(), await ask(), await ask()];
  const rejected = "The configured Gemini endpoint rejected this request.";
  expect(
    told.map(({ status, text: body }) => [status, (JSON.parse(body) as { error: object }).error]),
  ).toEqual([
    [403, { code: 403, status: "PERMISSION_DENIED", message: "No leave for [redacted]." }],
    [500, { code: 500, status: "UNAVAILABLE", message: rejected }],
    [502, { code: 502, status: "UNAVAILABLE", message: rejected }],
    [502, expect.objectContaining({ message: expect.stringContaining("unexpected response") })],
  ]);
  await ask();
  // A part of what was used would look like all of it.
  expect(relay.usage()).toBeUndefined();
});

/** An answer that begins and never ends. */
const endless = () =>
  new Response(
    new ReadableStream({ start: (control) => control.enqueue(Buffer.from("data: {}\n\n")) }),
    { headers: { "content-type": "text/event-stream" } },
  );

test("a turn has used what all its calls have, and its end breaks an answer off", async () => {
  const answers = [answer(used), answer(used)];
  const { ask, relay, end } = await open({}, {}, () => answers.shift() ?? endless());
  await Promise.all([ask(), ask()]);
  expect(relay.usage()).toMatchObject({
    inputTokens: 6,
    totalTokens: 10,
    tokenScope: "whole-tree",
  });
  const broken = ask("/v1beta/models/gemini-4-neon:streamGenerateContent?alt=sse");
  broken.catch(() => undefined);
  await sleep(50);
  end();
  await expect(broken).rejects.toThrow("aborted");
});

test("nothing is asked at the cost of somebody whom the turn doesn't name", async () => {
  let payer: GoogleBilling = "zundra-credits";
  const { relay, end } = await open(
    { getApiBillingSource: () => payer },
    { billingSource: "zundra-credits" },
  );
  end();
  payer = "google-api";
  const begin = () => relay.beginTurn({ ...prompt, billingSource: "zundra-credits" });
  expect(begin).toThrow("What pays for Zundra has changed");
  relay.beginTurn({ ...prompt, billingSource: "google-api" });
});

test("it serves one process, which is bound before its first turn", async () => {
  const relay = await startInference({ probe, getKey: () => "key" });
  onTestFinished(() => relay.close());
  for (const pid of [0, process.pid]) {
    await expect(relay.bindProcess(pid, () => true)).rejects.toThrow("its owning engine process");
  }
  await expect(relay.bindWorker("/agy")).rejects.toThrow("before the first turn");
  expect(() => relay.beginTurn(prompt)).toThrow("cannot start inference");
  await expect(relay.bindProcess(7, () => false)).rejects.toThrow("could not verify");
  await relay.bindProcess(7, () => true);
  await expect(relay.bindProcess(8, () => true)).rejects.toThrow("its owning engine process");
  relay.beginTurn(prompt);
  await expect(relay.bindWorker("/agy")).rejects.toThrow("before the first turn");
  await expect(startInference({ probe: undefined, getKey: () => "" })).rejects.toThrow("prove");
});
