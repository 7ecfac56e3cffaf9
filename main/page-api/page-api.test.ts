import { askedChannels, kindOfCall, PUBLIC_CHANNELS } from "@zundra/protocol/page-api/calls";
import { UserError } from "@zundra/protocol/user-error";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { type FakeShell, fakeShell, type FakeWindow } from "../../tests/doubles/desktop-shell.ts";
import { OpenWindows } from "../open-windows.ts";
import { PageGuard } from "./guard.ts";
import type { PageOperations } from "./handlers.ts";
import { registerPageApi } from "./register.ts";

const signIn = "Sign in to continue.";

let desktop: FakeShell;
let guard: PageGuard;
let page: FakeWindow;
let quitting: boolean;
let account: string | undefined;
let requireSignedIn: () => Promise<void>;

beforeEach(() => {
  vi.spyOn(console, "error").mockReturnValue();
  desktop = fakeShell();
  quitting = false;
  account = "ada";
  requireSignedIn = async () => {};
  const windows = new OpenWindows();
  page = desktop.openWindow();
  windows.add({ window: page });
  guard = new PageGuard({
    windows,
    isQuitting: () => quitting,
    account: () => account,
    requireSignedIn: () => requireSignedIn(),
  });
});
afterEach(() => vi.restoreAllMocks());

/** Opens the whole API; what isn't given answers "served". */
function register(own: PageOperations = {}): void {
  const rest = askedChannels.filter((channel) => !(channel in own));
  const others = Object.fromEntries(rest.map((channel) => [channel, () => "served"]));
  open(own, others);
}

/** How every channel answers a call without arguments. */
async function answersToAll(who = {}): Promise<Map<string, unknown>> {
  register();
  const answers = new Map<string, unknown>();
  for (const channel of askedChannels.filter((name) => kindOfCall(name) === "call")) {
    const answer = await desktop.call(page, channel, [], who).catch(({ message }) => message);
    answers.set(channel, answer);
  }
  return answers;
}

test("every channel refuses a frame inside a page, and a page that is none of ours", async () => {
  const unknown = ["Unknown application sender."];
  expect([...new Set((await answersToAll({ mainFrame: false })).values())]).toEqual(unknown);
  const { contents } = desktop.openWindow();
  expect([...new Set((await answersToAll({ contents })).values())]).toEqual(unknown);
});

test.each<[string, () => void, string]>([
  ["without an account", () => (requireSignedIn = () => Promise.reject(new Error(signIn))), signIn],
  ["while the program quits", () => (quitting = true), "Zundra is shutting down."],
  [
    "when the program quits meanwhile",
    () => (requireSignedIn = async () => void (quitting = true)),
    "Zundra is shutting down.",
  ],
])("%s only the open channels go on", async (_name, begin, refusal) => {
  begin();
  const answers = await answersToAll();
  const refused = [...answers].filter(([, answer]) => answer === refusal).map(([name]) => name);
  expect([...answers.keys()].filter((name) => !refused.includes(name)).toSorted()).toEqual(
    [...PUBLIC_CHANNELS].toSorted(),
  );
});

const open = (...families: PageOperations[]) =>
  registerPageApi(desktop.shell.calls, guard, families);

test("a channel has exactly one answer", () => {
  const answer = { "scope:choose": () => null };
  expect(() => open(answer, answer)).toThrow('"scope:choose" has a handler already');
  expect(() => open(answer)).toThrow("Nobody answers");
});

const actFor = (uid: string) =>
  desktop.call(page, "notifications:cloud", [uid, { type: "attention.notice" }]);

test("a page acts for the account that is signed in, also after a wait", async () => {
  register({
    async "notifications:cloud"({ checkAccount }, uid) {
      account = uid === "ada" ? "eve" : uid;
      checkAccount();
    },
  });
  await expect(actFor("eve")).rejects.toThrow("Workspace identity changed.");
  expect(account).toBe("ada");
  await expect(actFor("ada")).rejects.toThrow("Workspace identity changed.");
  await expect(actFor("eve")).resolves.toBeUndefined();
});

test("developers find every failure that is more than a sentence for the user", async () => {
  const failures = [
    new UserError("error.folderMissing"),
    Object.assign(new Error("no space left"), { code: "ENOSPC" }),
    new TypeError("x is undefined"),
  ];
  register({
    "scope:choose": () => Promise.reject(failures[0]),
    "clipboard:has-image": () => Promise.reject(failures[0]),
  });
  await expect(desktop.call(page, "scope:choose")).rejects.toThrow("Choose a folder that exists.");
  expect(console.error).not.toHaveBeenCalled();
  failures.shift();
  await expect(desktop.call(page, "scope:choose")).rejects.toThrow("no space left");
  failures.shift();
  await expect(desktop.call(page, "scope:choose")).rejects.toThrow("x is undefined");
  // The page hears nothing of this one.
  expect(await desktop.call(page, "clipboard:has-image")).toBe(false);
  expect(console.error).toHaveBeenCalledTimes(3);
});

test("tracked calls count until they have ended, well or badly", async () => {
  const ends: ((error?: Error) => void)[] = [];
  const attach = () =>
    new Promise<void>((resolve, reject) => {
      ends.push((error) => (error ? reject(error) : resolve()));
    });
  const caller = { contents: page.contents, mainFrame: true, address: "" };
  const calls = [1, 2].map(() => guard.admit("chats:attach", caller, attach));
  await vi.waitFor(() => expect(guard.pendingDesktopOperations).toBe(2));
  ends[0]?.();
  ends[1]?.(new Error("no disk"));
  await expect(Promise.all(calls)).rejects.toThrow("no disk");
  expect(guard.pendingDesktopOperations).toBe(0);
});
