import { agentList } from "@zundra/protocol/agents";
import type { Translate } from "@zundra/localization/strings";
import { canonicalAgentId, isZundraAgent } from "@zundra/protocol/engine-identity";
import { pathBaseName } from "@zundra/protocol/paths";
import type { ChatPermission } from "@zundra/protocol/records/choices";
import type { DraftConfig } from "@zundra/protocol/records/drafts";
import { chatOrConfig } from "../facts/open-chat.ts";
import { agentTransport } from "../facts/models/gemini-access.ts";
import { isAssistantChat } from "../facts/models/models.ts";
import type { MenuItem, MenuRow } from "../kit/menus/menu-items.ts";
import type { WorkflowMode } from "../store/snapshot.ts";
import { type MenuTools, whileOffline } from "./menu-tools.ts";

/** The folder in which a chat without a project works. */
export const scopeName = (
  { scope, cwd }: Pick<DraftConfig, "scope" | "cwd">,
  t: Translate,
): string =>
  scope === "folder" ? pathBaseName(cwd ?? "") || t("scope.folderFallback") : t("scope.private");

/** What the composer offers besides models: context, modes, agents and permissions. */
export function composerMenus({ store, t, openMenu }: MenuTools) {
  const contextRows = (): MenuRow[] => {
    const { attach, attachFolder, chooseFolder } = store.api?.chats ?? {};
    if (!attach) return [];
    const folder: MenuRow = {
      id: "context:folder",
      label: t("composer.attachFolder"),
      icon: "folder",
      ...whileOffline({ store, t }),
      action: store.composer.attachFolder,
    };
    return [
      { heading: t("composer.addContext") },
      {
        id: "context:files",
        label: t("composer.attachFiles"),
        icon: "paperclip",
        ...whileOffline({ store, t }),
        action: () => store.composer.attachFiles(),
      },
      ...((attachFolder ?? chooseFolder) ? [folder] : []),
    ];
  };

  const workflow = (mode: WorkflowMode, item: Omit<MenuItem, "checked" | "action">): MenuRow => {
    const isOn = store.getSnapshot().workflowMode === mode;
    const action = () => store.agents.setWorkflowMode(isOn ? null : mode);
    return {
      id: `workflow:${mode}`,
      checked: isOn,
      action,
      ...item,
      ...whileOffline({ store, t }),
    };
  };

  const schedule = (): MenuRow =>
    workflow("schedule", {
      label: t("workflow.schedule"),
      title: t("workflow.scheduleDesc"),
      icon: "clock",
    });

  const modeRows = (): MenuRow[] => {
    const snapshot = store.getSnapshot();
    const { api } = store;
    const isPlan = !snapshot.workflowMode && chatOrConfig(snapshot).executionMode === "plan";
    const side = workflow("side", {
      label: t("workflow.side"),
      title: t("workflow.sideDesc"),
      icon: "message",
    });
    const goal = workflow("goal", {
      label: t("workflow.goal"),
      title: t("workflow.goalDesc"),
      icon: "rocket",
    });
    return [
      { heading: t("composer.workflows") },
      {
        id: "mode:plan",
        label: t("execution.plan"),
        title: t("execution.planShort"),
        icon: "listCheck",
        checked: isPlan,
        action: () => store.agents.changeChat({ executionMode: isPlan ? "default" : "plan" }),
      },
      ...(api?.agentTasks?.sideQuestion ? [side] : []),
      ...(api?.goals?.start ? [goal] : []),
      ...(api?.schedules?.createText ? [schedule()] : []),
      workflow("review", {
        id: "action:review",
        label: t("chatMenu.review"),
        title: t("workflow.reviewDesc"),
        icon: "eye",
      }),
    ];
  };

  const plusMenuItems = (): MenuRow[] => {
    const context = contextRows();
    // Assistants know no modes.
    if (isAssistantChat(store.getSnapshot())) return context;
    const separator: MenuRow[] = context.length > 0 ? [{ separator: true }] : [];
    return [...context, ...separator, ...modeRows()];
  };

  /** Where a new chat works that belongs to no project. */
  const scopeItems = (): MenuRow[] => {
    const { scope, cwd } = store.getSnapshot().config;
    const isFolder = scope === "folder";
    return [
      { heading: t("scope.menuTitle") },
      {
        id: "scope:private",
        label: t("scope.private"),
        description: t("scope.privateDesc"),
        icon: "briefcase",
        checked: !isFolder,
        action: store.projects.clearProject,
      },
      {
        id: "scope:folder",
        label: isFolder ? scopeName({ scope, cwd }, t) : t("scope.folder"),
        ...(isFolder ? { title: cwd ?? "" } : { description: t("scope.folderDesc") }),
        icon: "folder",
        checked: isFolder,
        disabled: !store.api?.chats?.chooseFolder,
        action: store.projects.chooseFolder,
      },
    ];
  };

  const agentItems = (): MenuRow[] => {
    const agent = canonicalAgentId(store.getSnapshot().agent);
    return [
      { heading: t("agent.menuHeading") },
      ...agentList.map(({ id, name }): MenuRow => ({
        id: `agent:${id}`,
        label: name,
        brand: id,
        checked: id === agent,
        action: () => store.agents.setAgent(id),
      })),
    ];
  };

  const permissionItems = (): MenuRow[] => {
    const snapshot = store.getSnapshot();
    const { agent } = snapshot;
    const { permission: chosen = "edit" } = chatOrConfig(snapshot);
    const canAsk = !isZundraAgent(agent) || agentTransport(snapshot) !== "cli";
    const choice = (permission: ChatPermission, item: MenuItem): MenuRow => ({
      id: `permission:${permission}`,
      label: t(`permission.${permission}`),
      description: t(`permission.${permission}Desc`),
      checked: permission === chosen,
      action: () => store.agents.changeChat({ permission }),
      ...item,
    });
    return [
      { heading: t("permission.menuTitle") },
      choice("ask", {
        icon: "hand",
        ...(!canAsk && { disabled: true, description: t("agent.zundraApproval") }),
      }),
      choice("edit", {
        icon: "terminal",
        ...(agent === "claude" && { description: t("agent.claudePermissions") }),
      }),
      choice("full", { icon: "shieldAlert", tone: "warning" }),
    ];
  };

  return {
    /** `scheduleOnly`: the agent can do nothing else now. */
    plusMenu: (anchor: HTMLElement, scheduleOnly = false): void =>
      openMenu(anchor, scheduleOnly ? () => [schedule()] : plusMenuItems, true),
    scopeMenu: (anchor: HTMLElement): void => openMenu(anchor, scopeItems, true),
    agentMenu: (anchor: HTMLElement): void => openMenu(anchor, agentItems, true),
    permissionMenu: (anchor: HTMLElement): void => openMenu(anchor, permissionItems, true),
  };
}
