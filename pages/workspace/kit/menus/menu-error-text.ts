import type { Translate } from "@zundra/localization/strings";
import { friendlyErrorFeedback } from "../../facts/errors/error-feedback.ts";

/** What a menu says of an action that failed; nothing when the user stopped it. */
export const menuErrorText = (failure: unknown, translate: Translate): string =>
  friendlyErrorFeedback(failure, translate) ?? "";
