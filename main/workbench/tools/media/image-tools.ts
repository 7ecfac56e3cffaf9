import type { ImageAnswer } from "@zundra/gateway/generation/image-answer";
import type { ImageOptions } from "@zundra/gateway/generation/images";
import { MediaInputError } from "@zundra/gateway/interactions";
import {
  GEMINI_IMAGE_ASPECT_RATIOS,
  GEMINI_IMAGE_BACKGROUNDS,
  GEMINI_IMAGE_GROUNDING_MODES,
  GEMINI_IMAGE_SIZES,
  GEMINI_IMAGE_TASKS,
  GEMINI_IMAGE_THINKING_LEVELS,
} from "@zundra/gateway/tools/making-tools";
import { trimmedText } from "@zundra/protocol/values";
import { statusOf } from "../tool-answers.ts";
import type { ToolCall, ToolHandler } from "../tool-call.ts";
import { requiredText } from "../tool-inputs.ts";
import type { PaidProvider } from "../tool-request.ts";
import { unavailableHint } from "../unavailable-hints.ts";
import { imageOutput } from "./image-output.ts";
import { readReferences } from "./reference-images.ts";

type Fields = Record<string, unknown>;

const choices: readonly (readonly [
  argument: string,
  option: keyof Omit<ImageOptions, "mask" | "task">,
  values: readonly string[],
  refusal: string,
])[] = [
  [
    "aspect_ratio",
    "aspectRatio",
    GEMINI_IMAGE_ASPECT_RATIOS,
    "Supply a supported aspect_ratio such as 1:1, 16:9, 9:16, 4:3, or 3:4.",
  ],
  [
    "image_size",
    "imageSize",
    GEMINI_IMAGE_SIZES,
    "Supply a supported image_size: 1K, 2K, 4K, or 8K.",
  ],
  [
    "background",
    "background",
    GEMINI_IMAGE_BACKGROUNDS,
    "Supply a supported background: auto, opaque, or transparent.",
  ],
  [
    "thinking_level",
    "thinkingLevel",
    GEMINI_IMAGE_THINKING_LEVELS,
    "Supply a supported thinking_level: minimal, medium, or high.",
  ],
  [
    "grounding",
    "grounding",
    GEMINI_IMAGE_GROUNDING_MODES,
    "Supply a supported grounding mode: web, image, or web_and_image.",
  ],
];

/** Makes a picture or changes one, with whom the user has chosen for that. */
export const makeImage: ToolHandler = async (call) => {
  const { args } = call;
  const isEdit = call.tool === "edit_image";
  const task = taskOf(args, isEdit);
  const prompt =
    task === "upscale" ? trimmedText(args.prompt) : requiredText(args.prompt, "Image prompt");
  const references = await readReferences(call, args.reference_paths);
  if (isEdit && references.length === 0) {
    throw new MediaInputError("Select at least one local image to edit.");
  }
  const options = await optionsOf(call, task, isEdit);
  const runs = new ImageRuns(call, (runCall) => {
    const { subscriptionClient } = runCall.options;
    const { payment, capabilities } = runCall.lease;
    if (subscriptionClient && !payment.key) {
      const { spending } = runCall.request;
      return subscriptionClient.generateImage(
        prompt,
        references,
        options,
        runCall.signal,
        (usage, model) => spending.add(usage, model),
      );
    }
    return runCall.gateway.runGeminiImageGeneration(
      prompt,
      runCall.googleClient("v1beta"),
      trimmedText(capabilities.geminiImageModel) || undefined,
      runCall.signal,
      references,
      options,
    );
  });
  const outcome = await chooseProvider(call, runs);
  if (!outcome) {
    const { attemptedProviders } = runs;
    return call.unavailable(unavailableHint(call.tool), { attemptedProviders });
  }
  const { answer, provider } = outcome;
  return imageOutput(call, answer, {
    provider,
    attemptedProviders: runs.attemptedProviders,
    options: options ?? {},
  });
};

function taskOf({ task }: Fields, isEdit: boolean): string | undefined {
  if (task === undefined) return undefined;
  const named = trimmedText(task);
  const allowed = GEMINI_IMAGE_TASKS.filter((name) => isEdit || name !== "upscale");
  if (allowed.includes(named)) return named;
  throw new MediaInputError(`Supply a supported task: ${allowed.join(" or ")}.`);
}

async function optionsOf(
  call: ToolCall,
  task: string | undefined,
  isEdit: boolean,
): Promise<ImageOptions | undefined> {
  const { args } = call;
  const options: ImageOptions = task ? { task } : {};
  if (isEdit && trimmedText(args.mask_path)) {
    const [mask] = await readReferences(call, [args.mask_path]);
    if (mask?.mime_type !== "image/png") {
      throw new MediaInputError("Supply a binary PNG file for mask_path.");
    }
    options.mask = mask;
  }
  for (const [argument, option, values, refusal] of choices) {
    if (args[argument] === undefined) continue;
    const value = trimmedText(args[argument]);
    if (!values.includes(value)) throw new MediaInputError(refusal);
    options[option] = value;
  }
  return Object.keys(options).length > 0 ? options : undefined;
}

/** Asks services for a picture, and keeps which ones were asked. */
class ImageRuns {
  readonly attemptedProviders: PaidProvider[] = [];
  readonly #call: ToolCall;
  readonly #askGoogle: (call: ToolCall) => Promise<ImageAnswer>;

  constructor(call: ToolCall, askGoogle: (call: ToolCall) => Promise<ImageAnswer>) {
    this.#call = call;
    this.#askGoogle = askGoogle;
  }

  google(): Promise<ImageAnswer> {
    this.attemptedProviders.push("gemini");
    this.#call.useProvider("gemini");
    return this.#askGoogle(this.#call);
  }

  /** The maker publishes no way to have pictures made on a Codex account. */
  codex(): ImageAnswer {
    this.attemptedProviders.push("codex");
    return { error: "Authorized Codex account unavailable." };
  }
}

interface Outcome {
  answer: ImageAnswer;
  provider: PaidProvider;
}

const hasImage = ({ imageB64, images }: ImageAnswer) => Boolean(imageB64 ?? images?.length);

/** Nothing when nobody can pay. */
async function chooseProvider(call: ToolCall, runs: ImageRuns): Promise<Outcome | undefined> {
  const { lease } = call;
  const wanted = trimmedText(lease.capabilities.imageProvider) || "gemini";
  if (wanted === "gemini") {
    if (!lease.hasGoogleSource) return undefined;
    return { answer: await runs.google(), provider: "gemini" };
  }
  if (wanted === "prefer-gemini") {
    const answer = await tryGoogle(call, runs);
    if (hasImage(answer)) return { answer, provider: "gemini" };
    const codex = runs.codex();
    return lease.isOutOfCredit ? undefined : { answer: codex, provider: "codex" };
  }
  const answer = runs.codex();
  if (wanted !== "prefer-codex") return { answer, provider: "codex" };
  if (lease.hasGoogleSource) return { answer: await runs.google(), provider: "gemini" };
  return lease.isOutOfCredit ? undefined : { answer, provider: "codex" };
}

async function tryGoogle(call: ToolCall, runs: ImageRuns): Promise<ImageAnswer> {
  const unavailable = { error: "Google API image generation unavailable." };
  if (!call.lease.hasGoogleSource) return unavailable;
  try {
    const answer = await runs.google();
    call.lease.notePayment(answer.httpStatus);
    return answer;
  } catch (error) {
    call.checkActive();
    call.lease.notePayment(statusOf(error));
    return unavailable;
  }
}
