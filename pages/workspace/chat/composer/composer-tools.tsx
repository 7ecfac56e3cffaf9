import { agentNameFor } from "@zundra/protocol/agents";
import { useEffect, useRef } from "react";
import type { RefObject } from "react";
import { IconButton } from "../../kit/icon-button.tsx";
import { AgentIcon } from "../../kit/icons/agent-icon.tsx";
import { useWorkspaceMenus } from "../../menus/use-workspace-menus.ts";
import { useTranslation } from "../../store/language.tsx";
import { useWorkspace, useWorkspaceValue } from "../../store/workspace-context.tsx";
import { ContextBar } from "./context/context-bar.tsx";
import { ContextMeter } from "./context/context-meter.tsx";
import { SendButton } from "./send-button.tsx";
import { shownModel } from "./shown-model.ts";
import { useComposerState, useDerived } from "./use-composer-state.ts";

/** What has no chip of its own opens where the agent is chosen. */
const chips = { model: ".model-chip", effort: ".effort-chip", permission: ".agent-chip" } as const;

/** Opens a menu that was asked for elsewhere, once for each wish. */
function useMenuRequests(tools: RefObject<HTMLElement | null>): void {
  const request = useWorkspaceValue((snapshot) => snapshot.composerMenuRequest);
  const { modelMenu, effortMenu, permissionMenu } = useWorkspaceMenus();
  const served = useRef(request?.id);
  useEffect(() => {
    if (!request || request.id === served.current) return;
    served.current = request.id;
    const open = { model: modelMenu, effort: effortMenu, permission: permissionMenu }[request.kind];
    const chip = tools.current?.querySelector<HTMLElement>(chips[request.kind]);
    if (chip) open(chip);
  }, [tools, request, modelMenu, effortMenu, permissionMenu]);
}

/** Who answers, and how hard they think. */
function AgentChips({ canSelectModel, canSelectEffort }: Record<`canSelect${string}`, boolean>) {
  const { t } = useTranslation();
  const { agentMenu, modelMenu, effortMenu } = useWorkspaceMenus();
  const agent = useWorkspaceValue((snapshot) => snapshot.agent);
  const { name, effort, isAutomatic } = useDerived(shownModel);
  const menu = { type: "button", "aria-haspopup": "menu", "aria-expanded": false } as const;
  return (
    <>
      <button
        {...menu}
        className="chip-button agent-chip"
        aria-label={`${t("agent.tooltip")}, ${agentNameFor(agent)}`}
        onClick={({ currentTarget }) => agentMenu(currentTarget)}
      >
        <AgentIcon agent={agent} />
        <span>{agentNameFor(agent)}</span>
      </button>
      <button
        {...menu}
        className="chip-button model-chip"
        aria-label={canSelectModel ? `${t("model.menuTitle")}, ${name}` : t("model.menuTitle")}
        disabled={!canSelectModel}
        onClick={({ currentTarget }) => modelMenu(currentTarget)}
      >
        <span dir="auto">{canSelectModel ? name : t("model.menuTitle")}</span>
      </button>
      {canSelectModel && effort && (
        <button
          {...menu}
          className="chip-button effort-chip"
          aria-label={`${t("effort.label")}, ${t(`effort.${effort}`)}`}
          disabled={!canSelectEffort}
          onClick={({ currentTarget }) => effortMenu(currentTarget)}
        >
          <span>{t(`effort.${effort}`)}</span>
        </button>
      )}
      {canSelectModel && !effort && isAutomatic && (
        <span className="effort-note" data-tooltip={t("effort.autoDesc")}>
          {t("effort.auto")}
        </span>
      )}
    </>
  );
}

/** Everything that goes with a message, below its text. */
export function ComposerTools() {
  const { store } = useWorkspace();
  const { t } = useTranslation();
  const { plusMenu } = useWorkspaceMenus();
  const { isBusy, canAddContext, canSelectModel } = useComposerState();
  const tools = useRef<HTMLDivElement>(null);
  useMenuRequests(tools);
  const canSchedule = Boolean(store.api?.schedules?.createText);
  return (
    <div ref={tools} className="composer-tools">
      <IconButton
        icon="plus"
        label={t(canAddContext || !canSchedule ? "composer.add" : "schedule.add")}
        className="plus-button"
        aria-haspopup="menu"
        aria-expanded={false}
        disabled={!canAddContext && !canSchedule}
        onClick={({ currentTarget }) => plusMenu(currentTarget, !canAddContext)}
      />
      <ContextBar isBusy={isBusy} />
      <ContextMeter />
      <AgentChips canSelectModel={canSelectModel} canSelectEffort={canAddContext} />
      <SendButton />
    </div>
  );
}
