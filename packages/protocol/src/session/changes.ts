import * as z from "zod/mini";
import { LocalContextAttachment } from "../attachments.ts";
import { boundedText, recordIdSchema } from "../schemas.ts";
import {
  emoji,
  list,
  replyQuote,
  sessionConfig,
  sessionSelection,
  sessionSummary,
} from "./records.ts";

const id = recordIdSchema;

const turnMark = <Shape extends z.core.$ZodShape>(shape: Shape) =>
  z.optional(z.object({ turnId: id, ...shape }));

/** A change to a session, or to the marks of one of its turns. */
export const sessionPatch = z.object({
  ...z.partial(z.pick(sessionSummary, { title: true, archived: true, pinned: true, unread: true }))
    .shape,
  ...z.partial(
    z.pick(sessionConfig, {
      model: true,
      permission: true,
      effort: true,
      agent: true,
      executionMode: true,
      module: true,
      scope: true,
      cwd: true,
      projectId: true,
      targetDeviceId: true,
    }),
  ).shape,
  /** Empty: none. */
  customAgent: z.optional(z.union([id, z.literal("")])),
  turnFeedback: turnMark({ feedback: z.nullable(z.enum(["up", "down"])) }),
  turnBookmark: turnMark({ bookmarked: z.boolean() }),
  turnReaction: turnMark({ emoji: z.nullable(emoji) }),
  turnPin: turnMark({ pinned: z.boolean() }),
});
export type SessionPatch = z.infer<typeof sessionPatch>;

/** A message on its way into a session. */
export const turnSubmission = z
  .object({
    /** The same at every attempt, so that the message arrives once. */
    clientMessageId: id,
    text: boundedText(2_000_000),
    attachmentIds: list(id, 100),
    localAttachments: z.optional(list(LocalContextAttachment, 100)),
    selection: sessionSelection,
    /** What the transcript shows in place of the text. */
    displayText: z.optional(boundedText(2_000_000)),
    workflowKind: z.optional(z.enum(["plan", "review", "goal", "schedule"])),
    readOnly: z.optional(z.boolean()),
    replyTo: z.optional(replyQuote),
    /** Makes the session if there is none yet. */
    createSession: z.optional(sessionConfig),
    sourceConstraint: z.optional(
      z.enum(["google-subscription", "google-api", "zundra-credits", "native-account"]),
    ),
    originClientDeviceId: z.optional(id),
    targetDeviceId: z.optional(id),
  })
  .check(
    z.refine(
      ({ text, attachmentIds, localAttachments = [] }) =>
        text.trim() !== "" || attachmentIds.length > 0 || localAttachments.length > 0,
      "An empty message",
    ),
  );
export type TurnSubmission = z.infer<typeof turnSubmission>;
