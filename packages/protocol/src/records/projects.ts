import * as z from "zod/mini";
import { record, time } from "./record.ts";

/** A named working folder of the sidebar. */
export const projectRecordSchema = record({
  /** "folder:…" for a folder that was recorded only to keep its state. */
  id: z.string(),
  name: z.string(),
  cwd: z.string(),
  createdAt: time,
  /** Absent while the project is active. */
  state: z.optional(z.enum(["archived", "removed"])),
});
export type ProjectRecord = z.infer<typeof projectRecordSchema>;
