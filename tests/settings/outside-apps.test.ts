import type { SurfaceStatus } from "@zundra/protocol/records/agents";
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

const surface = (id: string, fields: Partial<SurfaceStatus> = {}): SurfaceStatus => ({
  id,
  name: id,
  installed: true,
  version: "1.2.3",
  state: "inactive",
  detail: null,
  compatibility: { allowed: true },
  ...fields,
});

test("tools are connected by their switches, which follow what is so", async () => {
  const surfaces = [
    surface("claude-code-cli"),
    surface("codex-cli"),
    surface("claude-app", { state: "unknown", detail: "Managed by your Organization" }),
    surface("codex-app", { installed: false }),
  ];
  const set = (id: string, fields: Partial<SurfaceStatus>) =>
    Object.assign(
      surfaces.find((one) => one.id === id)!,
      fields,
    );
  const fill = (_program: unknown, main: MainProcess) =>
    main.answer({
      "surfaces:status": () => structuredClone(surfaces),
      "surface:apply": (id) => {
        if (id === "codex-cli") throw new Error("Another program uses port 8792.");
        return set(id, { state: "active" });
      },
      "surface:restore": (id) => {
        set(id, { state: "inactive" });
        return true;
      },
      "gateway:stop": () => {
        set("claude-code-cli", { state: "inactive" });
        return { running: false, port: 8792 };
      },
    });
  const { page } = await openWindow(browser, { fill });
  await page.keyboard.press("Control+,");
  const dialog = page.getByRole("dialog");
  await dialog.getByRole("button", { name: "Agents", exact: true }).click();
  const group = dialog.getByRole("region", { name: "Use Gemini in Codex & Claude" });
  const claude = group.getByRole("switch", { name: "Connect Claude Code CLI" });
  await claude.click();
  await expect.poll(() => claude.isChecked()).toBe(true);
  await group.getByRole("button", { name: "Copy" }).waitFor();
  const codex = group.getByRole("switch", { name: "Connect Codex CLI" });
  await codex.click();
  await page.getByText("Another program uses port 8792.").waitFor();
  expect(await codex.isChecked()).toBe(false);
  expect(await group.getByRole("switch", { name: "Connect Claude app" }).isDisabled()).toBe(true);
  await group.getByText("Managed by organization").waitFor();
  expect(await group.getByText("Codex app").count()).toBe(0);
  set("claude-code-cli", { compatibility: { allowed: false } });
  await page.evaluate('dispatchEvent(new Event("focus"))');
  await group.getByText("Updated since connecting · Reconnect").waitFor();
  expect(await group.getByRole("button", { name: "Copy" }).count()).toBe(0);
  await group.getByRole("button", { name: "Disconnect all" }).click();
  await group.getByText("Incompatible with this version").waitFor();
  expect([await claude.isChecked(), await claude.isDisabled()]).toEqual([false, true]);
});

test("a desktop app that is open may start again to read its new settings", async () => {
  const claude = surface("claude-app");
  const state = {
    target: claude.id,
    name: "Claude",
    available: true,
    installed: true,
    running: true,
    instanceCount: 1,
    version: "1",
    build: null,
    message: "",
  };
  const executed: string[] = [];
  const fill = (_program: unknown, main: MainProcess) =>
    main.answer({
      "surfaces:status": () => [structuredClone(claude)],
      "surface:apply": () => Object.assign(claude, { state: "active" }),
      "agent-apps:list": () => [state],
      "agent-apps:plan": (_target, action) => ({
        id: action,
        target: claude.id,
        name: "Claude",
        action: "restart",
        canExecute: true,
        state,
        blockers: [],
        expiresAt: "2027-01-01T00:00:00Z",
        title: "",
        description: "",
      }),
      "agent-apps:execute": (id) => {
        executed.push(id);
        const isFirst = executed.length === 1;
        const [status, message] = isFirst
          ? (["restarted", ""] as const)
          : (["not-closed", "Claude is still open."] as const);
        return { target: claude.id, name: "Claude", status, message, state };
      },
    });
  const { page } = await openWindow(browser, { fill });
  await page.keyboard.press("Control+,");
  const dialog = page.getByRole("dialog");
  await dialog.getByRole("button", { name: "Agents", exact: true }).click();
  await dialog.getByRole("switch", { name: "Connect Claude app" }).click();
  const question = page.getByRole("dialog", { name: "Restart Claude?" });
  await question.getByRole("button", { name: "Restart" }).click();
  await page.getByText("Claude restarted with Gemini enabled.").waitFor();
  await dialog.getByRole("button", { name: "Restart", exact: true }).click();
  await page.getByText("Claude is still open.").waitFor();
  expect(executed).toEqual(["restart", "restart"]);
});
