import * as z from "zod/mini";
import { legacyZundra } from "../engine-identity.ts";

/** Which runtime family works for a chat. The former id counts as "zundra". */
export const chatAgentSchema = z.enum(["zundra", "codex", "claude", legacyZundra.agent]);
export type ChatAgent = z.infer<typeof chatAgentSchema>;

/** What the agent may do without asking: nothing, edit files, or everything. */
export const permissionSchema = z.enum(["ask", "edit", "full"]);
export type ChatPermission = z.infer<typeof permissionSchema>;

/** The one of two that lets an agent do less. */
export function lesserPermission(one: ChatPermission, other: ChatPermission): ChatPermission {
  const fromLeast = permissionSchema.options;
  return fromLeast.indexOf(one) < fromLeast.indexOf(other) ? one : other;
}

/** Where the agent works: in a folder of the chat's own, in one of the user's, or anywhere. */
export const scopeSchema = z.enum(["scratch", "folder", "computer"]);
export type ChatScope = z.infer<typeof scopeSchema>;

export const moduleSchema = z.enum(["work", "code"]);
export type ChatModule = z.infer<typeof moduleSchema>;

export const executionModeSchema = z.enum(["default", "plan"]);
export type ExecutionMode = z.infer<typeof executionModeSchema>;

/** Who pays for Google-backed work. */
export const googleBillingSchema = z.enum(["google-subscription", "google-api", "zundra-credits"]);
export type GoogleBilling = z.infer<typeof googleBillingSchema>;
