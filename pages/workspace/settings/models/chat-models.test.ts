import { expect, test } from "vitest";
import { chosenModels, listedModels, withModel, withStandard } from "./chat-models.ts";

const [hydrogen, neon, carbon] = ["gemini-4-hydrogen", "gemini-4-neon", "gemini-4-carbon"] as const;

test.each([
  ["nothing stored", {}, [hydrogen], hydrogen],
  ["only what is no model", { enabledModels: ["auto", "old"] }, [hydrogen], hydrogen],
  ["no standard", { enabledModels: [neon, hydrogen] }, [neon, hydrogen], hydrogen],
  ["a standard that is off", { enabledModels: [neon], defaultModel: carbon }, [neon], neon],
])("with %s a chat can still begin", (_case, preferences, enabled, standard) => {
  expect(chosenModels(preferences)).toEqual({ enabled, standard });
});

test("the standard moves on with its model, and the last model stays", () => {
  const both = { enabledModels: [hydrogen, neon], defaultModel: hydrogen };
  expect(withModel(both, hydrogen, false)).toEqual({ enabledModels: [neon], defaultModel: neon });
  expect(withModel({ enabledModels: [neon] }, neon, false)).toBeUndefined();
  expect(withStandard({ enabledModels: [neon] }, carbon)).toEqual({
    enabledModels: [neon, carbon],
    defaultModel: carbon,
  });
});

test("what is told of a model now counts more than our own words", () => {
  const told = [
    { id: neon, displayName: "Neon 2" },
    { id: "unknown", displayName: "Other" },
  ];
  expect(listedModels(told).map(({ displayName }) => displayName)).toEqual([
    "Gemini 4 Hydrogen",
    "Neon 2",
    "Gemini 4 Carbon",
  ]);
});
