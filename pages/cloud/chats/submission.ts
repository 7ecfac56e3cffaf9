import type { ChatAttachment } from "@zundra/protocol/records/attachment";
import type { SessionDocument, SessionSelection, TurnSubmission } from "@zundra/protocol/session";
import { presentSessionSummary } from "@zundra/protocol/session";

type Message = Pick<TurnSubmission, "text" | "attachmentIds" | "localAttachments">;

/** Files of this device that others know only by an address that means something here. */
const staysHere = ({ id }: ChatAttachment) => /^context-(?:local|ref):/.test(id);

/** A message as the service takes it. */
export function buildSubmission(
  text: string,
  attachments: readonly ChatAttachment[] = [],
): Message {
  const localAttachments = attachments.filter(staysHere);
  return {
    text,
    attachmentIds: attachments.filter((file) => !staysHere(file)).map(({ id }) => id),
    ...(localAttachments.length > 0 && {
      localAttachments,
    }),
  };
}

/** Who answers in the chat, once nothing runs any more. */
export function selectionOf({ chat }: SessionDocument): SessionSelection {
  const { agent, model, effort, permission, executionMode, customAgent } =
    presentSessionSummary(chat);
  return {
    agent,
    model,
    effort,
    permission,
    ...(executionMode && { executionMode }),
    ...(customAgent && { customAgent }),
  };
}
