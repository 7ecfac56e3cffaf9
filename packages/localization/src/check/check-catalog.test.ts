import { expect, test } from "vitest";
import type { Message } from "../catalog.ts";
import { checkCatalog } from "./check-catalog.ts";

const problems = (language: string, json: string) =>
  checkCatalog(language, json, { partial: true }).map(({ problem }) => problem);

test.each<[string, string, Message]>([
  ["de", "share.views", { one: "{count} Aufruf", other: "{count} Aufrufe" }],
  ["el", "deleteChat.title", "Διαγραφή συνομιλίας;"],
  ["ne", "general.deviceFolderSingle", "१ फोल्डर"],
  ["fa", "share.expires.sevenDays", "۷ روز"],
  ["ru", "toolName.googleWorkspace", "Google Workspace"],
  ["ru", "browser.newTab", "Новая вкладка"],
  ["ru", "plugins.marketplaceUrlPlaceholder", "https://…"],
  ["ja", "peer.separator", "、"],
])("in %s, %s may read %j", (language, key, message) => {
  expect(problems(language, JSON.stringify({ [key]: message }))).toEqual([]);
});

test.each<[string, string, Message, string]>([
  ["de", "share.views", "{count} Aufrufe", "every plural category"],
  ["de", "share.views", { other: "{count} Aufrufe" }, "categories one, other"],
  ["ja", "share.views", { one: "1 回", other: "{count} 回" }, "categories other"],
  ["de", "share.views", { one: "Ein Aufruf", other: "{count} Aufrufe" }, "hold {count}"],
  ["de", "common.close", "", "is empty"],
  ["de", "common.close", "Schließen {name}", "holds a placeholder"],
  ["de", "common.close", "Schließen\nbitte", "line breaks"],
  ["de", "billing.perYear", "/ Jahr", "begin and end with a space"],
  ["de", "agentManagement.update", "Aktualisieren", "“…” where English has it"],
  ["de", "menu.quit", "Beenden", "name Zundra"],
  ["de", "error.attachmentTooLarge", "Anhänge müssen unter 50 MB bleiben.", "the numbers"],
  ["de", "error.unknownAction", "Unbekannte Aktion", "end in “.”"],
  ["de", "common.close", "Schließen.", "without a mark"],
  ["de", "common.close", "Schließen\u200B", "invisible"],
  ["es", "deleteChat.title", "Eliminar chat?", "“¿”"],
  ["hi", "error.unknownAction", "अज्ञात चैट क्रिया.", "end in “।”"],
  ["ne", "general.deviceFolderSingle", "1 फोल्डर", "its own digits"],
  ["hi", "share.expires.sevenDays", "७ दिन", "digits 0–9"],
  ["fa", "share.expires.sevenDays", "۸ روز", "the numbers"],
  ["ru", "common.cancel", "Cancel", "the language’s script"],
  ["de", "sidebar.noResults", "No chats match your search.", "still in English"],
  ["uk", "browser.newTab", "Нова вкладка", "stay in English"],
  ["sr", "schedule.title", "Заказани задаци", "Latin letters"],
  ["sr", "toolName.scheduleTask", "Zakazani zadaci", "Cyrillic letters"],
  ["de", "no.such.key", "Text", "isn’t an English key"],
])("in %s, %s as %j is told: %s", (language, key, message, problem) => {
  const found = problems(language, JSON.stringify({ [key]: message }));
  expect(found).toEqual([expect.stringContaining(problem)]);
});

test.each([
  ["de", `{"common.yes": "Ja", "common.no": "Nein", "common.yes": "Jawohl"}`, "stands twice"],
  ["de", `\uFEFF{}`, "can’t be read"],
  ["de", `["Ja"]`, "one object"],
  ["tlh", "{}", "isn’t one of our languages"],
])("a file of %s with %s is told: %s", (language, json, problem) => {
  expect(problems(language, json)).toEqual([expect.stringContaining(problem)]);
});

test("a finished translation has every text, and the fixed ones word for word", () => {
  const views = { one: "{count} Aufruf", other: "{count} Aufrufe" };
  const fixed = { "common.yes": "Ja", "share.views": views };
  const written = { "common.yes": "Jawohl", "share.views": { other: views.other, one: views.one } };
  const findings = checkCatalog("de", JSON.stringify(written), { fixed });
  expect(findings.map(({ problem }) => problem)).toEqual([
    expect.stringMatching(/^lacks \d{4} texts:/),
    `should read "Ja"`,
  ]);
});
