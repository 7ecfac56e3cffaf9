import { pathBaseName } from "@zundra/protocol/paths";
import { withoutMarks } from "@zundra/protocol/previews";
import { requestQuestions } from "@zundra/protocol/questions";
import type { PendingRequest } from "@zundra/protocol/records/requests";
import type { TurnRecord } from "@zundra/protocol/records/turn";
import type { AttentionNotice } from "@zundra/protocol/session";
import { bareToolName } from "@zundra/protocol/tool-names";
import { activityText } from "@zundra/protocol/turn-text";
import { isRecord, textStart } from "@zundra/protocol/values";

// What a notice says beyond its kind. Without previews it tells nothing of what a chat is about.

const maximumLength = 200;
/** Enough of an answer to fill a notice, whatever marks it holds. */
const maximumReadLength = 2000;

type Texts = Pick<AttentionNotice, "subtitle" | "body">;
type Text = NonNullable<Texts["body"]>;

/** A text of the program's own, below "notifications". */
const own = (key: string, params?: Record<string, string | number>): Text => ({
  key: `notifications.${key}`,
  ...(params && { params }),
});

export function completedTexts({ items }: TurnRecord, previews: boolean): Texts {
  if (!previews) return {};
  const count = (...types: string[]) => items.filter(({ type }) => types.includes(type)).length;
  const files = fileNames(items.flatMap(({ changes = [] }) => changes.map(({ path }) => path)));
  const images = count("generatedImage", "imageGeneration");
  const searches = count("webSearch");

  const answer = items.findLast((item) => item.type === "agentMessage" && activityText(item));
  const text = answer && oneLine(withoutMarks(textStart(activityText(answer), maximumReadLength)));
  const saying = (subtitle: Text | undefined, body?: Text): Texts => ({
    subtitle,
    body: text ? { text } : body,
  });

  const [file] = files;
  if (file && files.length === 1) {
    return saying(own("completed.filesOne", { file }), own("completed.filesBodyOne", { file }));
  }
  if (file) {
    const named = own("completed.filesBodyMany", { files: oneLine(files.join(", ")) });
    return saying(own("completed.filesMany", { count: files.length }), named);
  }
  if (images > 0) {
    const made =
      images === 1 ? own("completed.imagesOne") : own("completed.imagesMany", { count: images });
    return saying(made, own("completed.imagesBody"));
  }
  return saying(searches > 0 ? own("completed.searches", { count: searches }) : undefined);
}

/** Failures that the program has words for, by their marks. */
const reasons = new Map<string | undefined, string>([
  ["response-stream", "responseStream"],
  ["subscription-quota", "subscriptionQuota"],
  ["quota", "quota"],
  ["credits", "credits"],
  ["auth-invalid", "key"],
  ["model-access", "modelAccess"],
  ["model-unavailable", "modelUnavailable"],
]);

export function failedTexts({ error = "" }: TurnRecord, previews: boolean): Texts {
  const mark = /^\[zundra:([a-z-]+)/.exec(error)?.[1];
  const reason = reasons.get(mark);
  if (reason) return { body: { key: `feedback.${reason}.title` } };
  const text = mark ? "" : oneLine(error);
  return previews && text ? { body: { text } } : {};
}

export function questionTexts(request: PendingRequest, previews: boolean): Texts {
  const questions = requestQuestions(request) ?? [];
  const count = questions.length;
  const subtitle = count > 1 ? own("question.countSubtitle", { count }) : own("question.subtitle");
  const text = oneLine(questions[0]?.question ?? "");
  if (previews && text) return { subtitle, body: { text } };
  return count > 1 ? { body: own("question.count", { count }) } : {};
}

export function approvalTexts(request: PendingRequest, previews: boolean): Texts {
  const body = previews ? wantedAction(request) : kindOfAction(request);
  return body ? { body } : {};
}

function kindOfAction({ method, params }: PendingRequest): Text | undefined {
  if (isFileChange(method)) return own("approval.files");
  if (method === "item/permissions/requestApproval") return own("approval.permissions");
  return commandOf(params) ? own("approval.command") : undefined;
}

function wantedAction(request: PendingRequest): Text | undefined {
  const { method, params } = request;
  if (isFileChange(method)) return filesToEdit(fileNames(requestedPaths(params)));
  const command = commandOf(params);
  if (command) return own("approval.commandPreview", { command });
  const tool = typeof params.toolName === "string" && bareToolName(oneLine(params.toolName));
  return tool ? own("approval.toolPreview", { tool }) : kindOfAction(request);
}

const isFileChange = (method: string) =>
  method === "item/fileChange/requestApproval" || method === "applyPatchApproval";

function commandOf({ command, input }: Record<string, unknown>): string {
  const ofTool = isRecord(input) ? (input.CommandLine ?? input.command) : undefined;
  const words = [command ?? ofTool].flat().filter((word) => typeof word === "string");
  return oneLine(words.join(" "));
}

function filesToEdit([first, second, ...others]: readonly string[]): Text {
  if (!first) return own("approval.files");
  if (!second) return own("approval.fileSingle", { file: first });
  return others.length === 0
    ? own("approval.filePair", { first, second })
    : own("approval.fileMany", { first, second, count: others.length });
}

/** The files that a request names, whichever way its agent does it. */
function requestedPaths({ changes, ...single }: Record<string, unknown>): string[] {
  const listed = Array.isArray(changes) ? changes.filter(isRecord) : [];
  const named = [single, ...listed].map(({ path, filePath }) => path ?? filePath);
  const keys = isRecord(changes) ? Object.keys(changes) : [];
  return [...named, ...keys].filter((path) => typeof path === "string");
}

function fileNames(paths: readonly string[]): string[] {
  return [...new Set(paths)].map(pathBaseName);
}

function oneLine(text: string): string {
  const line = text.replace(/\s+/g, " ").trim();
  return line.length > maximumLength ? `${textStart(line, maximumLength - 1)}…` : line;
}
