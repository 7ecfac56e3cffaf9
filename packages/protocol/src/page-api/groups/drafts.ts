import * as z from "zod/mini";
import { type DraftSnapshot, draftSnapshotSchema, savedDraftSchema } from "../../records/drafts.ts";
import { record } from "../../records/record.ts";
import { id, input } from "../arguments.ts";
import { blocking, call, event, signal } from "../members.ts";

/** What was typed and not yet sent. */
export const drafts = {
  /** This window's drafts; null when it has none. */
  load: call("drafts:load", [], z.nullable(draftSnapshotSchema)),
  /** The saved drafts of the account, the newest first. */
  list: call("drafts:list", [], z.array(savedDraftSchema)),
  /** Never throws: a failure is an answer too. */
  save: blocking(
    "drafts:save",
    [{ snapshot: input<DraftSnapshot>() }],
    z.discriminatedUnion("saved", [
      record({ saved: z.literal(true) }),
      record({ saved: z.literal(false), error: z.string() }),
    ]),
  ),
  /** Shows the window that holds the draft, or a new one. */
  open: call("drafts:open", [{ owner: id }, { key: id }], z.literal(true)),
  /** The user asks for the list of saved drafts. */
  onOpen: signal("app:drafts"),
  /** Gives the key of the draft to show. */
  onRestore: event("app:restore-draft", z.string()),
};
