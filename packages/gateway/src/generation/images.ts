import { defaultImageModelId, resolveImageModelId } from "@zundra/protocol/image-models";
import { askModel } from "../research/ask.ts";
import type { GoogleClient } from "../research/google-client.ts";
import {
  type ImageAnswer,
  imageAnswerFrom,
  imageTrouble,
  type ReferenceImage,
} from "./image-answer.ts";

export interface ImageOptions {
  aspectRatio?: string;
  imageSize?: string;
  background?: string;
  thinkingLevel?: string;
  /** "upscale" or "svg_layering". */
  task?: string;
  /** "web", "image" or "web_and_image". */
  grounding?: string;
  mask?: ReferenceImage;
}

const inline = ({ mime_type: mimeType, data }: ReferenceImage) => ({
  inlineData: { mimeType, data },
});

/** Makes a picture, or changes the given ones. */
export async function runGeminiImageGeneration(
  prompt: string,
  client: GoogleClient,
  imageModel: string | undefined,
  signal: AbortSignal,
  references: readonly ReferenceImage[],
  options: ImageOptions = {},
): Promise<ImageAnswer> {
  const model = resolveImageModelId(imageModel) || defaultImageModelId;
  const { aspectRatio, imageSize, mask, thinkingLevel } = options;
  const imageConfig = { ...(aspectRatio && { aspectRatio }), ...(imageSize && { imageSize }) };
  try {
    const answer = await askModel(
      client,
      model,
      {
        parts: [
          ...references.map(inline),
          ...(mask ? [inline(mask)] : []),
          { text: instructionFor(prompt, options) },
        ],
        ...(options.grounding && { tools: [{ googleSearch: searchFor(options.grounding) }] }),
        config: {
          responseModalities: ["TEXT", "IMAGE"],
          ...(Object.keys(imageConfig).length > 0 && { imageConfig }),
          thinkingConfig: thinkingLevel ? { thinkingLevel } : undefined,
        },
      },
      signal,
    );
    return imageAnswerFrom(answer, model);
  } catch (error) {
    return imageTrouble(error, signal);
  }
}

function searchFor(grounding: string) {
  const searchTypes = {
    ...(grounding !== "image" && { webSearch: {} }),
    ...(grounding !== "web" && { imageSearch: {} }),
  };
  return { searchTypes };
}

const tasks: Readonly<Record<string, string>> = {
  upscale:
    "Give this picture again at a higher resolution, with clearer detail. Change nothing that it shows.",
  svg_layering:
    "Give the picture, and after it the same as one complete SVG document whose parts are named groups that can be edited.",
};

const backgrounds: Readonly<Record<string, string>> = {
  transparent: "The background is transparent.",
  opaque: "The background is opaque.",
};

/** What the API has no field for is said in words. */
function instructionFor(
  prompt: string,
  { task = "", background = "", mask }: ImageOptions,
): string {
  return [
    prompt.trim(),
    tasks[task],
    backgrounds[background],
    mask && "The last picture is a mask: change only what is white in it.",
  ]
    .filter(Boolean)
    .join("\n\n");
}

/** Has a model write a program that draws, where that is wanted. */
export async function runGoogleCodeExecution(
  task: string,
  client: GoogleClient,
  model: string,
  signal: AbortSignal,
): Promise<ImageAnswer> {
  try {
    const answer = await askModel(
      client,
      model,
      {
        parts: [{ text: `Draw this chart with matplotlib, and show it: ${task}` }],
        tools: [{ codeExecution: {} }],
      },
      signal,
    );
    return imageAnswerFrom(answer, model);
  } catch (error) {
    return imageTrouble(error, signal);
  }
}
