import { afterAll, beforeAll, expect, test, vi } from "vitest";
import { type GeminiDouble, startGeminiDouble } from "../../../tests/doubles/gemini-api.ts";
import { InteractionsClient, type InteractionsClientOptions } from "./interactions.ts";

const model = "gemini-4-hydrogen";
let gemini: GeminiDouble;

beforeAll(async () => void (gemini = await startGeminiDouble()));
afterAll(() => gemini.close());

const client = (options: Partial<InteractionsClientOptions> = {}) =>
  new InteractionsClient({ apiKey: gemini.key, baseUrl: gemini.url, ...options });

test("an interaction is answered whole or event by event, and its usage told once", async () => {
  gemini.script("weather", [{ thought: "Looks like rain.", text: "Take an umbrella with you." }]);
  const onUsage = vi.fn<NonNullable<InteractionsClientOptions["onUsage"]>>();
  const request = { model, store: false, input: "How is the weather?" };
  const whole = await client({ onUsage }).create(request);
  expect(whole).toMatchObject({ status: "completed", output_text: "Take an umbrella with you." });

  const texts: unknown[] = [];
  for await (const { delta } of client({ onUsage }).stream(request)) {
    if (delta?.type === "text") texts.push(delta.text);
  }
  expect(texts.length).toBeGreaterThan(1);
  expect(texts.join("")).toBe("Take an umbrella with you.");
  expect(onUsage.mock.calls).toEqual([
    [whole.usage, model],
    [expect.objectContaining({ total_output_tokens: whole.usage!.total_output_tokens }), model],
  ]);
});

test("a refused key is renewed once, and the version at the end of an address can be another", async () => {
  const fetchImpl = vi.fn<typeof fetch>(async (address, init) =>
    new Headers(init?.headers).get("x-goog-api-key") === "new"
      ? Response.json({ candidates: [] })
      : Response.json({ error: { message: "The key old is no longer good." } }, { status: 401 }),
  );
  const options = { apiKey: "old", baseUrl: "https://api.test/relay/v1/", fetchImpl };
  const renewing = client({ ...options, refreshKey: async () => "new" });
  await renewing.generateContent(model, {}, undefined, "v1beta");
  await renewing.generateContent(model, {});
  const asked = fetchImpl.mock.calls.map(([address]) => address);
  const path = `models/${model}:generateContent`;
  expect(asked).toEqual([
    `https://api.test/relay/v1beta/${path}`,
    `https://api.test/relay/v1beta/${path}`,
    `https://api.test/relay/v1/${path}`,
  ]);
  await expect(client(options).generateContent(model, {})).rejects.toMatchObject({
    status: 401,
    message: "The key [redacted] is no longer good.",
  });
});

const limited = (retryDelay: string, quotaId: string) => ({
  failure: { status: 429, details: [{ retryDelay }, { violations: [{ quotaId }] }] },
});

test("a limit that is soon over is waited for, a daily one is told at once", async () => {
  gemini.script("minute", [
    (attempt) => (attempt === 1 ? limited("0.01s", "PerMinute") : { text: "Here." }),
  ]);
  gemini.script("day", [limited("0.01s", "GenerateRequestsPerDay")]);
  expect(await client().create({ model, input: "minute" })).toMatchObject({ output_text: "Here." });
  await expect(client().create({ model, input: "day" })).rejects.toMatchObject({ status: 429 });
});

test("files are there while they are used, and gone afterwards", async () => {
  const files = [{ bytes: new Uint8Array([1, 2, 3]), mime: "image/png" }];
  const stored = await client().withUploadedFiles(files, undefined, async ([address]) => {
    const response = await fetch(address!, { headers: { "x-goog-api-key": gemini.key } });
    return (await response.json()) as { uri: string };
  });
  expect(stored).toMatchObject({ mimeType: "image/png", sizeBytes: "3" });
  const afterwards = await fetch(stored.uri, { headers: { "x-goog-api-key": gemini.key } });
  expect(afterwards.ok).toBe(false);
});
