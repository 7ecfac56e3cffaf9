import { matchesDomainList } from "./web-hosts.ts";

/** A site where people have accounts that agents may use for them. */
export interface AccountPlatform {
  readonly id: string;
  readonly name: string;
  /** Where one signs in, and where one looks after the account. */
  readonly url: string;
  readonly manageUrl: string;
  readonly domains: readonly string[];
  /** Shown at once, not only among the others. */
  readonly common?: true;
  /** Its sign has one colour: that of the text. */
  readonly monochrome?: true;
  /** Where its sign isn't called as the id is. */
  readonly icon?: string;
}

const common = true;
const monochrome = true;

export const BROWSER_ACCOUNT_PLATFORMS: readonly AccountPlatform[] = [
  {
    id: "google",
    name: "Google",
    url: "https://accounts.google.com/",
    manageUrl: "https://myaccount.google.com/",
    domains: ["google.com"],
    common,
  },
  {
    id: "microsoft",
    name: "Microsoft",
    url: "https://login.live.com/",
    manageUrl: "https://account.microsoft.com/",
    domains: [
      "microsoft.com",
      "live.com",
      "microsoftonline.com",
      "office.com",
      "outlook.com",
      "sharepoint.com",
    ],
    common,
  },
  {
    id: "apple",
    name: "Apple",
    url: "https://account.apple.com/sign-in",
    manageUrl: "https://account.apple.com/account/manage",
    domains: ["apple.com", "icloud.com", "me.com"],
    common,
    monochrome,
  },
  {
    id: "github",
    name: "GitHub",
    url: "https://github.com/login",
    manageUrl: "https://github.com/settings/profile",
    domains: ["github.com"],
    common,
    monochrome,
  },
  {
    id: "x",
    name: "X",
    url: "https://x.com/i/flow/login",
    manageUrl: "https://x.com/settings/account",
    domains: ["x.com", "twitter.com"],
    common,
    monochrome,
  },
  {
    id: "meta",
    name: "Meta",
    url: "https://auth.meta.com/",
    manageUrl: "https://accountscenter.meta.com/",
    domains: ["meta.com"],
    common,
  },
  {
    id: "facebook",
    name: "Facebook",
    url: "https://www.facebook.com/login",
    manageUrl: "https://www.facebook.com/settings",
    domains: ["facebook.com"],
    common,
  },
  {
    id: "instagram",
    name: "Instagram",
    url: "https://www.instagram.com/accounts/login/",
    manageUrl: "https://www.instagram.com/accounts/edit/",
    domains: ["instagram.com"],
    common,
    icon: "instagram.ico",
  },
  {
    id: "linkedin",
    name: "LinkedIn",
    url: "https://www.linkedin.com/login",
    manageUrl: "https://www.linkedin.com/mypreferences/d/categories/account",
    domains: ["linkedin.com"],
    common,
  },
  {
    id: "notion",
    name: "Notion",
    url: "https://www.notion.so/login",
    manageUrl: "https://www.notion.so/",
    domains: ["notion.so", "notion.com"],
    common,
  },
  {
    id: "slack",
    name: "Slack",
    url: "https://slack.com/signin",
    manageUrl: "https://my.slack.com/account/settings",
    domains: ["slack.com"],
    common,
  },
  {
    id: "discord",
    name: "Discord",
    url: "https://discord.com/login",
    manageUrl: "https://discord.com/channels/@me",
    domains: ["discord.com"],
    common,
  },
  {
    id: "amazon",
    name: "Amazon",
    url: "https://www.amazon.com/",
    manageUrl: "https://www.amazon.com/gp/css/homepage.html",
    domains: ["amazon.com", "amazon.co.uk", "amazon.de", "amazon.co.jp"],
    common,
    icon: "amazon.ico",
  },
  {
    id: "reddit",
    name: "Reddit",
    url: "https://www.reddit.com/login/",
    manageUrl: "https://www.reddit.com/settings/",
    domains: ["reddit.com"],
    common,
  },
  {
    id: "tiktok",
    name: "TikTok",
    url: "https://www.tiktok.com/login",
    manageUrl: "https://www.tiktok.com/setting",
    domains: ["tiktok.com"],
    common,
  },
  {
    id: "spotify",
    name: "Spotify",
    url: "https://accounts.spotify.com/login",
    manageUrl: "https://www.spotify.com/account/overview/",
    domains: ["spotify.com"],
    common,
  },
  {
    id: "pinterest",
    name: "Pinterest",
    url: "https://www.pinterest.com/login/",
    manageUrl: "https://www.pinterest.com/settings/",
    domains: ["pinterest.com"],
  },
  {
    id: "dropbox",
    name: "Dropbox",
    url: "https://www.dropbox.com/login",
    manageUrl: "https://www.dropbox.com/account",
    domains: ["dropbox.com"],
  },
  {
    id: "figma",
    name: "Figma",
    url: "https://www.figma.com/login",
    manageUrl: "https://www.figma.com/files/recent",
    domains: ["figma.com"],
    common,
  },
  {
    id: "twitch",
    name: "Twitch",
    url: "https://www.twitch.tv/login",
    manageUrl: "https://www.twitch.tv/settings/profile",
    domains: ["twitch.tv"],
  },
  {
    id: "bilibili",
    name: "Bilibili",
    url: "https://passport.bilibili.com/login",
    manageUrl: "https://account.bilibili.com/account/home",
    domains: ["bilibili.com"],
    common,
  },
  {
    id: "weibo",
    name: "Weibo",
    url: "https://passport.weibo.com/sso/signin",
    manageUrl: "https://weibo.com/set/index",
    domains: ["weibo.com", "weibo.cn"],
    icon: "weibo.ico",
  },
  {
    id: "douyin",
    name: "Douyin",
    url: "https://www.douyin.com/",
    manageUrl: "https://www.douyin.com/user/self",
    domains: ["douyin.com"],
    common,
    monochrome,
  },
  {
    id: "xiaohongshu",
    name: "Xiaohongshu",
    url: "https://www.xiaohongshu.com/",
    manageUrl: "https://www.xiaohongshu.com/user/profile/me",
    domains: ["xiaohongshu.com", "xhslink.com"],
    common,
  },
];

/** The platform that a host belongs to. */
export const browserAccountPlatform = (
  host: string,
  platforms = BROWSER_ACCOUNT_PLATFORMS,
): AccountPlatform | undefined =>
  platforms.find(({ domains }) => matchesDomainList(host.toLowerCase(), domains));
