import { resolveGeminiModel } from "@zundra/protocol/models";
import { expect, test } from "vitest";
import {
  clampThinkingLevel,
  resolveNativeAutoEffort,
  resolveZundraAutoRoute,
} from "./model-routing.ts";

test("a model is found under its id, its older names and its name in the API", () => {
  const found = ["auto", "gemini-pro-orchestrator-argon", "models/gemini-4-argon", "gemini-4.0"];
  expect(found.map((ref) => resolveGeminiModel(ref)?.geminiModel)).toEqual([
    "gemini-4-hydrogen",
    "gemini-4-hydrogen",
    "gemini-4-argon",
    "gemini-4-argon",
  ]);
  expect(resolveGeminiModel("constructor")).toBeUndefined();
});

test.each([
  ["Hello", {}, "low"],
  ["Go on", { toolCallCount: 3 }, "medium"],
  ["Go on", { toolCallCount: 3, recentToolErrors: 2 }, "high"],
  ["Go on", { toolCallCount: 3, conversationChars: 100_001 }, "high"],
  ["Hello", { executionMode: "plan" }, "high"],
  ["Hello", { hasAttachments: true }, "high"],
  ["x".repeat(2001), {}, "high"],
  ["x".repeat(80), {}, "medium"],
])("an automatic effort follows the request: %.10s %o", (promptText, facts, level) => {
  expect(resolveNativeAutoEffort({ promptText, ...facts })).toBe(level);
});

test("a level that a model doesn't have becomes the nearest, the lower one of two", () => {
  expect(clampThinkingLevel("minimal", ["low", "high"])).toBe("low");
  expect(clampThinkingLevel("medium", ["high", "low"])).toBe("low");
  expect(clampThinkingLevel("max", ["low", "high"])).toBe("high");
});

test("the automatic route takes the first model that is offered, and leaves a chosen one alone", () => {
  const facts = { requestedEffort: "auto", promptText: "Hello" };
  const availableModels = ["gemini-2.5-pro", "gemini-4-carbon"];
  const route = (requestedModel: string) =>
    resolveZundraAutoRoute({ ...facts, requestedModel, availableModels });
  expect(route("auto")).toMatchObject({ modelId: "gemini-4-carbon", thinkingLevel: "low" });
  expect(route("gemini-4-neon")).toMatchObject({ geminiModel: "gemini-4-neon" });
  expect(
    resolveZundraAutoRoute({ ...facts, requestedModel: "auto", availableModels: [] }),
  ).toBeUndefined();
});
