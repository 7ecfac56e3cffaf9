import type { Translate } from "@zundra/localization/strings";
import { itemsForChat } from "@zundra/protocol/chat-list";
import { isAbsolutePath } from "@zundra/protocol/paths";
import type { ExtensionsSnapshot } from "@zundra/protocol/records/extensions";
import type { ReactNode } from "react";
import type { IconName } from "../../kit/icons/icon.tsx";
import type { WorkspaceMenus } from "../../menus/use-workspace-menus.ts";
import { settingsPages } from "../../settings/pages.tsx";
import { chatProjectContext } from "../../store/projects/chat-project-context.ts";
import { stageItemsOfChat } from "../../canvas/chat-items.ts";
import { stageItem, toggleStage } from "../stage-target.ts";
import {
  joined,
  scheduleRunState,
  scheduleSummary,
  stateLabel,
} from "../../facts/schedules/schedule-rows.ts";
import { documentLanguage } from "../../store/page/language-preference.ts";
import { focusPrompt } from "../../store/composer/focus-prompt.ts";
import type { Ui } from "../../store/ui.ts";
import type { WorkspaceController } from "../../store/workspace-controller.ts";

/** Something to do, a place of the settings, work that begins by itself, or something that agents can use. */
export interface PaletteEntry {
  id: string;
  section: "actions" | "settings" | "mates" | "schedules" | "mcp" | "skills" | "plugins";
  title: string;
  /** Stands behind the title. */
  meta?: string;
  icon: IconName;
  /** In place of the icon. */
  face?: ReactNode;
  shortcut?: string;
  /** What it is also found by. */
  keywords: string;
  /** It shows before anything is typed. */
  isPrimary?: boolean;
  run: () => unknown;
}

interface EntryTools {
  store: WorkspaceController;
  menus: Pick<
    WorkspaceMenus,
    "addNewProject" | "canAddProject" | "promptCloudProject" | "openFolder" | "connectGitProject"
  >;
  t: Translate;
  close: () => void;
}

type Action = Omit<PaletteEntry, "section" | "run" | "id"> & {
  id: string;
  isOffered?: boolean;
  act: () => unknown;
};

/** What can be done now, in a fixed order. */
export function paletteActions({ store, menus, t, close }: EntryTools): PaletteEntry[] {
  const snapshot = store.getSnapshot();
  const { api, ui, chats, canvas } = store;
  const { selected, chat, canvasOpen, sidebarCollapsed, unreadOnly, identity } = snapshot;
  const hasTurns = selected !== null && (chat?.turns.length ?? 0) > 0;
  const isDark = document.documentElement.dataset.theme === "dark";
  const folder = chatProjectContext(snapshot)?.cwd;
  const hasSchedules = itemsForChat(snapshot.schedules, selected).length > 0;

  const actions: Action[] = [
    {
      id: "new-chat",
      title: t("search.action.newChat"),
      icon: "compose",
      shortcut: "⌘N",
      isPrimary: true,
      keywords: "new chat create start thread conversation 新建对话 新对话",
      act: chats.newChat,
    },
    {
      id: "new-project",
      title: t("search.action.newProject"),
      icon: "folder",
      shortcut: "⌘O",
      isPrimary: true,
      isOffered: menus.canAddProject,
      keywords:
        "new add project open folder local workspace directory 新建项目 添加项目 打开文件夹 目录 本地项目",
      act: () => menus.addNewProject(),
    },
    {
      id: "new-cloud-project",
      title: t("shell.newCloudProject"),
      icon: "cloud",
      isOffered: Boolean(menus.promptCloudProject),
      keywords: "new cloud project sync workspace 新建云端项目 云项目",
      act: () => menus.promptCloudProject?.(),
    },
    {
      id: "open-local-folder",
      title: t("shell.openLocal"),
      icon: "folder",
      isOffered: Boolean(menus.openFolder),
      keywords: "local folder directory project open 本地文件夹 打开目录 本地项目",
      act: () => menus.openFolder?.(),
    },
    {
      id: "connect-github",
      title: t("shell.connectGit"),
      icon: "github",
      isOffered: Boolean(menus.connectGitProject),
      keywords: "github git repository repo connect clone 仓库 代码库 连接",
      act: () => menus.connectGitProject?.(),
    },
    {
      id: "saved-drafts",
      title: t("drafts.title"),
      icon: "file",
      isOffered: Boolean(api?.drafts?.list),
      keywords: "saved drafts unsent messages restore 草稿 草稿箱 未发送",
      act: () => ui.setUi({ draftsShown: true }),
    },
    {
      id: "toggle-unread",
      title: t(unreadOnly ? "sidebar.showAllChats" : "sidebar.unreadFilter"),
      icon: "bell",
      keywords: "unread notifications filter chats 未读 通知 筛选",
      act: () => ui.setUi({ unreadOnly: !unreadOnly }),
    },
    {
      id: "schedules",
      title: t("schedule.title"),
      icon: "clock",
      isOffered: Boolean(api?.schedules?.createText),
      keywords:
        "schedule scheduled tasks cron automation timer reminder recurring 定时任务 自动化 提醒",
      act() {
        if (hasSchedules) return store.schedules.openScheduleSidebar();
        store.agents.setWorkflowMode("schedule");
        return focusPrompt();
      },
    },
    {
      id: "code-search",
      title: t("ui.c3386867cbb1"),
      icon: "search",
      isOffered:
        Boolean(api?.codeSearch?.query) &&
        (isAbsolutePath(folder) || (hasTurns && Boolean(folder))),
      keywords: "code search grep workspace find text 代码搜索 搜索代码",
      act: () => ui.openCodeSearch(),
    },
    {
      id: "share-chat",
      title: t("search.action.shareChat"),
      icon: "share",
      isOffered: Boolean(api?.shares?.publish && identity.user) && hasTurns,
      keywords: "share chat link publish snapshot artifact 分享 对话 链接",
      act: () => ui.setUi({ shareChatId: selected, shareArtifactHint: null }),
    },
    {
      id: "export-chat",
      title: t("search.action.exportChat"),
      icon: "download",
      isOffered: Boolean(api?.chatExport?.save) && hasTurns,
      keywords: "export chat markdown json save download 导出对话 保存",
      act: () => ui.setUi({ exportChatId: selected }),
    },
    {
      id: "toggle-artifacts",
      title: t(canvasOpen ? "search.action.closeArtifacts" : "search.action.openArtifacts"),
      icon: "sidebarRight",
      shortcut: "⌘\\",
      isOffered: canvasOpen || Boolean(stageItem(snapshot) ?? stageItemsOfChat(snapshot)[0]),
      keywords: "open close toggle artifacts canvas preview panel 工件 预览 面板",
      act: () => (canvasOpen ? canvas.closeCanvas() : toggleStage(store)),
    },
    {
      id: "toggle-sidebar",
      title: t(sidebarCollapsed ? "search.action.showSidebar" : "search.action.hideSidebar"),
      icon: "sidebar",
      shortcut: "⌘B",
      keywords: "show hide toggle sidebar navigation collapse 侧边栏 导航",
      act: () => ui.showSidebar(sidebarCollapsed),
    },
    {
      id: "reset-layout",
      title: t("search.action.resetLayout"),
      icon: "layout",
      shortcut: "⇧⌘0",
      keywords:
        "reset fit window layout golden ratio split size sidebar panel 恢复 重置 窗口 布局 黄金比例 分栏 尺寸",
      act: () => canvas.resetLayout({ includeWindow: true }),
    },
    {
      id: "toggle-theme",
      title: t(isDark ? "search.action.switchToLight" : "search.action.switchToDark"),
      icon: isDark ? "sun" : "moon",
      keywords: "dark light theme appearance night mode 深色 暗色 浅色 亮色 主题 外观",
      act: () =>
        store.settings
          .updatePreferences({ appearance: isDark ? "light" : "dark" })
          .catch(() => undefined),
    },
  ];
  return actions
    .filter(({ isOffered }) => isOffered !== false)
    .map(({ id, act, isOffered: _isOffered, ...entry }) => ({
      ...entry,
      id: `action:${id}`,
      section: "actions",
      run: () => {
        close();
        act();
      },
    }));
}

/** The scheduled tasks of all chats. */
export function scheduleEntries({
  store,
  t,
  close,
}: Pick<EntryTools, "store" | "t" | "close">): PaletteEntry[] {
  const { schedules, chats } = store.getSnapshot();
  return schedules.map((task) => {
    const { id, chatId, title, prompt } = task;
    const state = scheduleRunState(task);
    const stateText = state === "scheduled" ? undefined : stateLabel(state, t);
    const { frequency, detail } = scheduleSummary(task, t, documentLanguage());
    const chat = chats.find((row) => row.id === chatId);
    const chatTitle = chat && (chat.title || t("chat.untitled"));
    const meta = joined(stateText, frequency, detail, chatTitle);
    return {
      id: `schedule:${id}`,
      section: "schedules",
      title: title || t("schedule.title"),
      meta,
      icon: "clock",
      keywords: `${prompt} ${meta} schedule task 定时任务`,
      async run() {
        close();
        await store.chats.selectChat(chatId);
        store.schedules.openScheduleSidebar(chatId, id);
      },
    };
  });
}

type SettingsTools = Pick<EntryTools, "t" | "close"> & {
  store: Pick<WorkspaceController, "api" | "clientProfile"> & { ui: Pick<Ui, "setUi"> };
};

const opening =
  ({ store, close }: SettingsTools, settingsTab: string) =>
  () => {
    close();
    store.ui.setUi({ settingsOpen: true, settingsTab, settingsSection: null });
  };

/** Every page of the settings. */
export function settingsEntries(tools: SettingsTools): PaletteEntry[] {
  const { store, t } = tools;
  const places = settingsPages(store).flatMap(({ views = [], textKeys = [], ...page }) => [
    { ...page, textKeys },
    // The first stands for the whole page.
    ...views
      .slice(1)
      .map((view) => ({ ...view, tab: view.view, titleKey: view.labelKey, textKeys: [] })),
  ]);
  return places.map(({ tab, icon, titleKey, keywords, textKeys }, index) => ({
    id: `settings:${tab}`,
    section: "settings",
    title: t(titleKey),
    icon,
    ...(index === 0 && { shortcut: "⌘," }),
    keywords: [t("settings.title"), keywords, ...textKeys.map((key) => t(key))].join(" "),
    run: opening(tools, tab),
  }));
}

/** What agents can use leads to where it is listed. Of two of one name, the first does. */
export function extensionEntries(
  list: ExtensionsSnapshot | undefined,
  tools: SettingsTools,
): PaletteEntry[] {
  if (!list) return [];
  const { t } = tools;
  const told = (items: readonly { titleKey: string; descKey: string }[]) =>
    items.map(({ titleKey, descKey }) => ({ name: t(titleKey), description: t(descKey) }));
  const marketplaces = list.plugins?.marketplaces ?? [];
  const installed = marketplaces.flatMap(({ plugins }) =>
    plugins.filter((plugin) => plugin.installed),
  );
  const sections = [
    ["mcp", "plug", [...list.managedMcp, ...(list.mcp?.data ?? [])]],
    [
      "skills",
      "sparkle",
      [...list.importedSkills, ...list.pluginSkills, ...told(list.curatedSkills)],
    ],
    [
      "plugins",
      "puzzle",
      [
        ...told(list.curatedPlugins.filter((bundle) => bundle.installed)),
        ...installed.map(({ name, interface: looks }) => ({
          name: looks?.displayName ?? name,
          description: looks?.shortDescription,
        })),
      ],
    ],
  ] as const;
  return sections.flatMap(([section, icon, items]) => {
    const names = new Set<string>();
    return (items as readonly Listed[])
      .filter(({ name }) => !names.has(name.toLowerCase()) && names.add(name.toLowerCase()))
      .map(({ name, description, url, command }) => ({
        id: `ext:${section}:${name}`,
        section,
        title: name,
        icon,
        keywords: [t(`settings.${section}`), description ?? url ?? command].join(" "),
        run: opening(tools, section),
      }));
  });
}

interface Listed {
  name: string;
  description?: string | undefined;
  url?: string | undefined;
  command?: string | undefined;
}
