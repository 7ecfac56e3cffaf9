import { useMemo, useState } from "react";
import type { ReactNode } from "react";
import { CopyButton } from "../../../content/copy-button.tsx";
import { ScrollGroup } from "../../../content/scroll-group.tsx";
import { IconButton } from "../../../kit/icon-button.tsx";
import { Icon } from "../../../kit/icons/icon.tsx";
import { inWrittenOrder } from "../../../kit/reading/written-order.ts";
import { useTranslation } from "../../../store/language.tsx";
import { readStoredWord, storeWord } from "../../../store/settings/stored-settings.ts";
import { cleanTerminalText, highlightShellCommand } from "./terminal-text.ts";
import type { TerminalRun } from "./terminal-text.ts";
import { withVisibleMarks } from "../../../facts/visible-marks.ts";
import "../../../content/code/code.css";
import "./terminal-card.css";

interface TerminalCardProps {
  command: string;
  output: string;
  /** In words for the user. */
  error?: string | undefined;
  exitCode?: unknown;
}

/** More of a command is folded away. */
const preview = { lines: 6, characters: 640 };

const isFalse = (value: unknown): value is "false" => value === "false";

/** Whether lines are wrapped, also in cards to come. */
function useWrap(name: string): [wrapped: boolean, toggle: () => void] {
  const setting = `terminal.${name}`;
  const [isWrapped, setWrapped] = useState(() => readStoredWord(setting, isFalse) === undefined);
  const toggle = () => {
    setWrapped(!isWrapped);
    storeWord(setting, String(!isWrapped));
  };
  return [isWrapped, toggle];
}

const drawRuns = (runs: readonly TerminalRun[]): ReactNode =>
  runs.map(({ text, classes }, index) =>
    classes ? (
      // oxlint-disable-next-line react/no-array-index-key -- runs have no other name
      <span key={index} className={classes}>
        {withVisibleMarks(text)}
      </span>
    ) : (
      withVisibleMarks(text)
    ),
  );

/** A command that an agent ran, and what it said. */
export function TerminalCard({ command, output, error, exitCode }: TerminalCardProps) {
  const { plain, parts } = useMemo(() => cleanTerminalText(output), [output]);
  const exit = <ExitCode code={exitCode} />;
  return (
    <div className="terminal-card">
      {command && <Command command={command} exit={exit} />}
      {plain && <Output plain={plain} parts={parts} />}
      {error && (
        <div className="terminal-section">
          <pre className="terminal-error">{error}</pre>
        </div>
      )}
      {!command && exit}
    </div>
  );
}

function ExitCode({ code }: { code: unknown }) {
  const { t } = useTranslation();
  if (!Number.isInteger(code)) return null;
  return (
    <span className={code === 0 ? "terminal-exit" : "terminal-exit is-failed"}>
      {t("activity.exitCode", { code: String(code) })}
    </span>
  );
}

function Command({ command, exit }: { command: string; exit: ReactNode }) {
  const { t } = useTranslation();
  const [isWrapped, toggleWrap] = useWrap("commandWrap");
  const [isExpanded, setExpanded] = useState(false);
  const lines = command.replace(/\r?\n$/, "").split(/\r?\n/);
  const isLong = lines.length > preview.lines || command.length > preview.characters;
  const isFolded = isLong && !isExpanded;
  const shown = isFolded
    ? lines.slice(0, preview.lines).join("\n").slice(0, preview.characters)
    : command;
  const runs = useMemo(() => highlightShellCommand(inWrittenOrder(shown)), [shown]);
  return (
    <div className="terminal-section">
      <code className="terminal-prompt" aria-hidden="true">
        $
      </code>
      <ScrollGroup label={t("activity.command")} focusable={!isFolded}>
        <pre className={isWrapped ? "terminal-command is-wrapped" : "terminal-command"}>
          {drawRuns(runs)}
        </pre>
      </ScrollGroup>
      {exit}
      <div className="terminal-cmd-actions">
        <IconButton
          icon="textWrap"
          label={t("activity.wrapCommand")}
          aria-pressed={isWrapped}
          data-tooltip={t(isWrapped ? "turn.unwrapCode" : "turn.wrapCode")}
          onClick={toggleWrap}
        />
        <CopyButton text={command} labelKey="turn.copyCode" />
      </div>
      {isLong && (
        <button
          type="button"
          className="terminal-fold"
          aria-expanded={isExpanded}
          onClick={() => setExpanded(!isExpanded)}
        >
          <Icon name="chevronDown" className="fold" />
          {t(isExpanded ? "activity.collapseCommand" : "activity.expandCommand")}
        </button>
      )}
    </div>
  );
}

function Output({ plain, parts }: { plain: string; parts: readonly TerminalRun[] }) {
  const { t } = useTranslation();
  const [isWrapped, toggleWrap] = useWrap("outputWrap");
  const runs = useMemo(() => drawRuns(parts), [parts]);
  return (
    <div className="terminal-section">
      <ScrollGroup label={t("activity.output")}>
        <pre className={isWrapped ? "terminal-output is-wrapped" : "terminal-output"}>{runs}</pre>
      </ScrollGroup>
      <div className="terminal-output-actions">
        <IconButton
          icon="textWrap"
          label={t("activity.wrapOutput")}
          aria-pressed={isWrapped}
          data-tooltip={t(isWrapped ? "turn.unwrapCode" : "turn.wrapCode")}
          onClick={toggleWrap}
        />
        <CopyButton text={plain} labelKey="turn.copyOutput" />
      </div>
    </div>
  );
}
