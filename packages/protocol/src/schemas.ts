import * as z from "zod/mini";
import { parseAddress } from "./addresses.ts";
import { isPortablePath } from "./paths.ts";

// Otherwise zod tries to make code from text, which the pages' content policy forbids and reports.
z.config({ jitless: true });

const text = (pattern: RegExp) => z.string().check(z.regex(pattern));

export const boundedText = (maximum: number, minimum = 0) =>
  z.string().check(z.minLength(minimum), z.maxLength(maximum));

/** A record that lists at most `maximum` values by keys of its own. */
export function boundedMap<Key extends z.core.$ZodRecordKey, Value extends z.core.SomeType>(
  key: Key,
  value: Value,
  maximum: number,
) {
  return z
    .record(key, value)
    .check(z.refine((map) => Object.keys(map).length <= maximum, "Too many entries"));
}

/** Ids of chats, turns, items, devices and whatever else the services name. */
export const recordIdSchema = text(/^[A-Za-z0-9_-][A-Za-z0-9_.:-]{0,191}$/);

export const sha256HexSchema = text(/^[0-9a-f]{64}$/);

/** A count, a size, an offset or a time in milliseconds. */
export const safeIntegerSchema = z.int().check(z.gte(0));

/** ISO 8601 with "Z" or an offset. */
export const timestampSchema = z.iso.datetime({ offset: true }).check(z.maxLength(64));

export const platformSchema = z.enum(["macos", "windows", "web", "ios", "android"]);
export type Platform = z.infer<typeof platformSchema>;

/** Who pays for a turn. */
export const billingSourceSchema = z.enum([
  "google-subscription",
  "google-api",
  "zundra-credits",
  "codex-account",
  "claude-account",
  "anthropic-api",
  "openai-api",
]);
export type BillingSource = z.infer<typeof billingSourceSchema>;

export const agentIdSchema = z.enum(["zundra", "codex", "claude"]);
export type AgentId = z.infer<typeof agentIdSchema>;

/** How hard a model thinks, in rising order after "auto". */
export const effortSchema = z.enum([
  "auto",
  "none",
  "minimal",
  "low",
  "medium",
  "high",
  "xhigh",
  "max",
  "ultra",
]);
export type Effort = z.infer<typeof effortSchema>;

export const portablePathSchema = z
  .string()
  .check(z.refine(isPortablePath, "Expected a portable workspace-relative path"));

/** Also signed addresses, which can be long. */
export const httpsUrlSchema = z.string().check(
  z.maxLength(16_384),
  z.refine((address) => {
    const url = parseAddress(address);
    return url?.protocol === "https:" && !url.username && !url.password && !address.includes("#");
  }, "Expected an https address without user name, password and fragment"),
);
