import { UserError } from "@zundra/protocol/user-error";

/** The chat takes no message now, but will when its turn has ended. */
export class ChatBusyError extends UserError {
  constructor() {
    super("error.chatBusy");
    this.name = "ChatBusyError";
  }
}
