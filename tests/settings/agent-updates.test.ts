import type { AgentUpdateInfo, AgentUpdateOperation } from "@zundra/protocol/records/updates";
import type { Browser } from "playwright-core";
import { afterAll, beforeAll, expect, test } from "vitest";
import type { MainProcess } from "../doubles/main-process.ts";
import { openWindow } from "../frame/window.ts";
import { launchBrowser } from "../headless-browser.ts";

let browser: Browser;
beforeAll(async () => {
  browser = await launchBrowser();
});
afterAll(() => browser.close());

const row = (id: string, name: string, fields: Partial<AgentUpdateInfo> = {}): AgentUpdateInfo => ({
  id,
  name,
  installed: true,
  version: "1.0.0",
  latest: null,
  installSource: "npm",
  sourceLabel: "npm",
  updateAvailable: null,
  action: "official-page",
  actionLabel: "",
  canUpdate: true,
  message: "",
  officialUrl: "https://agent.test/",
  checkedAt: "2027-01-01T00:00:00Z",
  ...fields,
});

test("the user sees what an update does before it begins, and can call it off", async () => {
  const codex = row("codex-cli", "Codex CLI", {
    latest: "1.1.0",
    updateAvailable: true,
    action: "update",
  });
  const rows = [
    codex,
    row("claude-code-cli", "Claude Code CLI", { latest: "1.0.0", updateAvailable: false }),
    row("antigravity-cli", "Antigravity CLI", { installed: false }),
    row("claude-app", "Claude desktop", { installed: false }),
    row("bundled-codex", "Zundra's Codex engine", { action: "app-release" }),
  ];
  const operation = (fields: Partial<AgentUpdateOperation>): AgentUpdateOperation => ({
    operationId: "operation",
    target: codex.id,
    name: codex.name,
    state: "updating",
    message: "",
    startedAt: codex.checkedAt,
    updatedAt: codex.checkedAt,
    fromVersion: "1.0.0",
    toVersion: null,
    compatibility: "not-checked",
    complete: false,
    ...fields,
  });
  const executed: string[] = [];
  const fill = (_program: unknown, main: MainProcess) =>
    main.answer({
      "agent-updates:list": () => structuredClone(rows),
      "agent-updates:status": () => [],
      "agent-updates:check": (id) => structuredClone(rows.find((one) => one.id === id)!),
      "agent-updates:plan": () => ({
        ...codex,
        planId: "plan",
        expiresAt: codex.checkedAt,
        steps: [],
        notices: [],
        isSupported: false,
        downloadBytes: 160 * 1024 * 1024,
      }),
      "agent-updates:execute": (planId) => {
        executed.push(planId);
        void main.tell("agent-updates:progress", operation({}));
        return operation({});
      },
      "agent-updates:cancel": () => {
        void main.tell("agent-updates:progress", operation({ state: "cancelled", complete: true }));
      },
    });
  const { page, main } = await openWindow(browser, { fill });
  await page.keyboard.press("Control+,");
  const dialog = page.getByRole("dialog");
  await dialog.getByRole("button", { name: "Agents", exact: true }).click();
  const tools = dialog.getByRole("region", { name: "Command-line tools" });
  await tools.getByText("Update available").waitFor();
  expect(await tools.getByRole("group").count()).toBe(2);
  expect(await dialog.getByRole("region", { name: "Desktop apps" }).count()).toBe(0);

  await tools.getByRole("button", { name: "Update…" }).click();
  const plan = page.getByRole("dialog", { name: "Update Codex CLI?" });
  await plan.getByText("Codex CLI 1.1.0 hasn’t been verified with Gemini yet.").waitFor();
  await plan.getByText("160 MB").waitFor();
  expect(executed).toEqual([]);
  await plan.getByRole("button", { name: "Update Codex CLI" }).click();
  await tools.getByText("Installing update…").waitFor();
  expect(executed).toEqual(["plan"]);
  await tools.getByRole("button", { name: "Cancel update" }).click();
  await tools.getByText("Update canceled").waitFor();

  await main.tell(
    "agent-updates:progress",
    operation({ state: "failed", complete: true, problem: "disk" }),
  );
  await tools.getByRole("alert").getByText("The disk is full.").waitFor();
});
