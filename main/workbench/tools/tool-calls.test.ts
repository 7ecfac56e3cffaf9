import { expect, test, vi } from "vitest";
import type { JsonSchema } from "@zundra/gateway/tools/definition";
import { readPageOf } from "@zundra/protocol/tool-finds/pages";
import { toolBench } from "../../../tests/tools/tool-bench.ts";
import type { GatewayFunctions } from "./gateway-functions.ts";

const textOf = (result: { content: unknown[] }) => (result.content[0] as { text: string }).text;

/** A value of another kind than a field wants. */
const wrong = ({ type }: JsonSchema) =>
  type === "string" || type === "array" ? { a: 1 } : "no such thing";

test("every tool refuses wrong arguments, and says which ones", async () => {
  const { lease, call, gemini } = await toolBench({
    peers: {
      call: () => Promise.reject(new Error()),
      take: () => ({ text: "", putBack: () => undefined }),
    },
    getGoogleAccessToken: () => Promise.resolve("token"),
  });
  for (const { name, inputSchema } of lease.tools()) {
    for (const [field, schema] of Object.entries(inputSchema.properties ?? {})) {
      if (field === "batch" || schema.type === undefined) continue;
      const result = await call(name, { [field]: wrong(schema) });
      expect({ name, field, ...result }).toMatchObject({
        isError: true,
        structuredContent: { error: { code: "invalid-media-input" } },
      });
      expect(textOf(result)).not.toContain("no such thing");
    }
    expect({ name, ...(await call(name, [])) }).toMatchObject({ isError: true });
  }
  expect(gemini.requests).toEqual([]);
});

test("a batch does three things at once, and its end interrupts the rest", async () => {
  const waiting: (() => void)[] = [];
  const runGeminiUrlReader = vi.fn<GatewayFunctions["runGeminiUrlReader"]>(
    async ([url = ""], _focus, _client, _model, signal) => {
      await new Promise<void>((resolve) => {
        waiting.push(resolve);
        signal.addEventListener("abort", () => resolve());
      });
      signal.throwIfAborted();
      const items = [readPageOf({ url, retrievalStatus: "read" })];
      return { schemaVersion: 1, text: url, items, sources: [], usedGoogleApi: false };
    },
  );
  const { call, told } = await toolBench({ functions: { runGeminiUrlReader } });
  const batch = [1, 2, 3, 4, 5].map((id) => ({
    id: `page ${id}`,
    arguments: { url: `https://example.org/${id}` },
  }));
  const caller = new AbortController();
  const answer = call("read_url", { batch }, caller.signal);
  await vi.waitFor(() => expect(waiting).toHaveLength(3));
  waiting[0]?.();
  await vi.waitFor(() => expect(waiting).toHaveLength(4));
  caller.abort();
  const { structuredContent } = await answer;
  const { batchResults, error } = structuredContent as { batchResults: object[]; error: object };
  expect(error).toEqual({ code: "cancelled" });
  const statuses = ["completed", "interrupted", "interrupted", "interrupted", "interrupted"];
  expect(batchResults).toMatchObject(statuses.map((status) => ({ status })));
  expect(runGeminiUrlReader).toHaveBeenCalledTimes(4);
  expect(told.filter(([phase]) => phase === "result")).toHaveLength(1);
});

test.each([
  [
    "two items with one id",
    [
      { id: "1", arguments: {} },
      { id: "1", arguments: {} },
    ],
  ],
  ["a batch in a batch", [{ id: "1", arguments: { batch: [] } }]],
  ["nothing", []],
])("%s is no batch", async (_what, batch) => {
  const { call } = await toolBench();
  const { structuredContent } = await call("read_url", { batch });
  expect(structuredContent).toMatchObject({ error: { code: "invalid-media-input" } });
});

test("once no credit is left, Google is asked for nothing more in the turn", async () => {
  const { call, gemini, beginTurn } = await toolBench();
  gemini.script("rain", [{ failure: { status: 402 } }]);
  const first = await call("web_search", { query: "rain" });
  expect(textOf(first)).toContain("Use your built-in search_web tool");
  const asked = gemini.requests.length;
  const second = await call("search_places", { query: "rain" });
  expect(second.structuredContent).toMatchObject({
    places: [],
    error: { code: "google-source-unavailable", httpStatus: 402 },
  });
  expect(gemini.requests).toHaveLength(asked);
  // What needs nobody who pays goes on.
  const chart = { labels: ["a"], datasets: [{ data: [1] }] };
  expect((await call("render_chart", chart)).isError).toBe(false);
  expect((await (await beginTurn("next")).call("web_search", { query: "sun" }, "1")).isError).toBe(
    undefined,
  );
});

test("the same search once more costs nothing, unless it was flawed", async () => {
  const answer = { text: "", images: [], otherImages: [], retrieval: {} };
  const runGeminiImageSearch = vi.fn<GatewayFunctions["runGeminiImageSearch"]>();
  runGeminiImageSearch.mockResolvedValueOnce({ ...answer, reviewWarning: "incomplete" });
  runGeminiImageSearch.mockResolvedValue(answer);
  const { call, told } = await toolBench({ functions: { runGeminiImageSearch } });
  for (const query of ["a lake", " a lake ", "a lake"]) await call("search_images", { query });
  expect(runGeminiImageSearch).toHaveBeenCalledTimes(2);
  expect(told.at(-1)?.[1]).toMatchObject({ reused: true, images: [] });
});

test.each([
  [{ status: 429 }, "reached a request limit", { code: "rate-limited", httpStatus: 429 }],
  [{}, "Media request failed.", { code: "tool-request-failed" }],
])("a failure %j is told in words of our own", async (facts, words, error) => {
  const runGeminiUrlReader = () => Promise.reject(Object.assign(new Error("secret"), facts));
  const { call } = await toolBench({ functions: { runGeminiUrlReader } });
  const result = await call("read_url", { url: "https://example.org/" });
  expect(textOf(result)).toContain(words);
  expect(JSON.stringify(result)).not.toContain("secret");
  expect(result.structuredContent).toEqual({ error });
});

test("a search tells what communities make of their posts among its sources", async () => {
  const posts = [1, 2, 3, 4].map((id) => `https://news.ycombinator.com/item?id=${id}`);
  const sources = ["https://example.org/", ...posts].map((url) => ({ url }));
  const runGeminiWebSearch = () => Promise.resolve({ text: "Grebes dive.", sources });
  const body = JSON.stringify({
    title: "Grebes",
    points: 7,
    children: [{ author: "a", text: "Yes" }],
  });
  const { call } = await toolBench({
    functions: { runGeminiWebSearch },
    pages: Object.fromEntries(
      [1, 3, 4].map((id) => [
        `https://hn.algolia.com/api/v1/items/${id}`,
        { type: "application/json", body },
      ]),
    ),
  });
  const { structuredContent } = await call("web_search", { queries: ["a", "b"] });
  const told = { title: "Grebes", metrics: { likes: 7 }, topComments: [{ content: "Yes" }] };
  // Each query asks for three; the second post doesn't answer.
  expect((structuredContent as { enriched: unknown[] }).enriched).toMatchObject([
    { url: posts[0], ...told },
    { url: posts[2], ...told },
  ]);
});

test("pictures are found where an address has letters of an old alphabet", async () => {
  const picture = Buffer.from("89504e470d0a1a0a0000000d494844520000019000000190", "hex");
  const body = '<img src="/caf%E9.png" alt="A café">';
  const { call } = await toolBench({
    getKey: () => undefined,
    pages: {
      "https://example.org/": { body },
      "https://example.org/caf%E9.png": { type: "image/png", body: picture },
    },
  });
  const found = await call("search_images", {
    query: "a café",
    source_urls: ["https://example.org/"],
  });
  expect(found).toMatchObject({ isError: false, structuredContent: { images: [{ width: 400 }] } });
});

test("an agent gets as many pictures at once as it can take", async () => {
  const { call, file } = await toolBench();
  const picture = (megabytes: number) =>
    file(
      `${megabytes}.png`,
      Buffer.concat([Buffer.from("89504e470d0a1a0a0000", "hex"), Buffer.alloc(megabytes * 1e6)]),
    );
  const result = await call("read_images", { paths: [6, 5, 4, 11].map(picture) });
  expect(result.structuredContent).toMatchObject({
    partialFailure: true,
    items: [
      { status: "completed" },
      {
        status: "failed",
        error: { message: expect.stringContaining("in a call of its own") as string },
      },
      { status: "completed" },
      {
        status: "failed",
        error: { message: expect.stringContaining("Make it smaller") as string },
      },
    ],
  });
});

test("shared pictures are read once for the same questions", async () => {
  const { call, file } = await toolBench();
  const png = Buffer.from("89504e470d0a1a0a0000", "hex");
  const task = (id: string) => ({ id, question: "What is it?", paths: [file("a.png", png)] });
  const read = (tasks: object[]) => call("read_images", { tasks, read_group: "g" });
  expect((await read([task("a")])).content).toHaveLength(2);
  const again = await read([task("a")]);
  expect(again).toMatchObject({ content: [{}], structuredContent: { reused: true } });
  expect(textOf(await read([task("b")]))).toBe("The shared image group changed.");
  const paths = Array.from({ length: 17 }, (_, index) => `/${index}.png`);
  const many = await call("read_images", { tasks: [{ ...task("a"), paths }] });
  expect(textOf(many)).toBe("Read at most 16 distinct images in one task list.");
});

test.each([
  ["a picture that lies about its type", { mime: "image/jpeg", imageB64: "iVBORw0KGgo=" }],
  ["what is no Base64", { mime: "image/png", imageB64: "?" }],
  ["a page that calls itself a drawing", { mime: "image/svg+xml", imageB64: "PHA+" }],
])("%s is refused", async (_what, image) => {
  const runGeminiImageGeneration = () => Promise.resolve({ ...image, source: "gemini" as const });
  const { call } = await toolBench({ functions: { runGeminiImageGeneration } });
  const result = await call("generate_image", { prompt: "a cloud" });
  expect(textOf(result)).toMatch(/^The media service returned/);
});

test("pictures are tried with Google first, where the user wants that", async () => {
  const { call, gemini } = await toolBench({
    getCapabilities: () => ({ imageProvider: "prefer-gemini" }),
  });
  gemini.script("a cloud", [{ text: "No." }]);
  const result = await call("generate_image", { prompt: "a cloud" });
  expect(textOf(result)).toBe(
    "Codex account image generation did not return an image. No image was produced.",
  );
  expect(result.structuredContent).toMatchObject({ attemptedProviders: ["gemini", "codex"] });
});

test.each<[object, string, object?]>([
  [
    { action: "create", prompt: "Look", timezone: "Nowhere/At_all" },
    "Supply a valid IANA timezone.",
  ],
  [{ action: "pause" }, 'task_id is required for action="pause"'],
  [{ action: "list" }, "No scheduled tasks in this conversation."],
  [
    { action: "run_now", task_id: "1" },
    'Scheduled task "Look" (1) failed to start · schedule: daily · next run: none. The disk is full',
    { error: { code: "schedule-run-failed", message: "The disk is full" } },
  ],
])("scheduled work: %j", async (args, words, fields = {}) => {
  const task = { id: "1", title: "Look", scheduleText: "daily", nextRunAt: null };
  const schedules = {
    tools: [{ name: "schedule_task", description: "", inputSchema: { type: "object" } }],
    list: () => [],
    runNow: () => ({ ...task, lastStatus: "failed", lastError: "The disk is full" }),
  };
  const { call } = await toolBench({ schedules: schedules as never });
  const result = await call("schedule_task", args);
  expect(textOf(result)).toContain(words);
  expect(result.structuredContent ?? {}).toMatchObject(fields);
});

test("arguments that a tool doesn't know are named beside its answer", async () => {
  const { call, file } = await toolBench();
  const path = file("a.txt", "Words");
  const batch = [{ id: "1", arguments: { path, speed: "high" } }];
  for (const args of [{ path, speed: "high" }, { batch }]) {
    const { note, isError } = await call("read_document", args);
    expect(isError ?? false).toBe(false);
    expect(note).toMatch(/without them: "speed"\.$/);
  }
});
