import type { Translate } from "@zundra/localization/strings";
import { errorMarker } from "@zundra/protocol/error-markers";
import { userErrorText } from "@zundra/protocol/user-error";
import { isRecord } from "@zundra/protocol/values";
import { noPreviewText } from "../paths/reveal-label.ts";
import {
  errorMessageText,
  isSilentError,
  parseErrorMarker,
  quotaResetText,
} from "./error-markers.ts";
import type { FeedbackKind } from "./error-markers.ts";

/** What any failure is called; the raw text of services and tools is never shown. */
export function friendlyErrorText(error: unknown, t: Translate): string {
  return ownErrorText(error, t) ?? kindText(parseErrorMarker(error), error, t);
}

/** The same as one line for a notice; null when the failure needs none. */
export function friendlyErrorFeedback(error: unknown, t: Translate): string | null {
  if (isSilentError(error)) return null;
  const kind = parseErrorMarker(error);
  const text = ownErrorText(error, t);
  if (text !== undefined) return text;
  if (kind === "stopped") return null;
  return kind === "general" ? t("feedback.general.title") : kindText(kind, error, t);
}

const ownMarker =
  /\[zundra:(?:project-delete-(changed|busy|draft|incomplete)|git-(folder|branch|busy|conflict|worktree|failed))\]/;

/** The last one is what Codex's database says, which can't write any more. */
const diskFull = /\bENOSPC\b|no space left on device|disk I\/O error/;

/** The text of a failure that is known exactly; nothing when only its kind can be told. */
function ownErrorText(error: unknown, t: Translate): string | undefined {
  const message = errorMessageText(error);
  const told = userErrorText(message, t);
  if (told !== undefined) return told;

  const record = isRecord(error) ? error : {};
  const isAbout = (code: string) => record.code === code || message.includes(code);
  if (isAbout("storage_quota_exceeded")) return t("storage.quotaExceeded");
  if (isAbout("storage_file_reclaimed")) return t("storage.fileReclaimed");
  if (record.code === "ENOSPC" || diskFull.test(message) || record.name === "QuotaExceededError")
    return t("local.feedback.diskFull");
  if (isAbout("Sensitive credential files")) return t("local.attach.credentials");
  if (isAbout("protected_directory")) return t("shell.protectedCloudFolder");

  const [, deletion, git] = ownMarker.exec(message) ?? [];
  if (deletion) return t(`deleteProject.${deletion}`);
  if (git) return t(`branch.error.${git}`);
  return record.userFacing === true && message ? message : undefined;
}

function kindText(kind: FeedbackKind, error: unknown, t: Translate): string {
  if (kind === "handoff") return t("local.feedback.handoff");
  const reset = kind === "subscriptionQuota" ? quotaResetText(error) : undefined;
  return reset ? t("feedback.subscriptionQuota.bodyReset", { reset }) : t(`feedback.${kind}.body`);
}

/** Why queued messages don't go out. */
export function queueErrorText(message: string | undefined, t: Translate): string {
  return parseErrorMarker(message) === "general" && ownErrorText(message, t) === undefined
    ? t("queue.problem")
    : friendlyErrorText(message, t);
}

const canvasCodes = new Map<unknown, string>([
  ["file_not_found", "canvas.fileMissing"],
  ["attachment_not_found", "canvas.fileMissing"],
  ["session_not_found", "canvas.fileMissing"],
  ["outside_workspace", "canvas.filePermission"],
  ["invalid_file_reference", "canvas.filePermission"],
  ["local_context_requires_device", "canvas.filePermission"],
]);

const canvasKinds = new Map<FeedbackKind, string>([
  ["file", "canvas.fileMissing"],
  ["readMissing", "canvas.fileMissing"],
  ["permission", "canvas.filePermission"],
  ["scope", "canvas.filePermission"],
]);

/** Why a file or folder didn't open in the canvas. */
export function canvasFileErrorText(error: unknown, t: Translate): string {
  const code = isRecord(error) ? error.code : undefined;
  const known = canvasCodes.get(code) ?? canvasKinds.get(parseErrorMarker(error));
  if (known) return t(known);
  const isUnsupported =
    code === "artifact_preview_too_large" ||
    /file path isn.t valid|\bEISDIR\b|\bENOTDIR\b/.test(errorMessageText(error));
  return isUnsupported ? noPreviewText(t) : t("canvas.fileFailed");
}

/** Why the workspace doesn't keep in step with its other copies. */
export function syncErrorText(message: string, t: Translate): string {
  if (message === errorMarker("draft-limit")) return t("drafts.syncLimit");
  if (message === errorMarker("draft-sync")) return t("drafts.syncFailed");
  return parseErrorMarker(message) === "general"
    ? t("workspace.syncFailed")
    : friendlyErrorText(message, t);
}
