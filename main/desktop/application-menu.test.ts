import type { MenuItem } from "@zundra/shell/desktop-shell";
import { expect, test, vi } from "vitest";
import { fakeShell } from "../../tests/doubles/desktop-shell.ts";
import { addDrawn } from "../../tests/doubles/drawn-window.ts";
import { OpenWindows } from "../open-windows.ts";
import { buildMenu } from "./application-menu.ts";

const itemsOf = (menu: readonly MenuItem[]): Exclude<MenuItem, { type: "separator" }>[] =>
  menu.flatMap((item) => (item.type === "separator" ? [] : [item, ...itemsOf(item.submenu ?? [])]));

test("commands go to the window in which they were chosen, saved drafts to the workspace", async () => {
  const desktop = fakeShell();
  const windows = new OpenWindows();
  const [main, cloud] = [desktop.openWindow(), desktop.openWindow()];
  const open = addDrawn(windows, { window: main });
  addDrawn(windows, { window: cloud, account: "ada" });
  buildMenu({
    shell: desktop.shell,
    windows,
    showMainWindow: async () => open,
    createWindow: async () => open,
    inDevelopment: false,
  });
  const choose = (label: string) =>
    itemsOf(desktop.done.menu)
      .find((item) => item.label === label)
      ?.click?.(cloud);

  choose("New Chat");
  choose("Saved drafts…");
  await vi.waitFor(() => expect(main.contents.received("app:drafts")).toEqual([[]]));
  expect(cloud.contents.sent).toEqual([{ channel: "app:new-chat", payload: [] }]);
  cloud.destroy();
  choose("Settings…");
  await vi.waitFor(() => expect(main.contents.received("app:settings")).toEqual([[]]));
});
