import * as z from "zod/mini";

/** Relative, with "/", and never out of its folder. */
const filePath = z.string().check(z.regex(/^(?!\/)(?!.*(?:^|\/)\.{0,2}(?:\/|$))[^\\\0]{1,1024}$/));

/** A skill or a rule of the user's, on its way to their cloud workspace. */
const accountExtensionSchema = z.object({
  id: z.string().check(z.regex(/^(?:skill-[\da-f]{32}|rule-[\w-]{1,80})$/)),
  kind: z.enum(["skill", "rule"]),
  name: z.string().check(z.minLength(1), z.maxLength(256)),
  enabled: z.boolean(),
  files: z
    .array(z.object({ path: filePath, data: z.string().check(z.regex(/^[\w+/]*={0,2}$/)) }))
    .check(z.minLength(1), z.maxLength(1000)),
});
export type AccountExtension = z.infer<typeof accountExtensionSchema>;

export const accountExtensions = z.array(accountExtensionSchema);
