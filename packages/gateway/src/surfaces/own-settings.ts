import * as z from "zod/mini";
import { withoutMembers } from "./json-settings.ts";
import { withoutEntry } from "./library-settings.ts";
import { withoutTomlKeys } from "./toml-settings.ts";

/** What of a settings file is ours while its app is connected. */
export const ownSettingsSchema = z.discriminatedUnion("form", [
  /** Nobody but us needs the file. */
  z.object({ form: z.literal("file") }),
  z.object({
    form: z.literal("json"),
    members: z.array(
      z.object({
        name: z.string(),
        value: z.union([z.string(), z.object({})]),
        before: z.optional(z.unknown()),
      }),
    ),
  }),
  /** One entry of a library's index. */
  z.object({ form: z.literal("library"), id: z.string() }),
  z.object({ form: z.literal("toml"), tables: z.record(z.string(), z.array(z.string())) }),
]);
export type OwnSettings = z.infer<typeof ownSettingsSchema>;

/** A settings file with what is ours in it. */
export interface SettingsChange {
  path: string;
  /** What it holds, or null for one that isn't there. */
  found: string | null;
  /** The same without what an earlier connection has left: what it is to hold again. */
  before: string | null;
  after: string;
  own: OwnSettings;
}

/** What a file is to hold again after its owner or the app have changed it, too; null: there was none. */
export function withoutOwnSettings(
  text: string,
  { before, after, own }: Pick<SettingsChange, "before" | "after" | "own">,
) {
  if (own.form === "file") return before;
  const rest = withoutOwn(text, own, after);
  if (before !== null) return rest;
  return isEmpty(rest) ? null : rest.trimStart();
}

function withoutOwn(text: string, own: Exclude<OwnSettings, { form: "file" }>, after: string) {
  if (own.form === "toml") return withoutTomlKeys(text, own.tables, after);
  if (own.form === "library") return withoutEntry(text, own.id);
  return withoutMembers(text, own.members);
}

/** Whether a settings file says nothing. */
export const isEmpty = (text: string): boolean => /^[\s{}]*$/.test(text);
