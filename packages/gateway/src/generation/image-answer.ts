import { isRecord, textOf } from "@zundra/protocol/values";
import { type ModelAnswer, type Trouble, troubleOf } from "../research/ask.ts";

export interface GeneratedPart {
  imageB64: string;
  mime: string;
  /** What the picture is beside others, such as a layer. */
  role?: string;
}

/** What a service has made. `source` names the service that did. */
export interface ImageAnswer extends Trouble {
  imageB64?: string;
  mime?: string;
  images?: GeneratedPart[];
  imageModel?: string;
  source?: "gemini" | "codex";
}

/** A picture to work from. */
export interface ReferenceImage {
  type: "image";
  mime_type: string;
  /** Base64. */
  data: string;
}

/** Google declines some pictures; that is no failure of the service. */
const refusals: Readonly<Record<string, string>> = {
  RECITATION: "image-recitation",
  IMAGE_RECITATION: "image-recitation",
  SAFETY: "image-safety",
  IMAGE_SAFETY: "image-safety",
  PROHIBITED_CONTENT: "image-safety",
  IMAGE_PROHIBITED_CONTENT: "image-safety",
  BLOCKLIST: "image-safety",
};

/** The pictures in a model's answer. */
export function imageAnswerFrom({ parts, ending }: ModelAnswer, imageModel: string): ImageAnswer {
  const images = parts.flatMap(({ inlineData, text }): GeneratedPart[] => {
    if (isRecord(inlineData) && typeof inlineData.data === "string") {
      return [{ imageB64: inlineData.data, mime: textOf(inlineData.mimeType) || "image/png" }];
    }
    const drawing = /<svg[\s>][^]*<\/svg>/.exec(textOf(text))?.[0];
    if (!drawing) return [];
    return [
      { imageB64: Buffer.from(drawing).toString("base64"), mime: "image/svg+xml", role: "svg" },
    ];
  });
  const [first] = images;
  if (!first) {
    const errorCode = refusals[ending] ?? "image-unavailable";
    return { error: "No image came back.", errorCode, source: "gemini", imageModel };
  }
  const layers = images.map((image, index) =>
    images.length > 1 && !image.role ? { ...image, role: index === 0 ? "image" : "layer" } : image,
  );
  return {
    imageB64: first.imageB64,
    mime: first.mime,
    ...(images.length > 1 && { images: layers }),
    imageModel,
    source: "gemini",
  };
}

/** What went wrong with Google's service, as an answer. */
export function imageTrouble(error: unknown, signal: AbortSignal): ImageAnswer {
  return { ...troubleOf(error, signal), errorCode: "image-unavailable", source: "gemini" };
}
