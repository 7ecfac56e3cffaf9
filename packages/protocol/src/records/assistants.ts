import * as z from "zod/mini";
import { agentIdSchema, effortSchema } from "../schemas.ts";
import { record, time } from "./record.ts";

/** What the user chooses for an assistant. */
const settings = {
  /** Made once from the first name; unique among the account's assistants. */
  slug: z.string(),
  name: z.string(),
  status: z.enum(["active", "archived"]),
  /** Each account has one chief of staff, which is there from the beginning. */
  roleKind: z.enum(["specialist", "chief-of-staff"]),
  /** "custom" for a photo that the service keeps, else the name of a portrait. */
  avatar: z.string(),
  /** Its instructions, as Markdown. */
  soulMarkdown: z.string(),
  /** "direct" where there is none. */
  tone: z.optional(z.enum(["direct", "warm", "professional", "candid"])),
  defaultAgent: agentIdSchema,
  defaultEffort: effortSchema,
  budgetPolicy: record({ maxStage2RunsPerHour: z.number(), maxDailyCredits: z.number() }),
};

/** An agent of the account that is always there, with a conversation of its own. */
export const personalBotSchema = record({
  id: z.string(),
  ...settings,
  /** "botchat_" and what follows "bot_" in its id. */
  primaryChatId: z.string(),
  /** Goes back unchanged with every change, so that none is lost. */
  updatedAt: time,
  inboundEmailAlias: z.optional(z.string()),
});
export type PersonalBot = z.infer<typeof personalBotSchema>;

export const personalBotSettingsSchema = z.partial(z.strictObject(settings));
export type PersonalBotSettings = z.infer<typeof personalBotSettingsSchema>;

/** Something that an assistant does by itself. */
export const assistantDutySchema = record({
  id: z.string(),
  title: z.string(),
  /** "trigger" for what it watches. */
  kind: z.string(),
  enabled: z.boolean(),
});
export type AssistantDuty = z.infer<typeof assistantDutySchema>;

/** Two memories of one id in different scopes are different ones. */
export const assistantMemorySchema = record({
  id: z.string(),
  summary: z.string(),
  /** "core": shared by all the account's assistants. */
  scope: z.optional(z.string()),
  sourceTurnId: z.optional(z.string()),
});
export type AssistantMemory = z.infer<typeof assistantMemorySchema>;

/** The short report of a run in the background. */
export const assistantBriefingSchema = record({
  runId: z.string(),
  createdAt: time,
  /** Its first line is its title. */
  brief: z.string(),
  /** An action that the run prepared, and that waits for the user. */
  actionId: z.optional(z.string()),
  handoffId: z.optional(z.string()),
  runChatId: z.optional(z.string()),
});
export type AssistantBriefing = z.infer<typeof assistantBriefingSchema>;

/** An action that an assistant has prepared, as the user is to see it before it happens. */
export const assistantActionReviewSchema = record({
  id: z.string(),
  runId: z.string(),
  /** "gmail.send", "calendar.invite", "local.write" or another. */
  action: z.string(),
  /** Of the payload under review. Every decision names it, so that nobody agrees to something else. */
  payloadSha256: z.string(),
  payload: z.record(z.string(), z.unknown()),
  /** "pending" while it waits. */
  status: z.string(),
  /** Milliseconds since 1970. */
  expiresAt: z.number(),
  executable: z.boolean(),
  /** The service carries it out itself, as soon as the user agrees. */
  live: z.boolean(),
  /** Of a live action: what may still be changed. */
  editableFields: z.optional(z.array(z.string())),
});
export type AssistantActionReview = z.infer<typeof assistantActionReviewSchema>;

/** What an assistant has looked at in the background. */
export const assistantCheckLogSchema = record({
  events: z.array(
    record({
      /** Such as "gmail_history_id". */
      source: z.string(),
      createdAt: time,
      result: record({ stageReached: z.unknown(), reason: z.optional(z.string()) }),
      usage: z.optional(
        record({
          source: z.string(),
          inputTokens: z.number(),
          outputTokens: z.number(),
          credits: z.optional(z.number()),
        }),
      ),
    }),
  ),
  runs: z.array(record({ id: z.string(), triggerSource: z.string(), status: z.string() })),
  unchangedChecks: z.number(),
});
export type AssistantCheckLog = z.infer<typeof assistantCheckLogSchema>;
