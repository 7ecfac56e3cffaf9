import { isChatActive } from "@zundra/protocol/chat-list";
import { isZundraAgent } from "@zundra/protocol/engine-identity";
import type { Effort } from "@zundra/protocol/schemas";
import { chatOrConfig } from "../facts/open-chat.ts";
import { agentSignedIn, chooseNativeAgentAccess } from "../facts/models/gemini-access.ts";
import { defaultEffortFor, effortOptionsForModel } from "../facts/models/model-catalog.ts";
import {
  agentReadiness,
  availableModels,
  modelDisplayName,
  type ModelOption,
} from "../facts/models/models.ts";
import type { MenuRow, SliderModel } from "../kit/menus/menu-items.ts";
import type { WorkspaceSnapshot } from "../store/snapshot.ts";
import type { MenuTools } from "./menu-tools.ts";

const providerKeys = {
  google: "models.providerGoogle",
  openai: "models.providerOpenai",
  anthropic: "models.providerAnthropic",
} as const;

const ownAccounts = {
  codex: { provider: "openai", key: "models.connectCodexAccount" },
  claude: { provider: "anthropic", key: "models.connectClaudeAccount" },
} as const;

/** The model that answers: the chosen one, or for a new chat the first that is offered. */
export function currentModel(snapshot: WorkspaceSnapshot, offered: readonly ModelOption[]) {
  const id = chatOrConfig(snapshot).model ?? "";
  const chosen = offered.find((model) => model.id === id);
  const standIn = !chosen && snapshot.selected === null ? offered[0] : undefined;
  return { id: standIn?.id ?? id, model: chosen ?? standIn, isStandIn: standIn !== undefined };
}

const isActive = ({ chat }: WorkspaceSnapshot) => chat !== null && isChatActive(chat);

export function modelMenus({ store, t, openMenu }: MenuTools) {
  const modelRow = (model: ModelOption, checkedId: string): MenuRow => ({
    id: `model:${model.id}`,
    label: model.name,
    checked: model.id === checkedId,
    action: () => store.agents.changeChat({ model: model.id }),
  });

  /** The models of each provider, in the order of its first. */
  const modelGroups = (snapshot: WorkspaceSnapshot): MenuRow[][] => {
    const offered = availableModels(snapshot);
    const checkedId = currentModel(snapshot, offered).id;
    const rowsOf = (models: readonly ModelOption[]) =>
      models.map((model) => modelRow(model, checkedId));
    if (isZundraAgent(snapshot.agent)) {
      return offered.length > 0 ? [[{ heading: t("model.menuTitle") }, ...rowsOf(offered)]] : [];
    }
    return [...new Set(offered.map(({ provider }) => provider))].map((provider) => [
      { heading: t(providerKeys[provider]) },
      ...rowsOf(offered.filter((model) => model.provider === provider)),
    ]);
  };

  /** Further models that the agent could have. */
  const connectGroups = (snapshot: WorkspaceSnapshot): MenuRow[][] => {
    const { agent, settings } = snapshot;
    if (agent !== "codex" && agent !== "claude") return [];
    const { provider, key } = ownAccounts[agent];
    const gemini: MenuRow[] = [
      { heading: t(providerKeys.google) },
      {
        id: "connect:gemini-access",
        label: t("models.enableGeminiForAgent"),
        description: t("models.googleSubscriptionZundraOnly"),
        badge: t("composer.manageAccessShort"),
        action: () => store.agents.openGeminiAccess(),
      },
    ];
    const account: MenuRow[] = [
      { heading: t(providerKeys[provider]) },
      {
        id: `connect:${agent}`,
        label: t(key),
        description: t(`${key}Desc`),
        badge: t("models.signIn"),
        action: () =>
          store.ui.setUi({
            settingsOpen: true,
            settingsTab: "models",
            settingsSection: "agentAccounts",
          }),
      },
    ];
    const hasSubscription = settings.googleSubscription?.connected === true;
    const wantsGemini = hasSubscription && chooseNativeAgentAccess(snapshot) === null;
    return [...(wantsGemini ? [gemini] : []), ...(agentSignedIn(snapshot, agent) ? [] : [account])];
  };

  /** The model of the open chat, when nobody offers it any more. */
  const goneGroup = (snapshot: WorkspaceSnapshot): MenuRow[][] => {
    const id = chatOrConfig(snapshot).model;
    const isOffered = availableModels(snapshot).some((model) => model.id === id);
    if (snapshot.selected === null || !id || isOffered) return [];
    const label = modelDisplayName(snapshot, id, snapshot.agent);
    return [[{ info: true, label, description: t("models.selectionUnavailable") }]];
  };

  const modelItems = (): MenuRow[] => {
    const snapshot = store.getSnapshot();
    const groups = [...modelGroups(snapshot), ...connectGroups(snapshot), ...goneGroup(snapshot)];
    if (groups.length === 0) {
      return [{ info: true, label: t("models.noAccess"), description: t("models.noAccessDesc") }];
    }
    return groups.flatMap((rows, index) => (index > 0 ? [{ separator: true }, ...rows] : rows));
  };

  const effortSlider = (): SliderModel => {
    const snapshot = store.getSnapshot();
    const { id, model, isStandIn } = currentModel(snapshot, availableModels(snapshot));
    const offered = effortOptionsForModel(snapshot, id, model);
    const levels = offered.filter((level) => level !== "auto");
    const usual = defaultEffortFor(levels);
    const preferred = model?.defaultEffort;
    const defaultValue = preferred && preferred !== "auto" ? preferred : usual;
    const remembered = isStandIn ? (preferred ?? usual) : chatOrConfig(snapshot).effort;
    const effort = remembered && offered.includes(remembered) ? remembered : defaultValue;
    const manual = effort === "auto" ? store.agents.manualModelEffort(id) : effort;
    const choose = (value: string) =>
      store.agents.changeChat({ model: id, effort: value as Effort });
    return {
      label: t("effort.label"),
      value: manual,
      defaultValue,
      options: levels.map((value) => ({ value, label: t(`effort.${value}`) })),
      onChange: choose,
      autoToggle: offered.includes("auto")
        ? {
            checked: effort === "auto",
            label: t("effort.auto"),
            tooltip: t("effort.autoTooltip"),
            onToggle: (isAuto) => choose(isAuto ? "auto" : manual),
          }
        : undefined,
    };
  };

  return {
    /** Does nothing while there is nothing to choose; so with the effort. */
    modelMenu: (anchor: HTMLElement): void => {
      const snapshot = store.getSnapshot();
      if (isActive(snapshot) || agentReadiness(snapshot).canSelectModel) {
        openMenu(anchor, modelItems, true);
      }
    },
    effortMenu: (anchor: HTMLElement): void => {
      const snapshot = store.getSnapshot();
      if (isActive(snapshot) || agentReadiness(snapshot).canConfigure) {
        openMenu(anchor, () => [{ slider: effortSlider() }], true, true);
      }
    },
  };
}
