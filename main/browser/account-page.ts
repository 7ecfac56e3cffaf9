import type { AccountPlatform } from "@zundra/protocol/browser-accounts";
import type { BrowserAccount } from "@zundra/protocol/records/browser";
import { isRecord, textOf } from "@zundra/protocol/values";
import type { AccountPageReport, AccountSelectors } from "./account-report.ts";
import script from "./in-page/read-account.ts?script";

const accountEmail = '[data-testid="account-email"]';
const accountName = '[data-testid="account-name"]';
const userMenu = '[data-testid="user-menu-button"]';
const dropboxMenu = '[data-testid="account-menu-button"]';
const ownProfile = ['a[href="/me/"]', 'a[aria-label="Your profile"]'];

const selectors: Readonly<Record<string, AccountSelectors>> = {
  google: {
    current: [
      'a[href*="SignOutOptions"][aria-label]',
      '[data-testid="account-menu-button"][aria-label]',
    ],
    email: [accountEmail],
    name: [accountName],
  },
  microsoft: {
    current: ["#mectrl_currentAccount_primary", "#mectrl_currentAccount_secondary"],
    email: ["#mectrl_currentAccount_secondary", accountEmail],
    name: ["#mectrl_currentAccount_primary"],
  },
  apple: {
    email: [
      accountEmail,
      '[data-testid="apple-id"]',
      "#apple-id-email",
      ".account-info .apple-id",
      ".apple-id-email",
      'input[type="email"][readonly]',
    ],
    name: [accountName, ".account-info .account-name"],
  },
  github: { username: ['meta[name="user-login"]'] },
  x: { current: ['[data-testid="SideNav_AccountSwitcher_Button"]'] },
  meta: { email: [accountEmail], name: [accountName] },
  facebook: { current: ownProfile, name: ownProfile },
  instagram: {
    current: ['nav a img[alt*="profile picture"]'],
    username: ['main input[name="username"]'],
  },
  linkedin: {
    current: ["button.global-nav__primary-link-me-menu-trigger"],
    name: [".global-nav__me-photo"],
  },
  notion: {
    current: [userMenu],
    email: ['[data-testid="user-menu"] [data-testid="user-email"]'],
    name: [userMenu],
  },
  slack: { current: ['[data-qa="user-button"]'], name: ['[data-qa="user-button"]'] },
  discord: {
    username: [
      '[aria-label="User area"] [data-text-variant="text-sm/normal"]',
      '[class*="accountProfileCard"] [class*="username"]',
    ],
  },
  amazon: {
    current: ["#nav-link-accountList-nav-line-1"],
    name: ["#nav-link-accountList-nav-line-1"],
  },
  reddit: { current: ["#USER_DROPDOWN_ID", '[data-testid="user-drawer-button"]'] },
  tiktok: { current: ['header a[data-e2e="profile-icon"]'] },
  spotify: {
    current: ['[data-testid="user-widget-link"]'],
    name: ['[data-testid="user-widget-name"]'],
  },
  pinterest: { current: ['[data-test-id="header-profile"]'] },
  dropbox: { current: [dropboxMenu], email: [accountEmail], name: [dropboxMenu] },
  figma: { current: [userMenu], email: [accountEmail], name: [userMenu] },
  twitch: {
    current: ['[data-a-target="user-menu-toggle"]'],
    username: ['[data-a-target="user-menu-toggle"]'],
  },
  bilibili: {
    current: [
      '.header-avatar-wrap a[href*="space.bilibili.com"]',
      '.header-entry-mini a[href*="space.bilibili.com"]',
    ],
  },
  weibo: { current: ['header a[title][href*="/u/"]'] },
  douyin: { current: ['header [data-e2e="user-profile-avatar"]'] },
  xiaohongshu: { current: ['.user.side-bar-component a[href*="/user/profile/"]'] },
};

/** Reads who is signed in, from a world of its own in the page. */
export function accountPageScript({ id, domains }: AccountPlatform): string {
  const facts = [id, domains, selectors[id] ?? {}].map((fact) => JSON.stringify(fact));
  return `${script}\nreadAccount(${facts.join(", ")})`;
}

export type AccountObservation = Pick<BrowserAccount, "status" | "account">;

const unknown: AccountObservation = { status: "unknown" };

/** On these sites a name among the controls says enough. */
const strongByControl = new Set(
  (
    "x instagram slack linkedin discord reddit spotify twitch facebook notion tiktok pinterest dropbox figma " +
    "bilibili weibo douyin xiaohongshu"
  ).split(" "),
);

const emptyNames = new Set(["profile", "account", "user", "you", "your profile", "user menu"]);

/** Makes of what a page shows what can be said of its account. */
export function normalizeAccountPage(platformId: string, report: unknown): AccountObservation {
  if (!isRecord(report) || report.platformId !== platformId) return unknown;
  const told = report as Partial<AccountPageReport>;
  if (told.login === true) return { status: "signed-out" };
  const current = cleanTexts(told.current);
  const usernames = cleanTexts(told.username);
  const email = emailIn([...cleanTexts(told.email), ...current]);
  const username = usernameIn(platformId, usernames, current);
  const name = cleanTexts(told.name).find(
    (text) => !text.includes("@") && !emptyNames.has(text.toLowerCase()),
  );
  const found = email ?? username ?? name;
  const isControl = current.length > 0 || (strongByControl.has(platformId) && usernames.length > 0);
  const isStrong =
    (platformId === "github" && username !== undefined) ||
    (["google", "microsoft"].includes(platformId) && email !== undefined && current.length > 0) ||
    (strongByControl.has(platformId) && found !== undefined && isControl);
  if (!isStrong && !(told.logout === true && found !== undefined)) return unknown;
  return {
    status: "signed-in",
    account: { ...(email && { email }), ...(name && { name }), ...(username && { username }) },
  };
}

/** Nothing that could be a key to the account. */
const secret = /^(?:bearer\s|eyJ[\w-]{20})/i;

const cleanTexts = (texts: unknown): string[] =>
  (Array.isArray(texts) ? texts : [])
    .map((text) =>
      textOf(text)
        .replace(/\p{Cc}/gu, "")
        .trim()
        .slice(0, 160),
    )
    .filter((text) => text !== "" && !secret.test(text));

const emailIn = (texts: readonly string[]) =>
  texts
    .map((text) => /[\w.!#$%&'*+/=?^`{|}~-]+@[a-z\d.-]+\.[a-z]{2,}/i.exec(text)?.[0])
    .find(Boolean)
    ?.slice(0, 160);

function usernameIn(
  platformId: string,
  usernames: readonly string[],
  current: readonly string[],
): string | undefined {
  const whole = usernames.find((text) => /^@?[\p{L}\p{N}_.-]{1,80}$/u.test(text));
  if (whole) return whole;
  const pattern = {
    x: /@[\p{L}\p{N}_.-]{1,80}/u,
    tiktok: /@[\p{L}\p{N}_.-]{1,80}/u,
    reddit: /@[\p{L}\p{N}_.-]{1,80}/u,
    instagram: /^.+(?=['’]s profile picture$)/iu,
  }[platformId];
  return pattern && current.map((text) => pattern.exec(text)?.[0]).find(Boolean);
}
