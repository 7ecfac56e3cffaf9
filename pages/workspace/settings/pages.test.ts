import { expect, test } from "vitest";
import { pageForTab, settingsPages } from "./pages.tsx";

test("links lead to pages that there are, and any other to the first", () => {
  const offered = settingsPages({ api: undefined });
  expect(offered.map(({ tab }) => tab)).not.toContain("notifications");
  const tabs = ["billing", "agents", "models", "notifications", "mcp", "nonsense"];
  expect(tabs.map((tab) => pageForTab(offered, tab)?.tab)).toEqual([
    "account",
    "integrations",
    "models",
    "general",
    "general",
    "general",
  ]);
});
