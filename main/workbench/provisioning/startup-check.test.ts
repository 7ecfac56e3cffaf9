import { existsSync } from "node:fs";
import { expect, it, vi } from "vitest";
import { startupCheckWith } from "./startup-check.ts";

it("opens a chat in a folder that is gone afterwards, and always stops the workbench", async () => {
  let root = "";
  const openChat = vi.fn<() => Promise<void>>();
  const stop = vi.fn<() => Promise<void>>().mockResolvedValue();
  const check = startupCheckWith(async (options) => {
    root = options.root;
    expect(existsSync(root)).toBe(true);
    return { openChat, stop };
  });
  const controller = new AbortController();
  await check("/opt/codex", controller.signal);
  expect(openChat).toHaveBeenCalledOnce();
  expect(stop).toHaveBeenCalledOnce();
  expect(existsSync(root)).toBe(false);

  openChat.mockRejectedValue(new Error("The engine ended."));
  await expect(check("/opt/codex", controller.signal)).rejects.toThrow("The engine ended.");
  expect(stop).toHaveBeenCalledTimes(2);

  openChat.mockImplementation(async () => controller.abort(new Error("Cancelled.")));
  await expect(check("/opt/codex", controller.signal)).rejects.toThrow("Cancelled.");
  expect(existsSync(root)).toBe(false);
});
