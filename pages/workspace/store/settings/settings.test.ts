import { afterEach, expect, test, vi } from "vitest";
import { settingsWith } from "../../../../tests/doubles/main-process.ts";
import { settled } from "../../../../tests/doubles/manual-clock.ts";
import { openPageStore } from "../../../../tests/doubles/page-store.ts";

afterEach(() => vi.unstubAllGlobals());

test("a preference is there at once; when it can't be saved, only that one goes back", async () => {
  const { main, store } = await openPageStore();
  const shown = () => store.getSnapshot().settings.preferences;
  main.answer({
    "settings:update": ({ appearance }) => {
      if (appearance) throw new Error("The disk is full.");
      return settingsWith().preferences;
    },
  });
  const darkening = store.settings.updatePreferences({ appearance: "dark" });
  const other = store.settings.updatePreferences({ dailyVignette: false });
  expect(shown()).toMatchObject({ appearance: "dark", dailyVignette: false });
  await expect(darkening).rejects.toThrow("full");
  await other;
  expect(shown()).toMatchObject({ appearance: "system", dailyVignette: false });
  expect(store.getSnapshot().notice?.error).toBe(true);

  await expect(store.settings.updatePreferences({ language: "xx" })).rejects.toThrow(
    "Unsupported app language.",
  );
  expect(shown().language).toBe("system");
});

test("settings that were read before a change don't undo it", async () => {
  const { program, store } = await openPageStore();
  const release = program.hold("settings:read");
  const reading = store.settings.refreshSettings();
  const changing = store.settings.updatePreferences({ appearance: "dark" });
  await settled();
  release();
  await Promise.all([reading, changing]);
  expect(store.getSnapshot().settings.preferences.appearance).toBe("dark");
});

test("pins, folds and who pays follow the other windows of the account", async () => {
  vi.stubGlobal("window", new EventTarget());
  const kept = new Map<string, string>();
  vi.stubGlobal("localStorage", {
    getItem: (name: string) => kept.get(name) ?? null,
    setItem(key: string, text: string) {
      kept.set(key, text);
      window.dispatchEvent(Object.assign(new Event("storage"), { key }));
    },
  });
  const { store, reopen } = await openPageStore();
  const other = await reopen();
  store.chatList.toggleProjectPin("prj_sea");
  other.chatList.toggleProjectPin("prj_moon");
  store.ui.setUi({ foldedSections: ["chats"] });
  for (const { getSnapshot } of [store, other]) {
    expect(getSnapshot()).toMatchObject({
      pinnedProjects: ["prj_sea", "prj_moon"],
      pinnedOrder: ["project:prj_sea", "project:prj_moon"],
      foldedSections: ["chats"],
    });
  }
});

test("what a page remembers belongs to the account, but for its look", async () => {
  const { program, store } = await openPageStore();
  const entries = new Map<string, string>();
  const { createWorkspaceController } = await import("../workspace-controller.ts");
  const { MainProcess } = await import("../../../../tests/doubles/main-process.ts");
  const main = new MainProcess();
  program.openWindow(main);
  store.destroy();
  const storage = {
    getItem: (key: string) => entries.get(key) ?? null,
    setItem: (key: string, text: string) => void entries.set(key, text),
  };
  const page = createWorkspaceController(main.pageApi(), { storage });
  await page.boot();
  page.ui.setUi({ sidebarWidth: 300, pinSort: "updated" });
  const layout = () => {
    const { sidebarWidth, pinSort } = page.getSnapshot();
    return [sidebarWidth, pinSort];
  };
  await program.signIn("ben");
  await settled();
  expect(layout()).toEqual([280, "manual"]);
  await program.signIn("ada");
  await settled();
  expect(layout()).toEqual([300, "updated"]);
});
