import * as z from "zod/mini";
import {
  type DeviceEnrollment,
  deviceEnrollmentSchema,
  googleAccountStateSchema,
  googleUsageRecordSchema,
  type LinkedTextRequest,
} from "../../records/google-account.ts";
import { record } from "../../records/record.ts";
import { id, input, nothing, uid } from "../arguments.ts";
import { call, event, local } from "../members.ts";

/** The Google account whose AI plan pays on this device. */
export const googleAccount = {
  localSupported: local<boolean>(),
  /** Without a value: reads the pairing. Null deletes it, a record replaces it. */
  relayCredential: call(
    "google-account:relay-credential",
    [uid, { value: z.nullish(input<DeviceEnrollment>()) }],
    z.nullable(deviceEnrollmentSchema),
  ),
  /** Answers a request of the cloud with this device's subscription. */
  linkedText: call(
    "google-account:linked-text",
    [uid, { request: input<LinkedTextRequest>() }, { email: id }],
    z.string(),
  ),
  /** Nothing when it fails. */
  prewarm: call(
    "google-account:prewarm",
    [],
    z.optional(record({ ready: z.boolean(), installed: z.boolean() })),
  ),
  onSetupProgress: event(
    "google-account:setup-progress",
    record({
      /**
       * "signing-in", "idle", "cancelled", "downloading", "preparing" or another step of the
       * preparation.
       */
      phase: z.string(),
      downloadedBytes: z.optional(z.number()),
      totalBytes: z.optional(z.number()),
      percent: z.optional(z.number()),
    }),
  ),
  connect: call(
    "google-account:connect",
    [],
    record({ ...googleAccountStateSchema.shape, cancelled: z.optional(z.boolean()) }),
  ),
  refresh: call("google-account:refresh", [], googleAccountStateSchema),
  usage: call(
    "google-account:usage",
    [{ options: z.nullish(input<{ force?: boolean }>()) }],
    googleUsageRecordSchema,
  ),
  cancel: call("google-account:cancel", [], nothing),
  disconnect: call("google-account:disconnect", [], googleAccountStateSchema),
};
