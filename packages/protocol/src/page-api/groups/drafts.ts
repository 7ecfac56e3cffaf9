import * as z from "zod/mini";
import {
  type DraftChanges,
  draftProblemSchema,
  draftSnapshotSchema,
  leftDraftSchema,
  savedDraftSchema,
} from "../../records/drafts.ts";
import { record } from "../../records/record.ts";
import { id, input } from "../arguments.ts";
import { call, event, signal } from "../members.ts";

/** What was typed and not yet sent. */
export const drafts = {
  /** This window's drafts; null when it has none. */
  load: call("drafts:load", [], z.nullable(draftSnapshotSchema)),
  /** The saved drafts of the account, the newest first. */
  list: call("drafts:list", [], z.array(savedDraftSchema)),
  /**
   * Goes out at every edit, without waiting for the last answer. Never rejects: a failure is an
   * answer too. What was typed counts more than the state of the program, so it is always open.
   */
  save: call(
    "drafts:save",
    [{ changes: input<DraftChanges>() }],
    z.discriminatedUnion("saved", [
      record({ saved: z.literal(true), problems: z.optional(z.array(draftProblemSchema)) }),
      record({ saved: z.literal(false), error: z.string() }),
    ]),
    { open: true },
  ),
  /** The newest draft of the chat that a closed window has left, if no open one has any. */
  left: call("drafts:left", [{ chatId: id }], z.nullable(leftDraftSchema)),
  /** This window has saved such a draft as its own. */
  taken: call("drafts:taken", [{ owner: id }, { key: id }], z.literal(true)),
  /** Shows the window that holds the draft, or a new one. */
  open: call("drafts:open", [{ owner: id }, { key: id }], z.literal(true)),
  /** The user asks for the list of saved drafts. */
  onOpen: signal("app:drafts"),
  /** Gives the key of the draft to show. */
  onRestore: event("app:restore-draft", z.string()),
};
