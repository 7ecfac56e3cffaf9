import { t } from "@zundra/localization/strings";
import { UserError } from "@zundra/protocol/user-error";
import { afterEach, expect, test, vi } from "vitest";
import {
  canvasFileErrorText,
  friendlyErrorFeedback,
  friendlyErrorText,
  queueErrorText,
  syncErrorText,
} from "./error-feedback.ts";

afterEach(() => vi.unstubAllGlobals());

test.each([
  [new Error("The user aborted a request."), null],
  [{ name: "AbortError", message: "quota" }, null],
  ["interrupted", null],
  ["spawn E2BIG", "Couldn’t complete this request"],
  [{ code: "storage_quota_exceeded" }, t("storage.quotaExceeded")],
  [new Error("ENOSPC: no space left on device, write"), t("local.feedback.diskFull")],
  ["Failed to write: (code: 778) disk I/O error", t("local.feedback.diskFull")],
  [new DOMException("Too much", "QuotaExceededError"), t("local.feedback.diskFull")],
  ["Sensitive credential files are excluded from x", t("local.attach.credentials")],
  ["protected_directory", t("shell.protectedCloudFolder")],
  ["Error: [zundra:project-delete-busy]", t("deleteProject.busy")],
  ["[zundra:git-conflict]", t("branch.error.conflict")],
  [{ userFacing: true, message: "Pick a folder." }, "Pick a folder."],
  [new UserError("error.attachmentTooLarge"), "Attachments must be files under 40 MB."],
  [
    "[zundra:subscription-quota:90m]",
    t("feedback.subscriptionQuota.bodyReset", { reset: "1h 30m" }),
  ],
])("the notice of %j", (error, text) => {
  expect(friendlyErrorFeedback(error, t)).toBe(text);
});

test("where there is no notice, there is still a text for whoever asks", () => {
  expect(friendlyErrorText("interrupted", t)).toBe(t("feedback.stopped.body"));
  expect(friendlyErrorText("spawn E2BIG", t)).toBe(t("feedback.general.body"));
});

test.each([
  [{ code: "outside_workspace" }, "canvas.filePermission"],
  ["ENOENT", "canvas.fileMissing"],
  ["EISDIR: illegal operation", "local.canvas.fileUnsupported"],
  [{ code: "artifact_preview_too_large" }, "canvas.fileUnsupported", "mac"],
  ["boom", "canvas.fileFailed"],
])("why %j didn't open", (error, key, platform = "linux") => {
  vi.stubGlobal("document", { documentElement: { dataset: { platform } } });
  expect(canvasFileErrorText(error, t)).toBe(t(key));
});

test.each([
  ["[zundra:git-folder]", "branch.error.folder"],
  ["The turn did not start.", "queue.problem"],
  [undefined, "queue.problem"],
])("why queued messages wait after %j", (message, key) => {
  expect(queueErrorText(message, t)).toBe(t(key));
});

test("only the exact marker tells that drafts are too large to be synchronised", () => {
  expect(syncErrorText("[zundra:draft-limit]", t)).toBe(t("drafts.syncLimit"));
  expect(syncErrorText("[zundra:draft-limit] x", t)).toBe(t("workspace.syncFailed"));
});
