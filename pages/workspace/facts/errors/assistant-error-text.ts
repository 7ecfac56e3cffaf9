import type { Translate } from "@zundra/localization/strings";
import { isRecord } from "@zundra/protocol/values";
import { friendlyErrorFeedback, friendlyErrorText } from "./error-feedback.ts";
import { errorMessageText, isSilentError, parseErrorMarker } from "./error-markers.ts";

/** Signs that a message was written for programmers, or holds what no notice may show. */
const technicalSigns = [
  /\n/,
  /^[[{]/,
  /Traceback|TypeError|ReferenceError|SyntaxError|errno|EINVAL|EADDRINUSE|ECONN|ENOTFOUND|ETIMEDOUT|AGY_ERROR|fetch failed/i,
  /\bHTTP\s+\d{3}\b/i,
  /^[a-z\d]+(?:_[a-z\d]+)+$/i,
  /(?:Invalid|Wrong|Missing|Unknown|Unexpected)\s+(?:workspace|socket|queued-message|draft|billing|checkout|project preview)/i,
  /\/Users\/|\/private\/|\/var\/folders\/|node_modules/i,
  /(?:API_KEY|ACCESS_TOKEN|SECRET)\b/i,
  /sk-(?:[a-z]+-)*[a-z\d]{12}|AIza[\w-]{20}/i,
];

const isTechnicalMessage = (message: string): boolean =>
  technicalSigns.some((sign) => sign.test(message));

const storageCodes: readonly unknown[] = ["storage_quota_exceeded", "storage_file_reclaimed"];

/** What a notice says of a failed action; nothing when there is nothing to tell. */
export function assistantErrorText(failure: unknown, translate: Translate): string {
  if (isSilentError(failure)) return "";
  const record = isRecord(failure) ? failure : {};
  if (storageCodes.includes(record.code)) return friendlyErrorText(failure, translate);

  const message = errorMessageText(failure);
  if (record.userFacing === true && message) return message;
  const isPlain =
    message !== "" &&
    message.length <= 240 &&
    parseErrorMarker(failure) === "general" &&
    !isTechnicalMessage(message);
  return isPlain ? message : (friendlyErrorFeedback(failure, translate) ?? "");
}
