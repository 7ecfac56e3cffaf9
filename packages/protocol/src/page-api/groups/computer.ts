import * as z from "zod/mini";
import {
  computerAppSchema,
  computerHandoverSchema,
  computerStatusSchema,
  computerWindowSchema,
} from "../../records/computer.ts";
import { chatId, id } from "../arguments.ts";
import { call, event } from "../members.ts";

const permission = {
  kind: z.enum(["accessibility", "screenRecording"], "Invalid permission kind."),
};
const notYours = "Computer handover owner mismatch.";

/** The desktop, as agents may use it. */
export const computer = {
  status: call("computer:status", [], computerStatusSchema),
  requestPermission: call("computer:request-permission", [permission], computerStatusSchema),
  /** False when the system has no such settings. */
  openSystemSettings: call("computer:open-settings", [permission], z.boolean()),
  windows: call("computer:windows", [], z.array(computerWindowSchema)),
  listApps: call("computer:list-apps", [], z.array(computerAppSchema)),
  /** Null when cancelled. */
  pickApp: call("computer:pick-app", [], z.nullable(computerAppSchema)),
  /** An agent needs the user. */
  onHandover: event("computer:handover", computerHandoverSchema),
  answerHandover: call(
    "computer:handover-answer",
    [chatId, { handoverId: id }, { decision: z.enum(["continue", "cancel"], notYours) }],
    z.boolean(),
  ),
};
