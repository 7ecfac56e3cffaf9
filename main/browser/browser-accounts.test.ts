import type { AccountPlatform } from "@zundra/protocol/browser-accounts";
import { afterEach, beforeEach, expect, test } from "vitest";
import { FakeWindow } from "../../tests/doubles/desktop-shell.ts";
import { settled } from "../../tests/doubles/manual-clock.ts";
import { fakeViews, type FakeViews, type FakeWebView } from "../../tests/doubles/views.ts";
import { normalizeAccountPage } from "./account-page.ts";
import { BrowserAccounts } from "./browser-accounts.ts";

const platform = (id: string): AccountPlatform => ({
  id,
  name: id,
  url: `https://${id}.example/login`,
  manageUrl: `https://${id}.example/account`,
  domains: [`${id}.example`],
});
const platforms = ["github", "slack", "x"].map(platform);
const cookie = (domain: string) => ({ name: "a", domain, path: "/", secure: true });
const signedIn = { platformId: "github", username: ["ada"] };

let web: FakeViews;
let now: number;
let accounts: BrowserAccounts;

const newView = () => web.views.create(new FakeWindow(), { profile: "web", background: "" });

beforeEach(() => {
  web = fakeViews();
  now = 0;
  accounts = new BrowserAccounts({
    session: () => web.session,
    pages: () => web.opened.filter(({ destroyed }) => !destroyed),
    closePage(page) {
      page.close();
      return () => {};
    },
    createProbe: newView,
    platforms,
    now: () => now,
  });
});
afterEach(() => accounts.stop());

async function open(address: string, report: unknown): Promise<FakeWebView> {
  const view = await newView();
  view.answer = () => report;
  await view.load(address);
  return view;
}

const listed = async () =>
  Object.fromEntries(
    (await accounts.list()).map(({ platformId, ...state }) => [platformId, state]),
  );

test.each([
  ["github", { username: ["ada"] }, "signed-in", { username: "ada" }],
  ["github", { username: ["ada"], login: true }, "signed-out", undefined],
  ["google", { email: ["ada@a.example"] }, "unknown", undefined],
  ["google", { current: ["Ada (ada@a.example)"] }, "signed-in", { email: "ada@a.example" }],
  ["apple", { name: ["Ada"] }, "unknown", undefined],
  ["apple", { name: ["Ada"], logout: true }, "signed-in", { name: "Ada" }],
  ["slack", { current: ["You"], name: ["your profile", "Ada"] }, "signed-in", { name: "Ada" }],
  ["slack", { current: ["x"], name: ["Bearer abc", `eyJ${"a".repeat(30)}`] }, "unknown", undefined],
  ["instagram", { current: ["ada's profile picture"] }, "signed-in", { username: "ada" }],
  ["x", { current: ["Ada @ada_l"] }, "signed-in", { username: "@ada_l" }],
])("%s shows %j", (platformId, report, status, account) => {
  const observed = normalizeAccountPage(platformId, { platformId, ...report });
  expect(observed).toEqual({ status, ...(account && { account }) });
  expect(normalizeAccountPage("other", { platformId, ...report }).status).toBe("unknown");
});

test("an open page tells who is signed in, until that is old", async () => {
  const view = await open("https://github.example/", signedIn);
  web.session.kept = [cookie(".github.example")];
  expect((await listed()).github).toMatchObject({
    status: "signed-in",
    account: { username: "ada" },
    hasSiteData: true,
  });
  view.close();
  web.session.kept = [];
  now = 120_000;
  expect((await listed()).github).toMatchObject({ status: "unknown", hasSiteData: false });
});

test("sites with cookies are asked where nobody sees it, two at a time and seldom", async () => {
  web.session.kept = platforms.map(({ domains }) => cookie(domains[0] as string));
  const first = await accounts.list();
  expect(first.map(({ checking }) => checking ?? false)).toEqual([true, true, false]);
  await settled();
  await settled();
  expect(web.opened.map(({ address }) => address)).toEqual([
    "https://github.example/account",
    "https://slack.example/account",
  ]);
  expect(web.opened.every(({ destroyed }) => destroyed)).toBe(true);
  await accounts.list();
  expect(web.opened).toHaveLength(3);
});

test("signing out here removes all that a site has stored, and nothing of the others", async () => {
  const view = await open("https://www.github.example/", signedIn);
  const other = await open("https://x.example/", undefined);
  web.session.kept = [cookie(".www.github.example"), cookie("x.example")];
  await accounts.signOut("github");
  expect([view.destroyed, other.destroyed]).toEqual([true, false]);
  expect(web.session.kept).toEqual([cookie("x.example")]);
  expect(web.session.cleared).toContain("https://www.github.example");
  expect((await listed()).github).toMatchObject({ status: "signed-out", hasSiteData: false });
  await accounts.clearSite();
  expect([other.destroyed, web.session.kept]).toEqual([true, []]);
  await expect(accounts.clearSite("a b")).rejects.toThrow("Invalid browser site.");
  await expect(accounts.signOut("other")).rejects.toThrow("Unknown browser account.");
});
