import { type ComputerWindow, computerWindowSchema } from "@zundra/protocol/records/computer";
import * as z from "zod";

const screenshotSchema = z.object({
  mimeType: z.string(),
  data: z.string(),
  width: z.number(),
  height: z.number(),
});

/** What the helper has seen of a window, before or after it has done something there. */
const lookSchema = z.object({
  /** A helper of another kind doesn't know the word, and has done nothing. */
  error: z.undefined().optional(),
  status: z.string().default("ready"),
  reason: z.string().optional(),
  message: z.string().optional(),
  appName: z.string().optional(),
  title: z.string().optional(),
  bounds: z.optional(computerWindowSchema.shape.bounds),
  snapshot: z.string().default(""),
  screenshot: screenshotSchema.optional(),
  completedActions: z.number().optional(),
});
export type Look = z.infer<typeof lookSchema>;

export const readLook = (answer: unknown): Look => lookSchema.parse(answer);

const listSchema = z.object({ windows: z.array(z.unknown()).catch([]) });

/** The front window first. */
export const readWindows = (answer: unknown): ComputerWindow[] =>
  listSchema.parse(answer).windows.flatMap((window) => {
    const { success, data } = computerWindowSchema.safeParse(window);
    return success ? [data] : [];
  });

const grantsSchema = z.object({
  accessibility: z.unknown().optional(),
  screenRecording: z.unknown().optional(),
});

export const readGrants = (answer: unknown) => grantsSchema.parse(answer);

const iconsSchema = z.object({ icons: z.record(z.string(), z.unknown()).catch({}) });

/** Pictures of applications by their paths, as data addresses. */
export const readIcons = (answer: unknown): [path: string, icon: string][] =>
  Object.entries(iconsSchema.parse(answer).icons).filter(
    (entry): entry is [string, string] =>
      typeof entry[1] === "string" && entry[1].startsWith("data:image/"),
  );
