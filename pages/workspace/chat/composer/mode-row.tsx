import { Icon } from "../../kit/icons/icon.tsx";
import { useTranslation } from "../../store/language.tsx";
import { useWorkspace, useWorkspaceValue } from "../../store/workspace-context.tsx";
import { slashCommandOf } from "./prompt/slash-commands.ts";
import { useComposerState } from "./use-composer-state.ts";

/** What the next message is for, if it is no ordinary one. */
export function ModeRow() {
  const { store } = useWorkspace();
  const { t } = useTranslation();
  const mode = useWorkspaceValue((snapshot) => snapshot.workflowMode);
  const { isPlan } = useComposerState();
  const shown = mode ?? (isPlan ? "plan" : undefined);
  if (!shown) return null;

  const name = t(mode ? `workflow.${mode}` : "execution.plan");
  const leave = () => {
    if (mode) store.agents.setWorkflowMode(null);
    else void store.agents.changeChat({ executionMode: "default" });
  };
  return (
    <div className="mode-row">
      <button
        type="button"
        className="mode-pill"
        aria-label={mode ? t("composer.removeWorkflow", { name }) : t("execution.default")}
        data-tooltip={mode ? t("composer.removeWorkflow", { name }) : t("execution.default")}
        onClick={leave}
      >
        <Icon name={slashCommandOf(shown)?.icon ?? "listCheck"} />
        <span>{name}</span>
        <Icon name="x" />
      </button>
    </div>
  );
}
