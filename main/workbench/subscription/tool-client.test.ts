import { existsSync, readdirSync } from "node:fs";
import { join } from "node:path";
import { conversationTitleRequest } from "@zundra/protocol/conversation-title";
import { expect, type TestContext, test, vi } from "vitest";
import { connectedSubscription } from "../../../tests/doubles/google-subscription.ts";
import { ZundraSubscriptionToolClient } from "./tool-client.ts";

async function open(context: TestContext, scripts: object[]) {
  const { double, ...surroundings } = await connectedSubscription(context);
  double.set({ scripts: scripts as never });
  const client = new ZundraSubscriptionToolClient(surroundings);
  return { client, double, ...surroundings };
}

const body = (part: object, more = {}) => ({ contents: [{ parts: [part] }], ...more });

const homes = (root: string) => readdirSync(join(root, "runtime/zundra/acp/1.5.9"));

test("a title comes from a model that the engine has, and nothing of the request stays", async (context) => {
  const { client, root, account, double } = await open(context, [
    { prompt: "tomatoes", steps: [{ text: "Growing Tomatoes" }] },
  ]);
  const onUsage = vi.fn<(usage: unknown, model: string) => void>();
  const request = conversationTitleRequest("How do I grow tomatoes?");
  const guard = { expectedAccountId: account.identity(), requireCompleted: true };
  const answer = await client.create(request, undefined, onUsage, guard);
  expect(answer).toMatchObject({ status: "completed", output_text: "Growing Tomatoes" });
  expect(answer.model).toBe("gemini-4-hydrogen");
  expect(onUsage).toHaveBeenCalledWith(expect.objectContaining({ inputTokens: 10 }), answer.model);
  expect(homes(root)).toEqual([]);
  expect(existsSync(String(double.record("start").at(-1)?.folder))).toBe(false);

  const other = { expectedAccountId: "a".repeat(24) };
  await expect(client.create(request, undefined, onUsage, other)).rejects.toThrow(
    "The Google account changed.",
  );
});

test("searches and pages come with their sources, and the answer as the JSON that was asked for", async (context) => {
  const question = { question: "Which tree?", options: ["A pine"] };
  const { client, double } = await open(context, [
    {
      prompt: "Find the oldest tree",
      steps: [
        { calls: [{ name: "search_web", args: { query: "oldest tree" } }] },
        { calls: [{ name: "read_url_content", args: { Url: "https://trees.example/" } }] },
        { calls: [{ name: "run_command", args: { CommandLine: "rm -rf ." } }] },
        {
          opens: "https://trees.example/sign-in",
          calls: [{ name: "ask_question", args: { questions: [question] } }],
        },
        { text: 'Here it is:\n```json\n{"age": 4855}\n```' },
      ],
    },
  ]);
  const answer = await client.create(
    {
      model: "gemini-4-hydrogen",
      input: [{ type: "user_input", content: [{ type: "text", text: "Find the oldest tree" }] }],
      tools: [{ type: "google_search" }, { type: "url_context" }],
      response_format: { type: "text", mime_type: "application/json" },
    },
    undefined,
  );
  expect(answer.output_text).toBe('{"age": 4855}');
  // Nobody is there who could sign in somewhere.
  const answers = double.record("received").flatMap(({ message }) => {
    const { result } = message as { result?: unknown };
    return result ?? [];
  });
  expect(answers).toEqual([{ action: "decline" }]);
  const types = answer.steps?.map(({ type }) => type);
  expect(types).toEqual([
    "google_search_call",
    "google_search_result",
    "url_context_call",
    "url_context_result",
    "model_output",
  ]);
  const [part] = answer.steps?.at(-1)?.content ?? [];
  // An engine that is too busy to be asked has written down no titles of pages.
  const place = { type: "url_citation", start_index: 0, end_index: 13 };
  expect(part?.annotations).toMatchObject([
    { ...place, url: "https://example.com/", title: "An example" },
    { ...place, url: "https://trees.example/" },
  ]);
});

test("a picture is handed over as soon as it is there, made as the user wants it", async (context) => {
  const { client, double, root } = await open(context, [
    {
      prompt: "Call invoke_subagent once",
      steps: [
        {
          calls: [
            {
              name: "invoke_subagent",
              args: { TypeName: "image-generator", Role: "Painter", Prompt: "Paint it" },
            },
          ],
        },
        { pauseMs: 60_000, text: "It is painted." },
      ],
    },
    {
      prompt: "Paint it",
      steps: [
        { calls: [{ name: "generate_image", args: { Prompt: "A fox", AspectRatio: "1:1" } }] },
      ],
    },
  ]);
  const reference = { type: "image", mime_type: "image/png", data: "aGVsbG8=" } as const;
  const image = await client.generateImage("A fox", [reference], { aspectRatio: "16:9" });
  expect(image).toMatchObject({ mime: "image/png", source: "gemini" });
  expect(image.imageB64).toMatch(/^iVBOR/);
  const call = double
    .record("hook")
    .map(({ answer }) => answer as { overwrite?: Record<string, unknown> } | undefined)
    .find((answer) => answer?.overwrite);
  expect(call?.overwrite).toMatchObject({ AspectRatio: "16:9" });
  expect(homes(root)).toEqual([]);

  const mask = await client.generateImage("A fox", [], { mask: reference });
  expect(mask.errorCode).toBe("subscription-feature-unavailable");
});

test("files are lent to a request, and what the plan doesn't cover is refused before anything runs", async (context) => {
  const { client, double } = await open(context, [
    { prompt: "What is this?", steps: [{ text: "A note." }] },
  ]);
  const starts = double.record("start").length;
  const bytes = new Uint8Array(Buffer.from("a note"));
  let address = "";
  const answer = await client.withUploadedFiles(
    [{ bytes, mime: "text/plain" }],
    undefined,
    (all) => {
      address = all[0] ?? "";
      const parts = [{ fileData: { fileUri: address } }, { text: "What is this?" }];
      return client.generateContent("any", { contents: [{ role: "user", parts }] }, undefined);
    },
  );
  expect(answer.candidates?.[0]?.content?.parts).toEqual([{ text: "A note." }]);
  expect(double.record("start").length).toBe(starts + 1);

  const refused = [
    [body({ fileData: { fileUri: address } }), "Remote fileData.fileUri requires"],
    [
      body({ inlineData: { mimeType: "model/step", data: "AA==" } }),
      "Unsupported inline MIME type",
    ],
    [body({ text: "Hi" }, { tools: [{ imageSearch: {} }] }), "Google Image Search grounding"],
  ] as const;
  for (const [content, message] of refused) {
    await expect(client.generateContent("any", content, undefined)).rejects.toThrow(message);
  }
  const large = { bytes: new Uint8Array(24 * 1024 * 1024 + 1), mime: "image/png" };
  await expect(client.withUploadedFiles([large], undefined, async () => 1)).rejects.toThrow(
    "24 MB",
  );
  expect(double.record("start").length).toBe(starts + 1);
});

test("two requests go on at once, and a stop ends them with all that they started", async (context) => {
  const { client, double, root } = await open(context, [
    { prompt: "Slowly", steps: [{ pauseMs: 60_000, text: "Done." }] },
    { prompt: "Quickly", steps: [{ text: "Done." }] },
  ]);
  const starts = double.record("start").length;
  const ask = (input: string, signal?: AbortSignal) =>
    client.create({ model: "gemini-4-hydrogen", input }, signal);
  const slow = [ask("Slowly"), ask("Slowly")].map((one) => one.catch((error: Error) => error.name));
  const impatient = new AbortController();
  const third = ask("Quickly", impatient.signal);
  await vi.waitFor(() => expect(double.record("start").length).toBe(starts + 2), 20_000);
  impatient.abort();
  await expect(third).rejects.toThrow("aborted");
  await client.stop();
  expect(await Promise.all(slow)).toEqual(["AbortError", "AbortError"]);
  expect(homes(root)).toEqual([]);
  expect(await ask("Quickly")).toMatchObject({ output_text: "Done." });
  expect(double.record("start").length).toBe(starts + 3);
});
