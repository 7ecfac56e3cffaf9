import * as z from "zod/mini";
import { identityStateSchema } from "../../records/identity.ts";
import { appearanceSchema } from "../../records/preferences.ts";
import { record } from "../../records/record.ts";
import { nothing, orElse } from "../arguments.ts";
import { call, event } from "../members.ts";

const open = { open: true } as const;

const configured = {
  ...identityStateSchema.shape,
  /** Signing in is possible at all. */
  configured: z.boolean(),
  /** Accounts are this computer's own, and Google has no part in them. */
  local: z.optional(z.boolean()),
};

/** Who is signed in to Zundra. */
export const identity = {
  status: call(
    "identity:status",
    [],
    record({ ...configured, appearance: appearanceSchema, appVersion: z.string() }),
    open,
  ),
  /** Opens the browser to sign in, or to allow more of Google. */
  signIn: call(
    "identity:sign-in",
    [
      { provider: orElse(z.nullish(z.enum(["google", "apple"])), undefined) },
      { scopes: orElse(z.nullish(z.array(orElse(z.string(), ""))), undefined) },
    ],
    identityStateSchema,
    open,
  ),
  cancel: call("identity:cancel", [], identityStateSchema, open),
  signOut: call("identity:sign-out", [], identityStateSchema, open),
  onChange: event("identity:changed", record(configured)),
};

/** The user's own Gemini key. It never reaches a page. */
export const key = {
  status: call(
    "key:status",
    [],
    record({ hasKey: z.boolean(), keyUnreadable: z.boolean(), keyLoading: z.boolean() }),
  ),
  set: call(
    "key:set",
    [{ key: orElse(z.string(), "") }],
    z.discriminatedUnion("saved", [
      record({ saved: z.literal(true) }),
      record({
        saved: z.literal(false),
        /** "rejected", or why the key could not be checked. */
        reason: z.string(),
      }),
    ]),
  ),
  clear: call("key:clear", [], z.literal(true)),
};

const agent = { agent: z.nullish(z.enum(["codex", "claude"], "Unsupported account.")) };

/** The user's own accounts with other agents. */
export const account = {
  /** True once the browser shows the page to sign in. Codex when no agent is given. */
  connect: call("account:connect", [agent], z.boolean()),
  cancel: call("account:cancel", [agent], nothing),
};
