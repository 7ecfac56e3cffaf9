import { expect, test } from "vitest";
import { pageForTab, settingsPages } from "./pages.tsx";

const desktop = { platform: "windows", shell: "desktop", touch: false } as const;

test("links lead to pages that there are, and any other to the first", () => {
  const offered = settingsPages({ api: undefined, clientProfile: desktop });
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

/** The pages of a program, or a browser, that has but one group of the page API. */
const tabsWith = (group: "computer" | "surfaces" | "app", platform: "windows" | "web") =>
  settingsPages({
    api: { [group]: { status: () => undefined } },
    clientProfile: { ...desktop, platform },
  }).map(({ tab }) => tab);

test("other applications have a page where agents can use them, and where the program is missing", () => {
  expect(tabsWith("computer", "windows")).toContain("computer");
  expect(tabsWith("surfaces", "windows")).not.toContain("computer");
  expect(tabsWith("app", "web")).toContain("computer");
});
