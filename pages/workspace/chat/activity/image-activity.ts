import type { Translate } from "@zundra/localization/strings";
import { toolBillingLabels } from "@zundra/protocol/agents";
import { isInFlightStatus } from "@zundra/protocol/item-status";
import { isAbsolutePath, pathBaseName } from "@zundra/protocol/paths";
import { isRecord } from "@zundra/protocol/values";
import { isOnOtherComputer } from "../../facts/paths/file-references.ts";
import { firstText, parseToolCall, truncateText } from "../../facts/tools/tool-call.ts";
import type { ParsedToolCall, ToolArguments } from "../../facts/tools/tool-call.ts";
import { toolKindOf } from "../../facts/tools/tool-kinds.ts";
import type {
  ImageActivity,
  ImageSource,
  ToolActivity,
  ToolActivityItem,
} from "./activity-records.ts";
import { serviceResultOf } from "./result-text.ts";

type Fields = Record<string, unknown>;

const formats = new Map<unknown, string>([
  ["image/png", "PNG"],
  ["image/jpeg", "JPEG"],
  ["image/gif", "GIF"],
  ["image/webp", "WebP"],
]);

const imageTool = /(?:^|_)(?:(generate|create)[-_]?image|(edit)[-_]?image|image[-_]?gen)$/i;

/** The activity of a call that makes or changes an image; nothing for other calls. */
export function imageToolActivity(
  item: ToolActivityItem,
  t: Translate,
  { rawName, args }: ParsedToolCall = parseToolCall(item),
): ToolActivity | undefined {
  if (toolKindOf(rawName) !== "image") return undefined;
  const match = imageTool.exec(rawName.split(/__|[./:]/).at(-1) ?? "");
  if (!match) return undefined;

  const result = serviceResultOf(item);
  const operation = result.imageOperation ?? args.action;
  const editing = match[2] !== undefined || operation === "edit";
  const generating = match[1] !== undefined || operation === "generate";
  const prompt = firstText([args.prompt, args.Prompt]);
  const references = (Array.isArray(args.reference_paths) ? args.reference_paths : [])
    .map((path) => firstText([path]))
    .filter((path) => path !== "" && !isOnOtherComputer(path));

  const failed = hasFailed(item);
  const kind = imageKind(editing, references.length > 0 && !generating);
  const failedKey = kind === "imageReferences" ? undefined : `toolCatalog.${kind}.title`;
  const running = isInFlightStatus(item.status) ? "running." : "";
  return {
    title: t((failed && failedKey) || `toolAction.${running}${kind}`),
    subtitle: imageSubtitle(args, prompt, editing ? references[0] : undefined),
    icon: "image",
    image: { prompt, references, editing, ...outputOf(result, failed, t) },
  };
}

function imageKind(editing: boolean, refersOnly: boolean) {
  if (editing) return "imageEdit";
  return refersOnly ? "imageReferences" : "image";
}

function hasFailed({ status = "", error, result }: ToolActivityItem): boolean {
  const isError = isRecord(result) && Boolean(result.isError);
  return ["failed", "declined", "interrupted"].includes(status) || Boolean(error) || isError;
}

function imageSubtitle(args: ToolArguments, prompt: string, original: string | undefined): string {
  const told = [args.title, args.toolSummary].map((text) => firstText([text]));
  return truncateText(told.find((text) => text && text !== prompt) ?? pathBaseName(original));
}

function outputOf(result: Fields, failed: boolean, t: Translate): Partial<ImageActivity> {
  const format = formats.get(result.mimeType);
  const { path, size } = result;
  const source = imageProviderLabel(result, t);
  const isHere = isAbsolutePath(path) && !isOnOtherComputer(path);
  return {
    ...(!failed && format && isHere && { path }),
    ...(format && { format }),
    ...(typeof size === "number" && Number.isSafeInteger(size) && size > 0 && { size }),
    ...(source && { source }),
  };
}

const billingKeys = new Map<unknown, string>([
  [toolBillingLabels["google-api"], "activity.imageGoogle"],
  [toolBillingLabels["zundra-credits"], "activity.imageZundraCredits"],
  [toolBillingLabels["google-subscription"], "activity.imageGoogleAccount"],
  [toolBillingLabels["google-account"], "activity.imageGoogleAccount"],
]);

const joined = (...parts: string[]) => parts.filter(Boolean).join(" · ");

/** Who made an image; nothing when the result doesn't say it in words that we know. */
export function imageProviderLabel(result: Fields, t: Translate): ImageSource | undefined {
  const { source, billing, imageModel, imageModelName } = result;
  const isCodex = source === "codex" && billing === toolBillingLabels["codex-account"];
  const billingKey = isCodex ? "activity.imageCodex" : billingKeys.get(billing);
  if (!billingKey || (!isCodex && source !== "gemini")) return undefined;

  const provider = t(isCodex ? "activity.imageProviderOpenAI" : "activity.imageProviderGoogle");
  const isModelId = typeof imageModel === "string" && /^[\w.-]{1,100}$/.test(imageModel);
  const model = isModelId ? imageModel : "";
  return {
    label: joined(provider, truncateText(firstText([imageModelName]), 64) || model),
    details: joined(model, t(billingKey)),
  };
}
