/** Runs in a page of the web, in a world of its own there, and reads who is signed in. */
import type { AccountPageReport, AccountSelectors } from "../account-report.ts";

const signOutWords = [
  "sign out",
  "log out",
  "退出登录",
  "登出",
  "サインアウト",
  "ログアウト",
  "로그아웃",
  "abmelden",
  "se déconnecter",
  "cerrar sesion",
  "cerrar sesión",
];

const signOutControls = [
  'a[href*="logout"]',
  'a[href*="signout"]',
  'a[href*="SignOut"]',
  'a[href*="sign-out"]',
  'form[action*="logout"]',
  '[data-testid="sign-out"]',
  '[data-testid="signout-button"]',
  "button#sign-out",
].join();

const signInForms = [
  'input[type="password"]',
  'form[action*="/login"] input[name="login"]',
  "form#login_form",
].join();

const limited = (text: string | null | undefined) =>
  (text ?? "").replace(/\s+/g, " ").trim().slice(0, 240);

const first = (selector: string) => Array.from(document.querySelectorAll(selector)).slice(0, 3);

/** What a control tells, by its attributes or as text. */
function labelOf(element: Element, isName: boolean): string {
  const attribute = (name: string) => limited(element.getAttribute(name));
  const field = element instanceof HTMLInputElement ? element : undefined;
  const mayRead = field?.readOnly || field?.name === "username";
  return (
    attribute("content") ||
    attribute("data-email") ||
    (isName && limited(element.textContent)) ||
    attribute("aria-label") ||
    attribute("title") ||
    attribute("alt") ||
    (mayRead && limited(field?.value)) ||
    limited(element.textContent)
  );
}

const read = (selectors: readonly string[] = [], isName = false) =>
  selectors
    .flatMap(first)
    .map((element) => labelOf(element, isName))
    .filter(Boolean)
    .slice(0, 8);

function showsSignIn(): boolean {
  const isPage =
    /(?:^|\/)(?:login|signin|sign-in|auth)(?:\/|$)/i.test(location.pathname) ||
    /^(?:login|accounts)\./.test(location.hostname);
  return isPage && document.querySelector(signInForms) !== null;
}

const showsSignOut = () =>
  document.querySelector(signOutControls) !== null ||
  Array.from(document.querySelectorAll('button, a[role="button"]'))
    .slice(0, 100)
    .some(({ textContent }) => signOutWords.includes(limited(textContent).toLowerCase()));

function readAccount(
  platformId: string,
  domains: readonly string[],
  wanted: AccountSelectors,
): AccountPageReport | undefined {
  const isOurs = (host: string) =>
    domains.some((domain) => host === domain || host.endsWith(`.${domain}`));
  const { protocol, hostname } = location;
  const isLocal = /^127\.|^localhost$|\.localhost$/.test(hostname);
  if ((protocol !== "https:" && !isLocal) || !isOurs(hostname)) return undefined;
  const handles = (wanted.current ?? []).flatMap(first).flatMap((element) => {
    const link = element.closest("a")?.href ?? "";
    if (!URL.canParse(link) || !isOurs(new URL(link).hostname)) return [];
    const path = new URL(link).pathname;
    const found = /\/@([^/]+)|\/user\/profile\/([^/]+)|\/u\/(\d+)|^\/(\d+)$/.exec(path);
    return found ? [limited(found.slice(1).find(Boolean))] : [];
  });
  return {
    platformId,
    current: read(wanted.current),
    email: read(wanted.email),
    name: read(wanted.name, true),
    username: [...read(wanted.username), ...handles],
    login: showsSignIn(),
    logout: showsSignOut(),
  };
}

Object.assign(globalThis, { readAccount });
