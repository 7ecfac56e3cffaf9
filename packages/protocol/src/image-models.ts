import { isRecord, trimmedText } from "./values.ts";

export interface ImageModel {
  id: string;
  displayName: string;
  description: string;
}

export const defaultImageModelId = "gemini-nano-banana-3";
/** Those that settings may select. */
export const selectableImageModelIds: readonly string[] = [defaultImageModelId];

export const currentImageModels: readonly ImageModel[] = [
  {
    id: defaultImageModelId,
    displayName: "Nano Banana 3",
    description:
      "Latest image generation and editing with native transparency, layers, SVG, upscaling, and up to 8K",
  },
];

export const previousImageModels: readonly ImageModel[] = [
  {
    id: "gemini-nano-banana-2.1",
    displayName: "Nano Banana 2.1",
    description: "Previous-generation high-detail image generation and conversational editing",
  },
  {
    id: "gemini-3.1-flash-image",
    displayName: "Nano Banana 2",
    description: "Fast image generation and conversational editing",
  },
  {
    id: "gemini-3.1-flash-lite-image",
    displayName: "Nano Banana 2 Lite",
    description: "Lightweight, low-latency image generation",
  },
  {
    id: "gemini-3-pro-image",
    displayName: "Nano Banana Pro",
    description: "High-fidelity image generation with stronger prompt adherence",
  },
  {
    id: "gemini-2.5-flash-image",
    displayName: "Nano Banana",
    description: "Legacy Gemini Flash image model",
  },
];

export const imageModelCatalog: readonly ImageModel[] = [
  ...currentImageModels,
  ...previousImageModels,
];

/** Other names of the models above. */
export const imageModelAliases: ReadonlyMap<string, string> = new Map([
  ["gemini-nano-banana-3-preview", "gemini-nano-banana-3"],
  ["nano-banana-3", "gemini-nano-banana-3"],
  ["nano-banana-3-preview", "gemini-nano-banana-3"],
  ["gemini-nano-banana-2.1-preview", "gemini-nano-banana-2.1"],
  ["nano-banana-2.1", "gemini-nano-banana-2.1"],
  ["gemini-3-pro-image-preview", "gemini-3-pro-image"],
  ["nano-banana-pro-preview", "gemini-3-pro-image"],
  ["nano-banana-pro", "gemini-3-pro-image"],
  ["gemini-3.1-flash-image-preview", "gemini-3.1-flash-image"],
  ["gemini-3.1-flash-lite-image-preview", "gemini-3.1-flash-lite-image"],
  ["gemini-2.5-flash-image-preview", "gemini-2.5-flash-image"],
  ["gemini-2.5-flash-preview-image", "gemini-2.5-flash-image"],
]);

/**
 * The catalogue's id for a model, whatever it was called; an unknown name comes back without
 * "models/".
 */
export function resolveImageModelId(value: unknown): string {
  const id = trimmedText(value).replace(/^models\//i, "");
  const plain = id.replace(/-preview$/i, "").toLowerCase();
  return (
    imageModelAliases.get(id) ??
    imageModelAliases.get(id.toLowerCase()) ??
    imageModelAliases.get(plain) ??
    imageModelCatalog.find((model) => model.id === plain)?.id ??
    id
  );
}

export function resolveGeminiImageModel(value: unknown): ImageModel | undefined {
  const id = resolveImageModelId(value);
  return imageModelCatalog.find((model) => model.id === id);
}

/** Nothing for a model that we don't know. */
export function canonicalGeminiImageModelId(value: unknown): string | undefined {
  return resolveGeminiImageModel(value)?.id;
}

/** One entry for each model of a list from outside, in the catalogue's words where it has them. */
export function normalizeImageModels(entries: unknown): ImageModel[] {
  const byName = new Map<string, ImageModel>();
  const ids = new Set<string>();
  for (const entry of Array.isArray(entries) ? entries.filter(isRecord) : []) {
    const model = imageModelOf(entry);
    if (!model || ids.has(model.id.toLowerCase())) continue;
    const name = model.displayName.toLowerCase();
    const earlier = byName.get(name);
    if (earlier && nameRank(model) >= nameRank(earlier)) continue;
    if (earlier) ids.delete(earlier.id.toLowerCase());
    ids.add(model.id.toLowerCase());
    byName.set(name, model);
  }
  return [...byName.values()];
}

function imageModelOf(entry: Record<string, unknown>): ImageModel | undefined {
  const id = resolveImageModelId(entry.id) || resolveImageModelId(entry.model);
  if (!id) return undefined;
  const name = trimmedText(entry.displayName) || trimmedText(entry.name);
  const sameName = (model: ImageModel) => model.displayName.toLowerCase() === name.toLowerCase();
  const known = resolveGeminiImageModel(id) ?? imageModelCatalog.find(sameName);
  if (known) return known;
  const description = trimmedText(entry.description).replace(/(?<!\.)\.+$/, "");
  return {
    id,
    displayName: name || id,
    description: description || "Gemini image generation and editing model",
  };
}

/**
 * Of two models with one name the lower is shown: ours before others, plain ids before previews and
 * aliases.
 */
function nameRank(model: ImageModel): number {
  const suffix = model.id.endsWith("-latest") ? 2 : model.id.endsWith("-preview") ? 1 : 0;
  return imageModelCatalog.includes(model) ? suffix : suffix + 3;
}
