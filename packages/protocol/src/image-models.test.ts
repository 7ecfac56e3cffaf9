import { expect, it } from "vitest";
import {
  canonicalGeminiImageModelId,
  imageModelCatalog,
  normalizeImageModels,
  resolveImageModelId,
} from "./image-models.ts";

it.each([
  ["models/Nano-Banana-3-Preview", "gemini-nano-banana-3"],
  ["GEMINI-3-PRO-IMAGE", "gemini-3-pro-image"],
  [" nano-banana-pro ", "gemini-3-pro-image"],
  ["models/my-model", "my-model"],
  [undefined, ""],
])("%s is the model %s", (id, expected) => {
  expect(resolveImageModelId(id)).toBe(expected);
});

it("gives no id for a foreign model", () => {
  expect(canonicalGeminiImageModelId("my-model")).toBeUndefined();
});

it("lists each model once, in our words where we know it", () => {
  const entries = [
    { id: "gemini-3-pro-image-preview" },
    { id: "outside", displayName: " nano banana pro" },
    null,
    { name: "Without id" },
    { model: "models/painter-preview", name: "Painter", description: "Paints..." },
    { id: "other" },
    { id: "painter", displayName: "painter" },
    { id: "painter-latest", displayName: "Painter" },
  ];
  expect(normalizeImageModels(entries)).toEqual([
    imageModelCatalog.find(({ id }) => id === "gemini-3-pro-image"),
    {
      id: "painter",
      displayName: "painter",
      description: "Gemini image generation and editing model",
    },
    { id: "other", displayName: "other", description: "Gemini image generation and editing model" },
  ]);
});
