import * as z from "zod/mini";
import { EntitlementSummary } from "../entitlements.ts";
import { record } from "./record.ts";

const identityUserSchema = record({
  uid: z.string(),
  displayName: z.string(),
  email: z.nullable(z.string()),
  emailVerified: z.boolean(),
  photoURL: z.nullable(z.string()),
});
export type IdentityUser = z.infer<typeof identityUserSchema>;

/** Who is signed in, as pages may know it: never a token. */
export const identityStateSchema = record({
  status: z.enum(["checking", "signing-in", "signed-in", "signed-out"]),
  user: z.nullable(identityUserSchema),
  /** When the current sign-in expires, in milliseconds since 1970. */
  expiresAt: z.optional(z.number()),
  googleScopes: z.optional(z.array(z.string())),
  entitlements: z.optional(EntitlementSummary),
  /** Why the account is signed out, for the user. */
  error: z.optional(z.string()),
});
export type IdentityState = z.infer<typeof identityStateSchema>;
