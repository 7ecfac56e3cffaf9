import * as z from "zod/mini";
import { handoverDecisionSchema } from "./browser.ts";
import { record } from "./record.ts";

const grantSchema = z.enum(["granted", "denied", "not-applicable"]);

/** Whether agents can use the desktop. */
export const computerStatusSchema = record({
  supported: z.boolean(),
  platform: z.string(),
  helperReady: z.boolean(),
  enabled: z.boolean(),
  accessibility: grantSchema,
  screenRecording: grantSchema,
  blockedApps: z.array(z.string()),
  defaultBlockedApps: z.array(z.string()),
});
export type ComputerStatus = z.infer<typeof computerStatusSchema>;

export const computerWindowSchema = record({
  windowId: z.number(),
  pid: z.optional(z.number()),
  appName: z.string(),
  bundleId: z.optional(z.string()),
  bundlePath: z.optional(z.string()),
  title: z.string(),
  bounds: record({ x: z.number(), y: z.number(), width: z.number(), height: z.number() }),
  focused: z.boolean(),
  minimized: z.optional(z.boolean()),
});
export type ComputerWindow = z.infer<typeof computerWindowSchema>;

export const computerAppSchema = record({
  name: z.string(),
  path: z.optional(z.string()),
  running: z.optional(z.boolean()),
  iconDataUrl: z.optional(z.string()),
});
export type ComputerApp = z.infer<typeof computerAppSchema>;

/** An agent needs the user on the desktop. */
export const computerHandoverSchema = record({
  id: z.string(),
  chatId: z.string(),
  turnId: z.string(),
  windowId: z.optional(z.number()),
  appName: z.optional(z.string()),
  title: z.optional(z.string()),
  /** Such as "permission_required". */
  reason: z.string(),
  summary: z.string(),
  /** Nobody is asked any more. */
  resolved: z.optional(handoverDecisionSchema),
  deviceId: z.optional(z.string()),
});
export type ComputerHandover = z.infer<typeof computerHandoverSchema>;
