import type { ComputerHandover } from "@zundra/protocol/records/computer";
import { beforeEach, expect, test, vi } from "vitest";
import type { GroundVisualTarget } from "../workbench/tools/service/service-options.ts";
import { desktopForBridge } from "./bridge-requests.ts";
import { isBlockedComputerApp } from "./blocked-apps.ts";
import { ComputerUse } from "./computer-use.ts";
import { DesktopPermissions } from "./desktop-permissions.ts";

const bounds = { x: 0, y: 0, width: 800, height: 600 };
const notes = {
  windowId: 1,
  appName: "Notes",
  bundleId: "notes",
  title: "Trip",
  focused: true,
  bounds,
};
const safe = { ...notes, windowId: 2, appName: "Bitwarden", bundleId: "x", focused: false };

const desktop = {
  windows: [notes, safe],
  answers: {} as Record<string, (object | Error)[]>,
  asked: [] as { args: readonly string[]; input?: object | undefined }[],
};
let isEnabled: boolean;
let cards: ComputerHandover[];
let use: ComputerUse;
const call = { chatId: "chat", turnId: "turn" };
const { signal } = new AbortController();
const request = {
  type: "bridge.request" as const,
  requestId: "1",
  workspaceId: "w",
  leaseId: "l",
  deadlineMs: 0,
  ...call,
};

beforeEach(() => {
  desktop.answers = { windows: [{ windows: desktop.windows }], status: [{ accessibility: false }] };
  desktop.asked = [];
  isEnabled = true;
  cards = [];
  const control = {
    platform: "darwin" as const,
    isReady: () => true,
    async ask(args: readonly string[], input?: object) {
      desktop.asked.push({ args, input });
      const answers = desktop.answers[args[0] ?? ""] ?? [{}];
      const answer = answers.length > 1 ? answers.shift() : answers[0];
      if (answer instanceof Error) throw answer;
      return answer;
    },
  };
  const options = { desktop: control, isEnabled: () => isEnabled, blockedApps: () => undefined };
  const permissions = new DesktopPermissions({ ...options, openAddress: async () => {} });
  use = new ComputerUse({ ...options, permissions, onHandover: (card) => void cards.push(card) });
});

const verbs = () => desktop.asked.map(({ args }) => args[0]);
const act = (...actions: object[]) =>
  use.call(call, "computer_act", { windowId: 1, actions }, signal);

/** Waits for the card that `reason` tells of, and answers it. */
async function answer(reason: string, decision = "continue"): Promise<boolean> {
  const card = await vi.waitFor(() => {
    const found = use.waitingIn("chat").find((waiting) => waiting.reason === reason);
    return found ?? Promise.reject(new Error(`Nobody asks for ${reason}.`));
  });
  return use.resolveHandover("chat", card.id, decision);
}

async function allowNotes(): Promise<void> {
  const looking = use.call(call, "computer_snapshot", { windowId: 1 }, signal);
  expect(await answer("application_approval")).toBe(true);
  await looking;
  desktop.asked = [];
}

test("an application is used only after the user's yes for it, in this chat", async () => {
  const refused = act({ action: "click" });
  expect(await answer("application_approval", "cancel")).toBe(true);
  expect(await refused).toMatchObject({ status: "canceled", appName: "Notes" });
  expect(verbs()).toEqual(["windows"]);
  await allowNotes();
  desktop.answers.act = [{ status: "ready", completedActions: 1, snapshot: "@e1" }];
  expect(await act({ action: "click" })).toMatchObject({ completedActions: 1, snapshot: "@e1" });
  const elsewhere = use.call({ ...call, chatId: "other" }, "computer_snapshot", {}, signal);
  await vi.waitFor(() => expect(use.waitingIn("other")).toHaveLength(1));
  use.endTurn("other", "turn");
  expect(await elsewhere).toMatchObject({ status: "canceled" });
  expect(cards.at(-1)).toMatchObject({ chatId: "other", resolved: "cancel" });
});

test("agents neither see nor use what is blocked, and nothing while it is switched off", async () => {
  const list = await use.call(call, "computer_windows", {}, signal);
  expect(list.snapshot).toBe('windowId=1 app="Notes" title="Trip" (800x600) [focused]');
  const blocked = { status: "blocked", reason: "blocked_application" };
  const args = { windowId: 2, actions: [{ action: "click" }] };
  expect(await use.call(call, "computer_act", args, signal)).toMatchObject(blocked);
  expect(await use.call(call, "computer_snapshot", { appName: "warden" }, signal)).toMatchObject(
    blocked,
  );
  isEnabled = false;
  desktop.asked = [];
  expect(await act({ action: "click" })).toMatchObject({ status: "permission_denied" });
  expect(desktop.asked).toEqual([]);
});

test.each([
  { app: ["Notes", "notes", "Passwords"], blocked: false },
  { app: ["", "", "Untitled"], blocked: true },
  { app: ["Zundra", "com.example.browser.app.x", "Chat"], blocked: true },
  { app: ["Consent UI", "consent.exe", ""], list: [], blocked: true },
  { app: ["Key Ring", "com.apple.keychainaccess", ""], list: ["Passwords"], blocked: true },
  { app: ["1Password 8", "x", ""], list: [], blocked: false },
  { app: ["Settings", "systemsettings.exe", "Windows Hello"], list: [], blocked: true },
  { app: ["Settings", "systemsettings.exe", "Display"], blocked: false },
  { app: ["系统设置", "", "触控 ID 与密码"], blocked: true },
])(
  "$app is blocked: $blocked",
  ({ app: [appName = "", bundleId = "", title = ""], list, blocked }) => {
    expect(isBlockedComputerApp({ appName, bundleId, title }, list)).toBe(blocked);
  },
);

test("a page of secrets that opens meanwhile is not shown", async () => {
  const settings = {
    ...notes,
    appName: "System Settings",
    bundleId: "com.apple.systempreferences",
  };
  desktop.answers.windows = [{ windows: [settings] }];
  await allowNotes();
  desktop.answers.act = [{ status: "ready", title: "Passwords", snapshot: "@e1" }];
  const answered = await act({ action: "click", ref: "@e9" });
  expect(answered).toMatchObject({ status: "blocked", completedActions: 1 });
  expect(answered).not.toHaveProperty("snapshot");
});

test("nothing is begun that would be killed in the middle", async () => {
  const long = { action: "type", text: "x".repeat(3000) };
  await expect(act(long, long)).rejects.toThrow("too long");
  expect(desktop.asked).toEqual([]);
});

test("what is only described is looked for in a picture, and never guessed", async () => {
  await allowNotes();
  const screenshot = { mimeType: "image/png", data: "PNG", width: 8, height: 6 };
  desktop.answers.snapshot = [{ status: "ready", snapshot: "@e1", screenshot }];
  const described = { action: "click", target: "the blue button" };
  expect(await act(described)).toMatchObject({ completedActions: 0, snapshot: "@e1", screenshot });
  expect(verbs()).toEqual(["windows", "snapshot"]);
  const args = { windowId: 1, actions: [described, { action: "press", key: "tab" }] };
  const ground = vi.fn<GroundVisualTarget>(async () => ({ x: 20, y: 30 }));
  await use.call({ ...call, ground }, "computer_act", args, signal);
  expect(ground).toHaveBeenCalledWith("PNG", "the blue button", signal);
  expect(desktop.asked.at(-1)?.input).toMatchObject({
    actions: [{ x: 20, y: 30 }, { key: "tab" }],
  });
});

test("the system's leave is asked for, and what was to be done is done once it is there", async () => {
  await allowNotes();
  desktop.answers.act = [{ status: "permission_denied" }, { status: "ready", completedActions: 1 }];
  const acting = act({ action: "click" });
  expect(await answer("permission_required")).toBe(false);
  desktop.answers.status = [{ accessibility: true }];
  expect(await answer("permission_required")).toBe(true);
  expect(await acting).toMatchObject({ status: "ready", completedActions: 1 });
});

test("a password is the user's own business: the agent waits until it is no longer seen", async () => {
  await allowNotes();
  const secret = { status: "handover_required", reason: "password_field", message: "Paused." };
  desktop.answers.snapshot = [secret];
  const looking = use.call(call, "computer_snapshot", {}, signal);
  expect(await answer("password_field", "maybe")).toBe(false);
  expect(await answer("password_field")).toBe(false);
  desktop.answers.snapshot = [{ status: "ready", snapshot: "@e1" }];
  expect(await answer("password_field")).toBe(true);
  expect(await looking).toMatchObject({ status: "ready", snapshot: "@e1" });
  expect(use.waitingHandoverCount).toBe(0);
});

test("a call that is stopped leaves no question behind", async () => {
  const stop = new AbortController();
  const args = { windowId: 1, appName: "Bank", reason: "payment_handover", summary: "Pay." };
  const waiting = use.call(call, "computer_handover", args, stop.signal);
  await vi.waitFor(() => expect(cards).toHaveLength(1));
  expect(cards[0]).toMatchObject({ appName: "Notes" });
  stop.abort();
  expect(await waiting).toMatchObject({ status: "canceled", reason: "payment_handover" });
  expect(cards.at(-1)).toMatchObject({ id: cards[0]?.id, resolved: "cancel" });
});

test("turns that run elsewhere use the same desktop, and are answered from there, too", async () => {
  const changed = vi.fn<() => void>();
  const serve = desktopForBridge(use, changed);
  const ask = (method: string, params: object) =>
    serve({ ...request, method: `bridge.computer.${method}`, params: { ...params } }, signal);
  const looking = ask("call", { name: "computer_snapshot", arguments: {} });
  await vi.waitFor(() => expect(cards).toHaveLength(1));
  const answered = { id: cards[0]?.id, decision: "continue" };
  expect(await ask("answer", { ...answered, decision: "yes" })).toEqual({ accepted: false });
  expect(await ask("answer", answered)).toEqual({ accepted: true });
  expect(await looking).toMatchObject({ status: "ready", appName: "Notes" });
  expect(await ask("end", {})).toEqual({ ended: true });
  await expect(ask("format", {})).rejects.toMatchObject({ code: "scope" });
  await vi.waitFor(() => expect(changed.mock.calls.length).toBeGreaterThan(4));
});
