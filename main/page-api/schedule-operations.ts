import type { Workbench } from "../workbench/workbench.ts";
import type { HandlersOf } from "./handlers.ts";

export function scheduleOperations({
  schedules,
  scheduleDrafts,
  scheduleRequests,
}: Pick<Workbench, "schedules" | "scheduleDrafts" | "scheduleRequests">): HandlersOf<"schedules"> {
  return {
    "schedules:list": (_page, chatId) => schedules.list(chatId ?? undefined),
    "schedules:prepare-prompt": (_page, chatId, input) =>
      scheduleDrafts.preview(chatId ?? undefined, input),
    "schedules:create": (_page, chatId, input) => scheduleRequests.submitForm(chatId, input),
    "schedules:create-text": (_page, chatId, text, submissionId) =>
      scheduleRequests.submitText(chatId, text, submissionId),
    "schedules:update": (_page, id, input) => scheduleRequests.updateForm(id, input),
    "schedules:set-enabled": (_page, id, enabled) => schedules.setEnabled(id, enabled),
    "schedules:run-now": (_page, id) => schedules.runNow(id),
    "schedules:delete": (_page, id) => scheduleRequests.delete(id),
  };
}
