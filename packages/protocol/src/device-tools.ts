import * as z from "zod/mini";
import { boundedText, safeIntegerSchema } from "./schemas.ts";

const MiB = 1024 * 1024;
const path = boundedText(4096, 1);
const flag = z._default(z.boolean(), false);

/** What agents of the cloud's chats can do with this computer beyond the folders of a project. */
export const deviceToolSchemas = {
  device_fs_list: z.strictObject({ path, recursive: flag }),
  device_fs_read: z.strictObject({
    path,
    offset: z._default(safeIntegerSchema, 0),
    length: z._default(safeIntegerSchema.check(z.lte(MiB)), MiB),
  }),
  device_fs_write: z.strictObject({ path, text: boundedText(8 * MiB) }),
  device_fs_move: z.strictObject({ fromPath: path, toPath: path, overwrite: flag }),
  device_fs_remove: z.strictObject({ path }),
  device_exec: z.strictObject({
    argv: z.array(boundedText(32_768)).check(z.minLength(1), z.maxLength(256)),
    cwd: z.optional(path),
  }),
};
export type DeviceToolName = keyof typeof deviceToolSchemas;
export type DeviceToolArguments<Name extends DeviceToolName> = z.infer<
  (typeof deviceToolSchemas)[Name]
>;
