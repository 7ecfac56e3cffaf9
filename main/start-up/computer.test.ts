import { mkdtempSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { expect, onTestFinished, test, vi } from "vitest";
import { fakeShell } from "../../tests/doubles/desktop-shell.ts";
import { pageCaller } from "../../tests/doubles/page-caller.ts";
import { OpenWindows } from "../open-windows.ts";
import { defaultPreferences } from "../preferences/preferences.ts";
import { openComputer } from "./computer.ts";

const bounds = { x: 0, y: 0, width: 800, height: 600 };
const notes = { windowId: 7, appName: "Notes", title: "Beds", focused: true, bounds };

async function start(testHelper?: string) {
  const { shell, openWindow } = fakeShell();
  const windows = new OpenWindows();
  const preferences = { current: defaultPreferences() };
  const share = vi.fn<() => void>();
  const options = { shell, home: "/home", windows, preferences, testHelper, share };
  return { openWindow, windows, share, room: await openComputer(options) };
}

test("a question about an application reaches pages that are opened later, and is answered there", async () => {
  const folder = mkdtempSync(join(tmpdir(), "zundra-computer-"));
  onTestFinished(() => rmSync(folder, { recursive: true, force: true }));
  const helper = join(folder, "desktop");
  const answer = JSON.stringify({ windows: [notes] });
  writeFileSync(helper, `#!/bin/sh\necho '${answer}'\n`, { mode: 0o755 });
  const { openWindow, windows, share, room } = await start(helper);
  const { signal } = new AbortController();
  const owner = { chatId: "chat", turnId: "turn" };
  const looking = room.tool?.call(owner, "computer_snapshot", {}, signal, undefined);
  await vi.waitFor(() => expect(share).toHaveBeenCalledTimes(1));
  expect(room.isWaiting()).toBe(true);

  const page = openWindow();
  const window = windows.add({ window: page });
  const told = () => page.contents.received("computer:handover").flat();
  windows.showChat(window, "other");
  windows.showChat(window, "chat");
  expect(told()).toEqual([]);
  window.inbox.pageReady();
  expect(told()).toMatchObject([{ appName: "Notes", reason: "application_approval" }]);

  const [{ id }] = told() as [{ id: string }];
  const reply = room.operations[0]?.["computer:handover-answer"];
  const elsewhere = pageCaller();
  await expect(reply?.(elsewhere, "chat", id, "continue")).rejects.toThrow("owner mismatch");
  expect(await reply?.(pageCaller({ window }), "chat", id, "continue")).toBe(true);
  expect(await looking).toMatchObject({ status: "ready", appName: "Notes" });
  expect(told().at(-1)).toMatchObject({ id, resolved: "continue" });
});

test.runIf(process.platform === "linux")("on Linux agents get no tools for it", async () => {
  const { room } = await start();
  expect([room.tool, room.forBridge]).toEqual([undefined, undefined]);
});
