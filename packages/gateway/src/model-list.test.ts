import { modelCatalog } from "@zundra/protocol/models";
import { expect, test } from "vitest";
import { GeminiModels } from "./model-list.ts";

const answer = {
  models: [
    { name: "models/gemini-4-neon", inputTokenLimit: 2_000_000, outputTokenLimit: "many" },
    { name: "models/nano-banana-3", displayName: "Nano Banana 3" },
    { name: "models/unheard-of" },
  ],
};

function modelsWith(key: { current: string | null }, answers: (object | "offline")[]) {
  const asked: unknown[] = [];
  const models = new GeminiModels({
    readKey: () => key.current,
    fetchImpl: async (address) => {
      asked.push(address);
      const next = answers.shift();
      if (!next || next === "offline") throw new TypeError("fetch failed");
      return Response.json(next);
    },
  });
  return { models, asked };
}

test("the service is asked when the user wants it, and its answer holds for the same key", async () => {
  const key = { current: "mine" };
  const { models, asked } = modelsWith(key, [answer]);
  expect((await models.fetchGeminiModels()).source).toBe("built-in");
  expect(asked).toEqual([]);
  const live = await models.fetchGeminiModels({ forced: true });
  const neon = modelCatalog.find(({ id }) => id === "gemini-4-neon");
  expect(live).toMatchObject({
    source: "live",
    chatModels: [{ ...neon, contextWindow: 2_000_000 }],
    imageModels: [{ id: "gemini-nano-banana-3" }],
  });
  expect(await models.fetchGeminiModels()).toBe(live);
  key.current = "another";
  expect((await models.fetchGeminiModels()).source).toBe("built-in");
  expect(asked).toHaveLength(1);
});

test.each<[string, string | null, object | "offline"]>([
  ["offline", "mine", "offline"],
  ["without a key", null, answer],
  ["where the answer names no model that we know", "mine", { models: [{ name: "models/other" }] }],
  ["where the answer is no list", "mine", { models: "none" }],
])("our own list stands in %s", async (_name, key, next) => {
  const { models } = modelsWith({ current: key }, [next]);
  const { source, chatModels } = await models.fetchGeminiModels({ forced: true });
  expect([source, chatModels]).toEqual(["catalog", modelCatalog]);
});
