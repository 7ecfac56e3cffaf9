import { friendlyErrorText } from "../../../facts/errors/error-feedback.ts";
import { errorMessageText } from "../../../facts/errors/error-markers.ts";
import { ActivityRow } from "../../activity/row/activity-row.tsx";
import { TerminalCard } from "../../activity/terminal/terminal-card.tsx";
import { useTranslation } from "../../../store/language.tsx";
import { commandLineText } from "../../../facts/tools/command-line.ts";
import { activityState } from "../../../content/turn-text.ts";
import type { ShownItem } from "../turn/turn-items.ts";

const exitLine = /^Exit code (\d+)[^\S\n]*(?:\n|$)/;

/** What a command gave out. Some agents put its exit code before that. */
export function commandResult({ aggregatedOutput, exitCode, error }: ShownItem) {
  const output = aggregatedOutput ?? "";
  const code = exitLine.exec(output)?.[1];
  const told = errorMessageText(error);
  const isTold = told === output || exitLine.test(told);
  return {
    output: code === undefined ? output : output.replace(exitLine, ""),
    exitCode: exitCode ?? (code === undefined ? undefined : Number(code)),
    error: error && !isTold ? error : undefined,
  };
}

/** A command that the agent ran. */
export function CommandItem({ item }: { item: ShownItem }) {
  const { t } = useTranslation();
  const command = commandLineText(item.command);
  const { output, exitCode, error } = commandResult(item);
  const [firstLine] = command.split("\n", 1);
  return (
    <ActivityRow
      id={item.id}
      icon="terminal"
      title={t("activity.command")}
      subtitle={firstLine}
      isCode
      status={activityState({ ...item, exitCode })}
      className="activity-terminal"
    >
      <TerminalCard
        command={command}
        output={output}
        error={error && friendlyErrorText(error, t)}
        exitCode={exitCode}
      />
    </ActivityRow>
  );
}
