import { kindOfCall, PUBLIC_CHANNELS } from "@zundra/protocol/page-api/calls";
import { beforeEach, expect, test, vi } from "vitest";
import { type FakeShell, fakeShell, type FakeWindow } from "../../tests/doubles/desktop-shell.ts";
import { OpenWindows } from "../open-windows.ts";
import { PageGuard } from "./guard.ts";
import { registerPageApi } from "./register.ts";

const signIn = "Sign in to Zundra before continuing.";
const notYet = "This part of Zundra isn’t available yet.";

let desktop: FakeShell;
let guard: PageGuard;
let page: FakeWindow;
let quitting: boolean;
let requireSignedIn: () => Promise<void>;

beforeEach(() => {
  desktop = fakeShell();
  quitting = false;
  requireSignedIn = async () => {};
  const windows = new OpenWindows();
  page = desktop.openWindow();
  windows.add({ window: page });
  guard = new PageGuard({
    windows,
    isQuitting: () => quitting,
    requireSignedIn: () => requireSignedIn(),
  });
});

/** How every channel of the table answers a call without arguments. */
async function answersToAll(who = {}): Promise<Map<string, unknown>> {
  registerPageApi(desktop.shell.calls, guard, {});
  vi.spyOn(console, "error").mockReturnValue();
  const answers = new Map<string, unknown>();
  for (const channel of desktop.channels()) {
    const ask = desktop.call(page, channel, [], who);
    const answer = await ask.catch((error: Error) => error.message);
    if (kindOfCall(channel) === "call") answers.set(channel, answer);
  }
  vi.restoreAllMocks();
  return answers;
}

const distinct = (answers: Map<string, unknown>) => [...new Set(answers.values())];

test("every channel refuses a frame inside a page, and a page that is none of ours", async () => {
  expect(distinct(await answersToAll({ mainFrame: false }))).toEqual([
    "Unknown application sender.",
  ]);
  const foreign = desktop.openWindow();
  const answers = await answersToAll({ contents: foreign.contents });
  expect(distinct(answers)).toEqual(["Unknown application sender."]);
  expect(answers.size).toBeGreaterThan(200);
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

test("what nobody serves yet says so, and wrong arguments are named before", async () => {
  registerPageApi(desktop.shell.calls, guard, {});
  await expect(desktop.call(page, "chats:list")).rejects.toThrow(notYet);
  await expect(desktop.call(page, "chats:get", [4])).rejects.toThrow('a proper "chatId"');
  expect(await desktop.call(page, "clipboard:has-image")).toBe(false);
});

test("tracked calls count until they have ended, well or badly", async () => {
  const ends: ((error?: Error) => void)[] = [];
  const attach = () =>
    new Promise<[]>((resolve, reject) => {
      ends.push((error) => (error ? reject(error) : resolve([])));
    });
  registerPageApi(desktop.shell.calls, guard, { "chats:attach": attach });
  const calls = [
    desktop.call(page, "chats:attach", ["a"]),
    desktop.call(page, "chats:attach", ["b"]),
  ];
  await vi.waitFor(() => expect(guard.pendingDesktopOperations).toBe(2));
  ends[0]?.();
  ends[1]?.(new Error("no disk"));
  await expect(Promise.all(calls)).rejects.toThrow("no disk");
  expect(guard.pendingDesktopOperations).toBe(0);
});
