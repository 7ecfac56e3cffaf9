import { QuickLine } from "./quick-line.tsx";
import { ScheduleEditor } from "./schedule-editor.tsx";
import { type ScheduleFormOptions, useScheduleForm } from "./use-schedule-form.ts";

/** The form for a schedule: a line, or all of it. What was entered stays when one takes the place of the other. */
export function ScheduleQuickAdd(options: ScheduleFormOptions) {
  const state = useScheduleForm(options);
  return options.isQuick ? <QuickLine state={state} /> : <ScheduleEditor state={state} />;
}
