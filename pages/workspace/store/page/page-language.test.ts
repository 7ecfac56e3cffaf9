import type { LanguageCatalog } from "@zundra/localization/catalog";
import { getLanguage, setLanguage, t } from "@zundra/localization/strings";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { followLanguage, speakStoredLanguage } from "./page-language.ts";

let page: EventTarget;
let root: { lang?: string; dir?: string; dataset: Record<string, string> };
let storage: Map<string, string>;

beforeEach(() => {
  page = new EventTarget();
  root = { dataset: {} };
  storage = new Map();
  vi.stubGlobal("window", page);
  vi.stubGlobal("document", { documentElement: root });
  vi.stubGlobal("localStorage", {
    getItem: (key: string) => storage.get(key) ?? null,
    setItem: (key: string, text: string) => void storage.set(key, text),
  });
  systemSpeaks("fr-CA", "en");
});
afterEach(() => {
  vi.unstubAllGlobals();
  setLanguage("en");
});

const systemSpeaks = (...languages: string[]) => vi.stubGlobal("navigator", { languages });

const texts: Record<string, LanguageCatalog> = {
  fr: { "common.cancel": "Annuler" },
  de: { "common.cancel": "Abbrechen" },
  ar: { "common.cancel": "إلغاء" },
};

/** Loads that end when the test says so. */
function lateLoads() {
  const loads = new Map<string, () => void>();
  const load = ({ id }: { id: string }) =>
    new Promise<LanguageCatalog>((resolve) => loads.set(id, () => resolve(texts[id] ?? {})));
  return { load, end: (id: string) => loads.get(id)?.() };
}

const load = async ({ id }: { id: string }) => {
  const catalog = texts[id];
  if (!catalog) throw new Error("offline");
  return catalog;
};

const settled = () => new Promise((resolve) => setImmediate(resolve));

test("the page speaks the stored language before it is drawn, and English where it can't", async () => {
  storage.set("zundra.ui.language", "ar");
  await speakStoredLanguage(load);
  expect([t("common.cancel"), root]).toEqual([
    "إلغاء",
    { lang: "ar", dir: "rtl", dataset: { script: "arabic" } },
  ]);
  setLanguage("en");
  storage.set("zundra.ui.language", "sw");
  await speakStoredLanguage(load);
  expect(t("common.cancel")).toBe("Cancel");
});

test("the language chosen last holds, whichever texts come first", async () => {
  const { load, end } = lateLoads();
  const onFailure = vi.fn<() => void>();
  followLanguage("de", { load, onFailure })();
  followLanguage("fr", { load, onFailure });
  end("fr");
  await settled();
  end("de");
  await settled();
  expect([getLanguage(), storage.get("zundra.ui.language")]).toEqual(["fr", "fr"]);
  expect(onFailure).not.toHaveBeenCalled();
});

test("with the system's language the page follows the system, until it stops", async () => {
  const onFailure = vi.fn<() => void>();
  const stop = followLanguage("system", { load, onFailure });
  await settled();
  expect([getLanguage(), storage.get("zundra.ui.language")]).toEqual(["fr", "system"]);
  systemSpeaks("de-CH");
  page.dispatchEvent(new Event("languagechange"));
  await settled();
  expect(getLanguage()).toBe("de");

  systemSpeaks("ja");
  page.dispatchEvent(new Event("languagechange"));
  await settled();
  expect([getLanguage(), onFailure.mock.calls.length]).toEqual(["de", 0]);
  stop();
  systemSpeaks("fr");
  page.dispatchEvent(new Event("languagechange"));
  await settled();
  expect(getLanguage()).toBe("de");
});

test("a language that was chosen and can't be loaded is told, and the old one stays", async () => {
  const onFailure = vi.fn<() => void>();
  setLanguage("en");
  followLanguage("ja", { load, onFailure });
  await settled();
  expect([getLanguage(), onFailure.mock.calls.length]).toEqual(["en", 1]);
});
