import { mkdtempSync, readFileSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { GeminiModels } from "@zundra/gateway/model-list";
import { faultOfAnswer } from "@zundra/protocol/page-api/calls";
import { afterEach, beforeEach, expect, test } from "vitest";
import { type FakeShell, fakeShell } from "../../tests/doubles/desktop-shell.ts";
import { pageCaller } from "../../tests/doubles/page-caller.ts";
import { OpenWindows } from "../open-windows.ts";
import { PreferenceStore } from "../preferences/preference-store.ts";
import { ProgramLife } from "../program-life.ts";
import type { PageCaller } from "./guard.ts";
import { settingsOperations } from "./settings-operations.ts";

let folder: string;
let desktop: FakeShell;
let steps: string[];
let operations: ReturnType<typeof settingsOperations>;
let page: PageCaller;

beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), "zundra-settings-"));
  desktop = fakeShell();
  const windows = new OpenWindows();
  page = pageCaller({ window: windows.add({ window: desktop.openWindow() }) });
  steps = [];
  operations = settingsOperations({
    application: desktop.shell.application,
    windows,
    life: new ProgramLife(),
    preferences: new PreferenceStore(join(folder, "preferences.json"), () => {}),
    billing: { resolveActiveBillingSource: () => null },
    geminiModels: new GeminiModels({ readKey: () => null }),
    syncAccountEntitlements: async () => {},
    primaryRuntime: { status: { phase: "checking", engine: "zundra-acp" } },
    notifications: {
      clear: () => void steps.push("clear"),
      dismissKinds: (kinds) => void steps.push(...kinds),
    },
    agents: async () => [],
    codexVersion: () => undefined,
    googleAccount: async () => ({ connected: false }),
    applyLanguage: () => void steps.push("language"),
    applyAppearance: () => {},
    preferencesChanged: () => {},
  });
});
afterEach(() => rmSync(folder, { recursive: true }));

test("a change is saved, told to every window, and takes effect at once", async () => {
  const patch = {
    language: "xx" as const,
    appearance: "dark" as const,
    desktopNotificationApproval: false,
    desktopNotificationPreviews: false,
  };
  const preferences = await operations["settings:update"](page, patch);
  expect(preferences).toMatchObject({ language: "system", appearance: "dark" });
  expect(steps).toEqual(["language", "clear", "approval"]);
  expect(desktop.windows[0]?.contents.received("app:preferences")).toMatchObject([
    [{ preferences }],
  ]);
  const stored: unknown = JSON.parse(readFileSync(join(folder, "preferences.json"), "utf8"));
  expect(stored).toMatchObject({ appearance: "dark" });
});

test("the settings pages get all that they were promised", async () => {
  const snapshot = await operations["settings:read"](page, undefined);
  expect(faultOfAnswer("settings:read", snapshot)).toBeUndefined();
});
