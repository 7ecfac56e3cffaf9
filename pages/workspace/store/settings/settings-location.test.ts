import { expect, test } from "vitest";
import { settingsLocation, settingsTabFor } from "./settings-location.ts";

test.each([
  ["general", "google-billing", "account", "google-billing"],
  ["models", "agentAccounts", "integrations", "agentAccounts"],
  ["data", "files", "account", "zundra-storage"],
  ["data", "general-history", "general", "general-history"],
  ["data", "general-about", "account", "zundra-storage"],
  ["general", "general-about", "about", "general-about"],
  ["data", null, "data", null],
  ["appearance", null, "general", "general-appearance"],
  ["extensions", "mcp", "capabilities", "mcp"],
  ["connections", null, "mates", null],
])("the settings link %s, %s", (tab, section, shownTab, shownSection) => {
  expect(settingsLocation(tab, section)).toEqual({ tab: shownTab, section: shownSection });
});

test("pages of tools stand under one entry of the settings", () => {
  expect(["mcp", "capabilities", "tools", "billing", "about"].map(settingsTabFor)).toEqual([
    "tools",
    "tools",
    "tools",
    "account",
    "about",
  ]);
});
