import { t } from "@zundra/localization/strings";

/** The chat takes no message now, but will when its turn has ended. */
export class ChatBusyError extends Error {
  constructor() {
    super(t("error.chatBusy"));
    this.name = "ChatBusyError";
  }
}
