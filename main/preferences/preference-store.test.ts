import {
  mkdirSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  rmSync,
  statSync,
  writeFileSync,
} from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { getActiveGeminiModels } from "@zundra/gateway/model-choice";
import { visibleChatModelIds } from "@zundra/protocol/models";
import { afterEach, beforeEach, expect, test } from "vitest";
import { PreferenceStore } from "./preference-store.ts";
import { defaultPreferences, type PreferencePatch } from "./preferences.ts";

const [hydrogen, neon, carbon] = visibleChatModelIds as [string, string, string];
let folder: string;
let path: string;

beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), "zundra-preferences-"));
  path = join(folder, "preferences.json");
});
afterEach(() => {
  rmSync(folder, { recursive: true });
});

function started(): PreferenceStore {
  const store = new PreferenceStore(path, () => {});
  store.load();
  return store;
}

/** What the patches change, one after the other, on the defaults. */
function changedBy(...patches: PreferencePatch[]): object {
  const store = new PreferenceStore(path, () => {});
  for (const patch of patches) store.applyPreferencePatch(patch);
  const defaults: PreferencePatch = defaultPreferences();
  const changed = Object.entries(store.current).filter(
    ([key, value]) => JSON.stringify(value) !== JSON.stringify(defaults[key]),
  );
  return Object.fromEntries(changed);
}

const longNames = Array.from({ length: 150 }, (_, at) => `${at} ${"x".repeat(200)}`);

test.each<[string, PreferencePatch[], object]>([
  ["what can't be switched off", [{ googleSearch: false, imageGeneration: false }], {}],
  ["nonsense", [{ appearance: "pink", language: "xx", dailyVignette: "no", future: 1 }], {}],
  [
    "plain values",
    [{ appearance: "dark", language: "de" }],
    { appearance: "dark", language: "de" },
  ],
  [
    "providers",
    [{ imageProviders: ["gemini", "gemini", "x"] }],
    { imageProviders: ["gemini"], imageProvider: "gemini" },
  ],
  [
    "providers in another order",
    [{ imageProviders: ["gemini", "codex", "gemini"] }],
    { imageProviders: ["gemini", "codex"], imageProvider: "prefer-gemini" },
  ],
  ["no provider", [{ imageProviders: ["x"], imageProvider: "prefer-gemini" }], {}],
  [
    "one choice",
    [{ imageProvider: "codex" }],
    { imageProviders: ["codex"], imageProvider: "codex" },
  ],
  [
    "the order of payers",
    [{ geminiAccessOrder: [" google-api", "x", "google-api"] }],
    { geminiAccessOrder: ["google-api", "google-subscription", "zundra-credits"] },
  ],
  ["no models", [{ enabledModels: [], defaultModel: "auto" }], {}],
  ["another default", [{ defaultModel: neon }], { defaultModel: neon }],
  [
    "the default switched off",
    [{ enabledModels: [carbon, neon] }],
    { enabledModels: [carbon, neon], defaultModel: carbon },
  ],
  [
    "a default that was off",
    [{ enabledModels: [neon] }, { defaultModel: carbon }],
    { enabledModels: [neon, carbon], defaultModel: carbon },
  ],
  [
    "image models by another name",
    [{ geminiImageModel: "nano-banana-pro" }, { geminiImageModel: "unknown" }],
    { geminiImageModel: "gemini-3-pro-image" },
  ],
  [
    "sites",
    [{ browserShieldExemptHosts: ["https://www.News.example./a", "news.example", "a b", 4] }],
    { browserShieldExemptHosts: ["news.example"] },
  ],
  [
    "apps",
    [{ computerUseBlockedApps: [" Bitwarden ", 4, "", "Bitwarden"] }],
    { computerUseBlockedApps: ["Bitwarden"] },
  ],
  [
    "too many apps",
    [{ computerUseBlockedApps: longNames }],
    { computerUseBlockedApps: longNames.slice(0, 100).map((name) => name.slice(0, 120)) },
  ],
])("a patch with %s", (_name, patches, changes) => {
  expect(changedBy(...patches)).toEqual(changes);
});

test("what is saved is there at the next start, for its owner alone", () => {
  const store = started();
  store.applyPreferencePatch({ appearance: "dark", computerUseBlockedApps: [] });
  store.applyPreferencePatch({ computerUseEnabled: false, enabledModels: [neon] });
  store.update({ geminiImageModel: "gemini-3.1-flash-image" });
  expect(statSync(path).mode & 0o777).toBe(0o600);
  expect(started().current).toEqual(store.current);
  expect(getActiveGeminiModels().map(({ id }) => id)).toEqual([neon]);
});

test("what can't be saved doesn't count", () => {
  const store = started();
  const before = store.current;
  mkdirSync(path);
  expect(() => store.update({ appearance: "dark", enabledModels: [neon] })).toThrow("directory");
  expect(store.current).toEqual(before);
  expect(getActiveGeminiModels().map(({ id }) => id)).toEqual(before.enabledModels);
});

test.each<[string, PreferencePatch, object]>([
  ["switched-off computer use that nobody chose", { computerUseEnabled: false }, {}],
  [
    "switched-off computer use",
    { computerUseEnabled: false, computerUseCustomized: true },
    { computerUseEnabled: false },
  ],
  ["an empty list that nobody made", { computerUseBlockedApps: [] }, {}],
  ["a former default", { geminiImageModel: "gemini-nano-banana-2.1", defaultModel: "auto" }, {}],
  [
    "models from before the newest",
    { enabledModels: [hydrogen], seenVisibleModels: [hydrogen, carbon] },
    { enabledModels: [hydrogen, neon] },
  ],
  ["models that are gone", { enabledModels: ["gone"], seenVisibleModels: visibleChatModelIds }, {}],
])("an older file with %s", (_name, stored, changes) => {
  writeFileSync(path, JSON.stringify(stored));
  expect(started().current).toEqual({ ...defaultPreferences(), ...changes });
});

test("a default image model is not in the file, so that it can move on", () => {
  started().update({});
  expect(JSON.parse(readFileSync(path, "utf8"))).not.toHaveProperty("geminiImageModel");
});

test.each(['{"appearance":"da', "[]", ""])("a file that can't be read (%j) is kept", (text) => {
  writeFileSync(path, text);
  const store = started();
  expect(store.current).toEqual(defaultPreferences());
  store.update({});
  const [kept, current, ...others] = readdirSync(folder).toSorted();
  expect([current, others]).toEqual(["preferences.json", []]);
  expect(readFileSync(join(folder, kept as string), "utf8")).toBe(text);
});
