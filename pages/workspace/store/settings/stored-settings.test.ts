import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { createWorkspaceController } from "../workspace-controller.ts";
import { StoredSettings } from "./stored-settings.ts";

beforeEach(() => vi.stubGlobal("document", { documentElement: { dataset: {} } }));
afterEach(() => vi.unstubAllGlobals());

/** Storage with these entries, each under the name that the page gives it. */
function storageWith(entries: Readonly<Record<string, string>>) {
  const kept = new Map(Object.entries(entries).map(([name, text]) => [`zundra.ui.${name}`, text]));
  return {
    kept,
    getItem: (key: string) => kept.get(key) ?? null,
    setItem: (key: string, text: string) => void kept.set(key, text),
  };
}

test.each([
  [{ sidebarWidth: "256" }, 280],
  [{ sidebarWidth: "239" }, 280],
  [{ sidebarWidth: "256", sidebarWidthCustomV2: "true" }, 256],
  [{ sidebarWidth: "239", sidebarWidthCustomV2: "true" }, 240],
  [{ sidebarWidth: "1000" }, 384],
  [{ sidebarWidth: "{" }, 280],
])("a sidebar stored as %j is %d wide", (entries, width) => {
  const store = createWorkspaceController(undefined, { storage: storageWith(entries) });
  expect(store.getSnapshot().sidebarWidth).toBe(width);
});

test.each([
  ["dark", "fr"],
  ['"dark"', '"fr"'],
])("appearance and language are read as %s and %s", (appearance, language) => {
  const storage = storageWith({ appearance, language });
  const { settings } = createWorkspaceController(undefined, { storage }).getSnapshot();
  expect(settings.preferences).toMatchObject({ appearance: "dark", language: "fr" });
});

test("what isn't a setting, or can't be read, counts as none", () => {
  const unreadable = {
    getItem: () => {
      throw new Error("forbidden");
    },
    setItem: () => {
      throw new Error("full");
    },
  };
  const nonsense = storageWith({ appearance: "blue", language: "FR", pinnedOrder: "4" });
  for (const storage of [unreadable, nonsense]) {
    const store = createWorkspaceController(undefined, { storage });
    store.ui.setUi({ sidebarWidth: 300 });
    expect(store.getSnapshot()).toMatchObject({
      sidebarWidth: 300,
      pinnedOrder: [],
      settings: { preferences: { appearance: "system", language: "system" } },
    });
  }
  expect(nonsense.kept.get("zundra.ui.sidebarWidth")).toBe("300");
});

test("full storage lets go of its notes on chats, and a deleted chat takes its own along", () => {
  const kept = new Map<string, string>();
  const storage = {
    get length() {
      return kept.size;
    },
    key: (place: number) => [...kept.keys()][place] ?? null,
    getItem: (key: string) => kept.get(key) ?? null,
    removeItem: (key: string) => void kept.delete(key),
    setItem: (key: string, text: string) => {
      const others = [...kept].filter(([other]) => other !== key);
      if ([...others, [key, text]].join("").length > 300) throw new Error("full");
      kept.set(key, text);
    },
  };
  const stored = new StoredSettings(storage);
  stored.save("pinSort", "updated");
  stored.save("previewChoice.v1:c1", { manual: true });
  stored.save("previewChoice.v1:c2", { manual: true });
  stored.forgetChat("c1");
  expect([...kept.keys()]).toEqual(["zundra.ui.pinSort", "zundra.ui.previewChoice.v1:c2"]);
  stored.save(
    "foldedSections",
    Array.from({ length: 30 }, () => "chats"),
  );
  expect([...kept.keys()]).toEqual(["zundra.ui.pinSort", "zundra.ui.foldedSections"]);
});

test("a place in the settings is found by its older name, and forgotten when they close", () => {
  const { ui, getSnapshot } = createWorkspaceController(undefined);
  const place = () => [getSnapshot().settingsTab, getSnapshot().settingsSection];
  ui.setUi({ settingsOpen: true, settingsTab: "general", settingsSection: "zundra-plans" });
  expect(place()).toEqual(["account", "zundra-plans"]);
  ui.setUi({ settingsOpen: false });
  expect(place()).toEqual(["account", null]);
  ui.setUi({ settingsTab: "appearance" });
  expect(place()).toEqual(["general", "general-appearance"]);
});
