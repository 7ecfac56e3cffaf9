import * as z from "zod/mini";
import { notificationStatusSchema, notificationTargetSchema } from "../../records/notifications.ts";
import {
  type Preferences,
  preferencesSchema,
  settingsSnapshotSchema,
} from "../../records/preferences.ts";
import { input, nothing, uid } from "../arguments.ts";
import { call, event, signal } from "../members.ts";

export const settings = {
  /** `refreshModels` asks again which models there are. */
  read: call(
    "settings:read",
    [{ options: z.nullish(input<{ refreshModels?: boolean }>()) }],
    settingsSnapshotSchema,
  ),
  /** Changes what the patch names; a value that may not be is passed over. */
  update: call(
    "settings:update",
    [{ patch: z._default(input<Partial<Preferences>>(), {}) }],
    preferencesSchema,
  ),
};

/** The system's notifications. */
export const notifications = {
  /** Shows or takes back what the cloud session reports. */
  receiveCloud: call("notifications:cloud", [uid, { message: input<{ type: string }>() }], nothing),
  /** What the notice was about that brought this window forward. Given once. */
  takeTarget: call("notifications:take-target", [], z.nullable(notificationTargetSchema)),
  /** A notice was clicked; the page then calls `takeTarget`. */
  onTarget: signal("notifications:target"),
  status: call("notifications:status", [], notificationStatusSchema),
  test: call("notifications:test", [], z.enum(["accepted", "failed", "unconfirmed"])),
  /** On macOS alone. */
  openSettings: call("notifications:open-settings", [], nothing),
  onChanged: event("notifications:changed", notificationStatusSchema),
};
