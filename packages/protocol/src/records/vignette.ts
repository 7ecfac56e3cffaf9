import * as z from "zod/mini";
import { record } from "./record.ts";

/** The picture and the words of a day. */
export const vignetteSchema = record({
  /** "YYYY-MM-DD" */
  date: z.string(),
  themeId: z.optional(z.string()),
  pillar: z.optional(z.string()),
  title: z.string(),
  caption: z.string(),
  /** The name of the card's colour. */
  glowTone: z.string(),
  width: z.optional(z.number()),
  height: z.optional(z.number()),
  /** Data addresses. */
  lightSrc: z.string(),
  darkSrc: z.string(),
  source: z.literal("cloud"),
});
export type Vignette = z.infer<typeof vignetteSchema>;
