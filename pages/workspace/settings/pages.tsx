import { type ComponentType, lazy, Suspense } from "react";
import { settingsTabFor } from "../store/settings/settings-location.ts";
import type { IconName } from "../kit/icons/icon.tsx";
import type { WorkspaceController } from "../store/workspace-controller.ts";
import { AboutPage } from "./about-page.tsx";
import { AccountSettings } from "./account/account-settings.tsx";
import { AgentsSettings } from "./agents/agents-settings.tsx";
import { BrowserAccountsTab } from "./browser/browser-accounts-tab.tsx";
import { BridgePrivacy, BrowserBridgeSettings } from "./browser/browser-bridge-settings.tsx";
import { BrowserExtensionTab } from "./browser/browser-extension-tab.tsx";
import { BrowserMeshSettings } from "./browser/browser-mesh-settings.tsx";
import { BrowserPrivacyTab } from "./browser/browser-privacy-tab.tsx";
import { ComputerUsePage } from "./computer/computer-settings.tsx";
import { ComputerUseWebInfo } from "./computer/computer-web-info.tsx";
import { GeneralSettings } from "./general/general-settings.tsx";
import { DevicesPage } from "./devices/devices-page.tsx";
import { ModelsSettings } from "./models/models-settings.tsx";
import { NotificationsSettings } from "./notifications-settings.tsx";
import type { SubnavItem } from "./settings-subnav.tsx";
import { isWebClient } from "../store/page/is-web-client.ts";
import { McpSettings } from "./tools/mcp-settings.tsx";
import { PluginsSettings } from "./tools/plugins-settings.tsx";
import { SkillsSettings } from "./tools/skills-settings.tsx";
import { ToolsSettings } from "./tools/tools-settings.tsx";
import { UsagePage } from "./usage/usage-page.tsx";

export interface SettingsPage {
  tab: string;
  icon: IconName;
  titleKey: string;
  introKey?: string;
  /** What it is also found by: words of many languages, and texts that stand on it. */
  keywords: string;
  textKeys?: readonly string[];
  /** The list goes on after a gap. */
  endsGroup?: true;
  /** The same before it: it is there, whatever comes before. */
  beginsGroup?: true;
  Page?: ComponentType;
  /** In its place, several pages under the same title. Links name them as they name a page. */
  views?: readonly SettingsViewEntry[];
}

/** One of several pages under one title. */
export interface SettingsViewEntry extends SubnavItem {
  icon: IconName;
  keywords: string;
  Page: ComponentType;
}

/** Loaded only where there are assistants. */
const AssistantsSettings = lazy(async () => {
  const { AssistantsSettings: Page } =
    await import("../assistants/settings/assistants-settings.tsx");
  return { default: Page };
});

const MatesPage = () => (
  <Suspense>
    <AssistantsSettings />
  </Suspense>
);

type Shown = Pick<WorkspaceController, "api" | "clientProfile">;

interface Offered {
  /** Without it the page is always there. */
  isOffered?: (store: Shown) => boolean;
}

type Offer = Omit<SettingsPage, "views"> &
  Offered & { views?: readonly (SettingsViewEntry & Offered)[] };

const pages: readonly Offer[] = [
  {
    tab: "general",
    icon: "gear",
    titleKey: "settings.general",
    keywords: "settings preferences language appearance history 设置 偏好 通用 语言 外观 历史",
    textKeys: ["general.language", "general.theme"],
    Page: GeneralSettings,
  },
  {
    tab: "notifications",
    icon: "bell",
    titleKey: "settings.notifications",
    keywords: "notifications alerts push desktop sound 通知 提醒 推送",
    textKeys: ["notifications.when", "notifications.events"],
    isOffered: ({ api }) => Boolean(api?.notifications?.status),
    endsGroup: true,
    Page: NotificationsSettings,
  },
  {
    tab: "account",
    icon: "user",
    titleKey: "settings.account",
    keywords:
      "account billing plan credits api key google ai subscription storage 账户 计费 订阅 点数 密钥 云存储",
    textKeys: ["billing.inferenceSource", "general.keyTitle", "general.signOut"],
    Page: AccountSettings,
  },
  {
    tab: "devices",
    icon: "computer",
    titleKey: "settings.devices",
    introKey: "devices.intro",
    keywords:
      "devices computers phones online offline other devices sync mac windows 设备 电脑 手机 在线 离线 其他设备 同步",
    isOffered: ({ api }) => Boolean(api?.devices?.list),
    Page: DevicesPage,
  },
  {
    tab: "usage",
    icon: "gauge",
    titleKey: "settings.usage",
    introKey: "ui.1bdb0db00f57",
    keywords: "usage quota tokens activity billing 用量 额度 统计",
    textKeys: ["ui.b3d579bcd88b", "local.usage.outside"],
    isOffered: (store) => Boolean(store.api?.usage?.summary) && !isWebClient(store),
    endsGroup: true,
    Page: UsagePage,
  },
  {
    // What was used in the cloud, or where else that can be seen.
    tab: "usage",
    icon: "gauge",
    titleKey: "settings.usage",
    introKey: "usage.webIntro",
    keywords: "usage quota tokens activity 用量 额度 统计",
    textKeys: ["ui.b3d579bcd88b"],
    isOffered: isWebClient,
    endsGroup: true,
    Page: UsagePage,
  },
  {
    tab: "mates",
    icon: "users",
    titleKey: "assistants.title",
    introKey: "mates.settingsIntro",
    keywords:
      "mates assistants telegram slack discord email inbox calendar im alerts 助手 伙伴 个人助理 邮箱 日历 渠道",
    textKeys: ["mates.sectionReach", "mates.calendarTitle"],
    isOffered: ({ api }) => Boolean(api?.personalBots),
    Page: MatesPage,
  },
  {
    tab: "integrations",
    icon: "bot",
    titleKey: "settings.integrations",
    introKey: "integrations.intro",
    keywords: "agents codex claude zundra cli runtime account 引擎 代理 账号",
    textKeys: ["models.agentsTitle", "integrations.externalTitle", "agentManagement.title"],
    Page: AgentsSettings,
  },
  {
    tab: "models",
    icon: "layers",
    titleKey: "settings.models",
    introKey: "models.intro",
    keywords: "models gemini hydrogen neon thinking reasoning 模型 思考",
    textKeys: ["models.chatTitle", "models.imageTitle"],
    Page: ModelsSettings,
  },
  {
    tab: "tools",
    icon: "package",
    titleKey: "settings.toolsAndSkills",
    keywords: "tools capabilities built-in web search image chart 工具 能力",
    isOffered: ({ api }) => Boolean(api?.extensions?.list),
    endsGroup: true,
    views: [
      {
        view: "capabilities",
        labelKey: "settings.capabilities",
        icon: "package",
        keywords: "",
        Page: ToolsSettings,
      },
      {
        view: "skills",
        labelKey: "settings.skills",
        icon: "sparkle",
        keywords: "skills custom import workflow 技能 扩展",
        Page: SkillsSettings,
      },
      {
        view: "mcp",
        labelKey: "settings.mcp",
        icon: "plug",
        keywords: "mcp server connector oauth stdio https 服务器 连接器",
        Page: McpSettings,
      },
      {
        view: "plugins",
        labelKey: "settings.plugins",
        icon: "puzzle",
        keywords: "plugins marketplace bundle 插件 市场",
        Page: PluginsSettings,
      },
    ],
  },
  {
    tab: "browser",
    icon: "globe",
    titleKey: "settings.browserUse",
    keywords:
      "browser use chromium extension web automation websites accounts sign in login cookies 浏览器 网站 登录 账号 插件 自动化",
    textKeys: ["browser.accounts", "browser.otherSites"],
    isOffered: ({ api }) => Boolean(api?.browser?.sites),
    views: [
      {
        view: "browser",
        labelKey: "browser.builtinTab",
        icon: "globe",
        keywords: "",
        Page: BrowserAccountsTab,
      },
      {
        view: "browser-extension",
        labelKey: "browser.extensionTab",
        icon: "plug",
        keywords: "browser extension chrome edge tabs 浏览器 扩展",
        isOffered: ({ api }) => Boolean(api?.browser?.saveExtension),
        Page: BrowserExtensionTab,
      },
      {
        view: "browser-privacy",
        labelKey: "browser.privacy",
        icon: "shield",
        keywords: "browser privacy ads trackers content blocker clear site data 隐私 广告 跟踪",
        Page: BrowserPrivacyTab,
      },
    ],
  },
  {
    // Where these pages run in the user's own browser.
    tab: "browser",
    icon: "globe",
    titleKey: "settings.browser",
    keywords: "browser extension chrome edge tabs 浏览器 扩展",
    isOffered: ({ api }) => Boolean(api?.browserExtension && !api.browser?.sites),
    views: [
      {
        view: "browser",
        labelKey: "browser.bridgeTab",
        icon: "plug",
        keywords: "",
        Page: BrowserBridgeSettings,
      },
      {
        view: "browser-privacy",
        labelKey: "browser.privacy",
        icon: "shield",
        keywords: "browser privacy exempt sites 隐私",
        Page: BridgePrivacy,
      },
    ],
  },
  {
    // Where there is no browser for agents at all, but other devices of the account may have one.
    tab: "browser",
    icon: "globe",
    titleKey: "settings.browser",
    introKey: "browser.meshIntro",
    keywords: "browser devices 浏览器 设备",
    isOffered: ({ api }) => Boolean(api?.devices && !api.browserExtension && !api.browser?.sites),
    Page: BrowserMeshSettings,
  },
  {
    tab: "computer",
    icon: "window",
    titleKey: "settings.computerUse",
    introKey: "computer.settingsIntro",
    keywords:
      "computer use apps desktop windows control accessibility blocked permissions 电脑 应用 桌面 控制 权限 电脑操控 辅助功能 桌面操控",
    textKeys: ["computer.enableLabel", "computer.blockedAppsTitle"],
    isOffered: ({ api }) => Boolean(api?.computer?.status),
    Page: ComputerUsePage,
  },
  {
    // Elsewhere the program itself would be needed.
    tab: "computer",
    icon: "window",
    titleKey: "settings.computerUse",
    introKey: "computer.settingsIntro",
    keywords: "computer apps desktop 电脑 应用 桌面",
    isOffered: (store) => isWebClient(store) && !store.api?.computer?.status,
    Page: ComputerUseWebInfo,
  },
  {
    tab: "about",
    beginsGroup: true,
    icon: "info",
    titleKey: "settings.about",
    keywords: "about version update license release 关于 版本 更新 许可",
    Page: AboutPage,
  },
];

/** The pages that there are now, in the order of the list. Whatever leads to one goes by it. */
export function settingsPages(store: Shown): SettingsPage[] {
  const isThere = ({ isOffered }: Offered) => isOffered?.(store) !== false;
  return pages
    .filter(isThere)
    .map((page) => (page.views ? { ...page, views: page.views.filter(isThere) } : page));
}

/** The page that a link leads to; the first one where there is no such page. */
export function pageForTab(
  offered: readonly SettingsPage[],
  linked: string,
): SettingsPage | undefined {
  const tab = settingsTabFor(linked);
  return offered.find((page) => page.tab === tab) ?? offered[0];
}
