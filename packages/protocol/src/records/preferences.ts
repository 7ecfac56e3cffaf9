import * as z from "zod/mini";
import type { ChatModel } from "../models.ts";
import { agentStatusSchema } from "./agents.ts";
import { googleBillingSchema } from "./choices.ts";
import { googleAccountStateSchema } from "./google-account.ts";
import { record } from "./record.ts";

export const appearanceSchema = z.enum(["system", "light", "dark"]);
export type Appearance = z.infer<typeof appearanceSchema>;

/** What the user has set for the whole program. */
export const preferencesSchema = record({
  googleSearch: z.boolean(),
  urlContext: z.boolean(),
  chartRendering: z.boolean(),
  imageGeneration: z.boolean(),
  nativeHistorySync: z.boolean(),
  imageProvider: z.enum(["gemini", "codex", "prefer-codex", "prefer-gemini"]),
  /** The preferred one first. */
  imageProviders: z.array(z.enum(["codex", "gemini"])),
  geminiImageModel: z.string(),
  enabledModels: z.array(z.string()),
  seenVisibleModels: z.array(z.string()),
  defaultModel: z.string(),
  /** Whether the user's own Gemini key may pay. */
  customKeyEnabled: z.boolean(),
  geminiAccessOrder: z.array(googleBillingSchema),
  appearance: appearanceSchema,
  /** "system" or a language id. */
  language: z.string(),
  dailyVignette: z.boolean(),
  desktopNotifications: z.boolean(),
  desktopNotificationPreviews: z.boolean(),
  desktopNotificationCompleted: z.boolean(),
  desktopNotificationFailed: z.boolean(),
  desktopNotificationApproval: z.boolean(),
  desktopNotificationQuestion: z.boolean(),
  desktopNotificationSound: z.boolean(),
  /** "always": also for the chat that is being read. */
  desktopNotificationScope: z.enum(["background", "always"]),
  automaticAppUpdateChecks: z.boolean(),
  browserShield: z.boolean(),
  browserShieldYoutubeStrict: z.boolean(),
  browserShieldExemptHosts: z.array(z.string()),
  browserPreferredTarget: z.enum(["builtin", "extension"]),
  computerUseEnabled: z.boolean(),
  computerUseBlockedApps: z.array(z.string()),
});
export type Preferences = z.infer<typeof preferencesSchema>;

const thinkingLevelSchema = z.enum(["minimal", "low", "medium", "high", "xhigh"]);

const chatModelSchema = record({
  id: z.string(),
  geminiModel: z.string(),
  displayName: z.string(),
  description: z.string(),
  contextWindow: z.number(),
  maxOutput: z.number(),
  thinkingLevels: z.readonly(z.array(thinkingLevelSchema)),
  defaultThinking: thinkingLevelSchema,
  requiresZundraSdk: z.boolean(),
}) satisfies z.ZodMiniType<ChatModel>;

/** The settings pages' view of the whole program. */
export const settingsSnapshotSchema = record({
  preferences: preferencesSchema,
  googleSubscription: googleAccountStateSchema,
  /** Who pays for Google-backed work now. */
  billingSource: z.nullable(googleBillingSchema),
  /** The models that the user has enabled, and all that could be. */
  models: z.array(chatModelSchema),
  availableModels: z.array(chatModelSchema),
  discoveredModels: z.array(chatModelSchema),
  imageModels: z.array(record({ id: z.string() })),
  modelsSource: z.string(),
  agents: z.array(agentStatusSchema),
  checkedAt: z.string(),
  appVersion: z.string(),
  shellVersion: z.string(),
  pageEngineVersion: z.string(),
  codexLoginAvailable: z.boolean(),
  codexInferenceAvailable: z.boolean(),
  engineVersion: z.nullable(z.string()),
  primaryEngine: z.string(),
  primaryEngineVersion: z.nullable(z.string()),
});
export type SettingsSnapshot = z.infer<typeof settingsSnapshotSchema>;
