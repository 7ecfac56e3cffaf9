import type { GeneratedPart, ImageAnswer } from "@zundra/gateway/generation/image-answer";
import type { ImageOptions } from "@zundra/gateway/generation/images";
import { toolBillingLabels } from "@zundra/protocol/agents";
import { resolveGeminiImageModel } from "@zundra/protocol/image-models";
import type { ToolCallResult, ToolPart } from "@zundra/protocol/tool-results";
import { rasterMime } from "@zundra/system/raster-mime";
import { failure } from "../tool-answers.ts";
import type { ToolCall } from "../tool-call.ts";
import type { PaidProvider } from "../tool-request.ts";
import { unavailableHint } from "../unavailable-hints.ts";

export interface ImageOrigin {
  /** Who was asked last. */
  provider: PaidProvider;
  attemptedProviders: PaidProvider[];
  options?: ImageOptions;
}

interface Output {
  path: string;
  mimeType: string;
  size: number;
  role: string;
  bytes: Buffer;
}

/** Bytes. */
const largestImage = 64 * 1024 * 1024;
const largestInline = 16 * 1024 * 1024;
const mostInline = 6;

const refusals: Readonly<Record<string, string>> = {
  "image-recitation":
    "Google declined this image because of its source-similarity filter. Describe a distinct composition to try another image.",
  "image-safety": "Google declined this image under its content policy.",
};

/** Keeps what a service has made, if it is what it says to be, and tells where it lies. */
export async function imageOutput(
  call: ToolCall,
  answer: ImageAnswer,
  { provider, attemptedProviders, options = {} }: ImageOrigin,
): Promise<ToolCallResult> {
  call.checkActive();
  const { error, errorCode = "image-unavailable", httpStatus, images, imageB64 } = answer;
  const parts = images?.length ? images : imageB64 ? [{ imageB64, mime: answer.mime ?? "" }] : [];
  if (call.lease.notePayment(httpStatus) && parts.length === 0) {
    return call.unavailable(unavailableHint(call.tool), { attemptedProviders });
  }
  const isChart = call.tool === "render_chart";
  if (parts.length === 0 || error || answer.source !== provider) {
    const who = provider === "codex" ? "Codex account" : "Google";
    const what = isChart ? "chart rendering" : "image generation";
    const details = { code: errorCode, ...(httpStatus !== undefined && { httpStatus }) };
    return failure(
      refusals[errorCode] ?? `${who} ${what} did not return an image. No image was produced.`,
      { error: details, attemptedProviders },
    );
  }
  const outputs: Output[] = [];
  for (const part of parts) {
    const output = await saveImage(call, part);
    if (typeof output === "string") return failure(output, { error: { code: "invalid-image" } });
    outputs.push(output);
  }
  const isDrawing = ({ mimeType }: Output) => mimeType === "image/svg+xml";
  const primary = outputs.find((output) => !isDrawing(output)) ?? outputs[0]!;
  const drawing = outputs.find(isDrawing);
  const billing =
    provider === "codex" ? toolBillingLabels["codex-account"] : call.lease.billingLabel;
  const { mask: _mask, ...told } = options;
  const model = answer.imageModel;
  const modelName = provider === "gemini" && resolveGeminiImageModel(model)?.displayName;
  const payload = {
    source: provider,
    billing,
    path: primary.path,
    mimeType: primary.mimeType,
    size: primary.size,
    attemptedProviders,
    ...(drawing && { svgPath: drawing.path }),
    ...(outputs.length > 1 && {
      paths: outputs.map(({ path }) => path),
      outputs: outputs.map(({ bytes: _bytes, ...output }) => output),
    }),
    ...told,
    ...(model && { imageModel: model }),
    ...(modelName && { imageModelName: modelName }),
    ...(!isChart && { imageOperation: call.tool === "edit_image" ? "edit" : "generate" }),
  };
  const isInline = call.options.inlineImages === true;
  const words = wordsFor(isChart, outputs, primary, drawing);
  const closing = isInline ? "" : " Use a native image/file view tool to inspect the saved image.";
  const result = call.answer(`${words} Source: ${billing}.${closing}`, payload);
  return isInline ? { ...result, content: [...result.content, ...inlineParts(outputs)] } : result;
}

function wordsFor(
  isChart: boolean,
  outputs: readonly Output[],
  primary: Output,
  drawing: Output | undefined,
): string {
  const others = outputs.filter((output) => output !== primary && output !== drawing);
  return [
    `${isChart ? "Chart" : "Image"} saved to ${primary.path}.`,
    ...(drawing && drawing !== primary ? [`Editable layered SVG saved to ${drawing.path}.`] : []),
    ...others.map(({ path }, index) => `Layer ${index + 1} saved to ${path}.`),
  ].join(" ");
}

const inlineParts = (outputs: readonly Output[]): ToolPart[] =>
  outputs
    .filter(({ mimeType, size }) => mimeType !== "image/svg+xml" && size <= largestInline)
    .slice(0, mostInline)
    .map(({ bytes, mimeType }) => ({ type: "image", data: bytes.toString("base64"), mimeType }));

/** Writes one picture; gives a sentence for one that isn't what it says to be. */
async function saveImage(
  call: ToolCall,
  { imageB64, mime, role }: GeneratedPart,
): Promise<Output | string> {
  const encoded = imageB64.replace(/\s+/g, "");
  const isSound =
    encoded !== "" &&
    encoded.length <= Math.ceil((largestImage * 4) / 3) + 4 &&
    encoded.length % 4 === 0 &&
    /^[A-Za-z0-9+/]*={0,2}$/.test(encoded);
  if (!isSound) return "The media service returned invalid or oversized image data.";
  const bytes = Buffer.from(encoded, "base64");
  const declared = mime.split(";")[0]?.trim().toLowerCase() ?? "";
  if (declared === "image/svg+xml") {
    if (!/<svg[\s>]/i.test(bytes.subarray(0, 512).toString())) {
      return "The media service returned invalid SVG data.";
    }
    const path = await call.save("svg", bytes);
    return { path, mimeType: declared, size: bytes.length, role: role ?? "svg", bytes };
  }
  const mimeType = rasterMime(bytes);
  if (!mimeType || (declared && declared !== mimeType)) {
    return "The media service returned an unsupported or inconsistent raster format.";
  }
  const extension = mimeType === "image/jpeg" ? "jpg" : mimeType.slice("image/".length);
  const path = await call.save(extension, bytes);
  return { path, mimeType, size: bytes.length, role: role ?? "image", bytes };
}
